/*
 * Drives the board in a real browser page and checks what a user gets to see: the boxes of cards,
 * texts, focus, marks and copied pictures. All tests share one page, so beforeEach clears the
 * storage and opens eight pins anew, whereas the window size and whatever a test puts on window
 * stay until that test puts them back. Input comes from mouse and keyboard; window.board plays the
 * other devices and the limits of the session. What the board does a moment later is polled
 * instead of read once.
 */
import type { NuvrelNote } from "@vantorel/protocol";
import { leavingMapping, mapGroupDocumentImportedId } from "@vantorel/protocol/group";
import type { PageServer } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { estimatePinCardSize } from "../../../src/screens/board/geometry/cardSize.js";
import { serveRenderer } from "../../pages/browser.js";
import { createPin } from "./createPin.js";

let pages: PageServer;
let page: Page;

beforeAll(async () => {
  pages = await serveRenderer("test/pages/board.html");
  page = await pages.open();
  await page.setViewportSize({ width: 1200, height: 800 });
  // The page sets window.board itself; before that, no test could open pins.
  await page.waitForFunction(() => window.board);
});
afterAll(() => pages.close());

/**
 * The order matters: each pin is a little older than the one before, so this is also the order
 * that "Arrange newest first" gives. Lake is the newest and Ferry the oldest.
 */
const NAMES = ["Lake", "Market", "Soup", "Ride", "Water", "Desk", "Choir", "Ferry"];
// The colours alternate between blue and yellow, so a filter for green hides every one of these
// pins. Arranging them gives each test the same places to start from, and the poll waits until
// Lake has arrived at its own.
beforeEach(async () => {
  const pins = NAMES.map((name, index) =>
    createPin(name, `${name} first line`, { updatedAt: 9000 - index, color: index % 2 ? "blue" : "yellow" }),
  );
  await page.evaluate(() => sessionStorage.clear());
  await openAnew(pins);
  await button("More options").click();
  await button("Arrange newest first").click();
  await expect.poll(async () => (await boxOf("Lake")).y).toBeGreaterThan(90);
});

const ARRANGED_BY_HAND = "nuvrel.pinBoardPositions.v4.123456.manual";
/** Opens the board in a window that has stored only these records; without other pins, it keeps those that it has. */
const openAnew = (pins?: NuvrelNote[], stored: Record<string, unknown> = {}) =>
  page.evaluate(
    ([opened, records]) => {
      // Records of an earlier test would otherwise decide where the cards lie. They have to be in
      // the storage before open, which is when the board is meant to find them.
      localStorage.clear();
      for (const [key, record] of Object.entries(records)) localStorage.setItem(key, JSON.stringify(record));
      window.board.open(opened);
    },
    [pins, stored] as const,
  );
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * The text is matched as a part and without regard to case, so a name has to be unique among the
 * open cards. Once a pin's text changes, it is found by what still stands in it.
 */
const card = (name: string) => page.locator("[data-pin-id]", { hasText: name });
/**
 * Sorted, so that expectations don't depend on the order of the pins in the document.
 */
const texts = () => page.evaluate(() => window.board.room.document.pins.map(({ text }) => text).sort());
const selected = () => page.locator("[data-pin-id] > [aria-pressed=true]").allInnerTexts();
/**
 * Highlights are ranges without elements of their own, so no locator finds them. They are turned
 * into strings inside the page, as ranges can't be handed out of it. The slice counts on a range
 * that starts and ends in the same text node.
 */
const marked = () =>
  page.evaluate(() =>
    [...(CSS.highlights.get("match") ?? [])].map(({ startContainer, startOffset, endOffset }) =>
      startContainer.textContent!.slice(startOffset, endOffset),
    ),
  );
/** Which marks stand around cards. */
const rings = () =>
  page.locator("[data-ring]").evaluateAll((frames) => frames.map((frame) => frame.getAttribute("data-ring")));
const focused = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));
/**
 * The first callback runs before a frame is painted, the second one after that, so whatever the
 * board puts off until the next frame has happened by then.
 */
const nextFrames = () =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
/**
 * Opens the pin by keyboard alone, so neither the pointer nor its place on the screen matters
 * afterwards. Callers can type at once, since it returns when the text has the focus.
 */
async function openSoup() {
  await card("Soup").getByLabel("Select pin").focus();
  await page.keyboard.press("Enter");
  await expect.poll(focused).toBe("Edit saved pin");
}
/** A board with one pin, and in that only a line. */
async function openDrawing(...places: [x: number, y: number][]) {
  const points = places.map(([x, y]) => ({ x, y, timestamp: 0 }));
  const line = { id: "line", kind: "pen" as const, color: "#000000", opacity: 1, width: 0.01, points };
  await page.evaluate((pin) => window.board.open([pin]), createPin("drawn", "", { drawings: [line] }));
}
/**
 * In pixels of the window, zoom included. Rounding keeps tiny fractions from failing an exact
 * comparison. A card that isn't there to be seen has no box, and then this throws.
 */
async function boxOf(name: string) {
  const { x, y, width, height } = (await card(name).boundingBox())!;
  const round = (value: number) => Math.round(value);
  return { x: round(x), y: round(y), width: round(width), height: round(height) };
}
async function middleOf(name: string): Promise<[x: number, y: number]> {
  const { x, y, width, height } = await boxOf(name);
  return [x + width / 2, y + height / 2];
}
/**
 * The way is cut into four moves, as a hand would make them, so that the board sees a drag and not
 * one jump.
 */
async function drag([x, y]: [number, number], right: number, down: number) {
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + right, y + down, { steps: 4 });
  await page.mouse.up();
}

it("a pointer moves, selects, resizes and deletes pins; undo leads back to where each lay", async () => {
  for (let step = 0; step < 3; step++) await button("Zoom out").click();
  await expect.poll(async () => (await boxOf("Water")).width).toBeLessThan(200);
  // All boxes are taken before anything changes, so the end of the test can tell whether undo
  // brought back every card and not just those that were touched.
  const before = await Promise.all(NAMES.map(boxOf));
  await drag(await middleOf("Water"), 30, 20);
  const { x, y } = before[NAMES.indexOf("Water")]!;
  await expect.poll(() => boxOf("Water")).toMatchObject({ x: x + 30, y: y + 20 });
  await page.keyboard.down("Shift");
  await page.mouse.click(...(await middleOf("Desk")));
  await page.keyboard.up("Shift");
  expect(await selected()).toEqual(["Water first line", "Desk first line"]);
  // Around a small card the actions of the selection lie close to its corners.
  const { width } = await boxOf("Water");
  const corner = (await card("Desk").getByLabel("Resize pin from top left").boundingBox())!;
  // The top left corner is pulled outwards, so the cards grow. Water must grow too, although the
  // corner belongs to Desk: the selection is resized as one.
  await drag([corner.x + corner.width / 2, corner.y + corner.height / 2], -60, -60);
  await expect.poll(async () => (await boxOf("Water")).width).toBeGreaterThan(width + 10);
  await button("Delete selected pins").click();
  await expect.poll(texts).toHaveLength(6);
  // One undo each for deleting, resizing and moving.
  for (let step = 0; step < 3; step++) await page.keyboard.press("Control+z");
  await expect.poll(() => Promise.all(NAMES.map(boxOf))).toEqual(before);
});

it("who writes in a pin while the window moves to another room goes on in it, also when it has another id there", async () => {
  await openSoup();
  await page.keyboard.type(" and bread");
  // Six steps back over " bread" put the caret behind "and". That is where " more" has to appear,
  // so the caret must survive the reload along with the open pin.
  for (let step = 0; step < 6; step++) await page.keyboard.press("ArrowLeft");
  const pins = await page.evaluate(() => window.board.room.document.pins);
  // The reload throws away everything the page held in memory; what leads back to the open pin has
  // to come from the storage. The pins themselves are given again, under the ids that the mapping
  // makes of the old ones.
  await page.reload();
  await page.waitForFunction(() => window.board);
  const mapping = leavingMapping("group");
  const moved = pins.map((pin) => ({ ...pin, id: mapGroupDocumentImportedId(mapping, pin.id) }));
  await page.evaluate((there) => window.board.open(there), moved);
  await expect.poll(focused).toBe("Edit saved pin");
  await page.keyboard.type(" more");
  await expect.poll(texts).toContain("Soup first line and more bread");
});

it("what can be done to a selected pin stays in sight in a window of another size", async () => {
  await page.evaluate((pin) => window.board.open([pin]), createPin("Lake", "Lake"));
  await button("Zoom out").click(); // not the whole board, which changes with the window
  await page.mouse.click(...(await middleOf("Lake")));
  await page.mouse.move(600, 15); // to the title bar
  const top = async () => (await button("Copy pin").boundingBox())!.y;
  // The window loses 280 pixels of height, and the tools have to follow without any move of the
  // pointer.
  await page.setViewportSize({ width: 1200, height: 520 });
  await expect.poll(top).toBeGreaterThan(90);

  // In the corner of the zoom controls they stand beside these.
  const { x, y, width } = await boxOf("Lake");
  // Drops the card with its right edge at 1180 and its top at 95, in the upper right of a window
  // that is 1200 wide.
  await drag([x + 30, y + 200], 1180 - width - x, 95 - y);
  await page.mouse.move(600, 15);
  await nextFrames();
  const [tool, zoom] = await Promise.all([
    button("Delete pin").boundingBox(),
    button("Zoom out").boundingBox(),
  ]);
  // Two boxes are apart as soon as one ends before the other begins, here either to the left or
  // above.
  expect(tool!.x + tool!.width < zoom!.x || tool!.y + tool!.height < zoom!.y).toBe(true);
  // The next test finds the window as this one leaves it.
  await page.setViewportSize({ width: 1200, height: 800 });
});

// A click with Shift extends the browser's text selection from the last click to this one, which
// would mark the labels in between unless the board prevents it.
it("a press beside the cards with Shift marks no words of the program", async () => {
  await page.mouse.click(600, 700);
  await page.keyboard.down("Shift");
  await page.mouse.click(900, 750);
  await page.keyboard.up("Shift");
  expect(await page.evaluate(() => String(getSelection()))).toBe("");
});

it("a card that is pressed, and then dragged at once, moves and stays closed", async () => {
  const { x, y } = await boxOf("Lake");
  await page.mouse.click(...(await middleOf("Lake")));
  // The browser is told that this press is the second of a double click. It would open the card if
  // the pointer stayed where it is, but the move that follows makes it a drag.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.move(x + 100, y + 300, { steps: 4 });
  await page.mouse.up({ clickCount: 2 });
  await expect.poll(() => boxOf("Lake")).not.toMatchObject({ x });
  expect(await selected()).toEqual(["Lake first line"]);
  expect(await page.getByLabel("Edit saved pin").count()).toBe(0);
  // A double click without a move still opens the card, which shows that the check above didn't
  // pass merely because opening was broken.
  await card("Lake").dblclick();
  await page.getByLabel("Edit saved pin").waitFor();
});

it("the wheel zooms around the pointer, and the ground moves the board", async () => {
  const [x, y] = await middleOf("Market");
  const { width } = await boxOf("Market");
  await page.mouse.move(x, y);
  for (let step = 0; step < 3; step++) await page.mouse.wheel(0, -100);
  await expect.poll(async () => (await boxOf("Market")).width).toBeGreaterThan(width * 1.5);
  // The point under the pointer has to keep its place while everything around it grows. Three
  // pixels are allowed for rounding.
  const [zoomedX, zoomedY] = await middleOf("Market");
  expect(Math.hypot(zoomedX - x, zoomedY - y)).toBeLessThan(3);
  await page.mouse.wheel(0, 1000);
  await expect.poll(async () => (await boxOf("Market")).width).toBeLessThan(width * 1.5);
  await button("Fit all pins").click();
  await nextFrames();
  const fitted = await boxOf("Market");
  // Starts on the bare ground in the lower left corner. The box keeps its size and moves by just
  // what the pointer did, so dragging the ground doesn't zoom.
  await drag([20, 780], 40, -30);
  await expect.poll(() => boxOf("Market")).toEqual({ ...fitted, x: fitted.x + 40, y: fitted.y - 30 });
});

it("without a pointer: a pin is found, written in while others write, deleted and restored", async () => {
  await button("Search saved pins").focus();
  await page.keyboard.press("Enter");
  await page.keyboard.type("soup");
  await page.getByRole("status").getByText("1 result").waitFor();
  // The mark shows the text as it is written, with a capital, although the search was typed in
  // small letters.
  await expect.poll(marked).toEqual(["Soup"]);
  await page.keyboard.press("Escape");
  await expect.poll(marked).toEqual([]);
  // Closing the search leaves the focus on the pin that was found, so Enter opens that one.
  await page.keyboard.press("Enter");
  await page.keyboard.type(" and bread");
  // Another device puts a word in front while the caret stands at the end. The "!" that follows
  // has to land behind "bread" and not four characters too early.
  await page.evaluate(() =>
    window.board.receive((document) => ({
      ...document,
      pins: document.pins.map((pin) => (pin.id === "Soup" ? { ...pin, text: `Hot ${pin.text}` } : pin)),
    })),
  );
  await page.keyboard.type("!");
  await expect.poll(texts).toContain("Hot Soup first line and bread!");
  await page.keyboard.press("Escape");
  await expect.poll(focused).toBe("Select pin");
  await page.keyboard.press("Space");
  await expect.poll(selected).toHaveLength(1);
  await page.keyboard.press("Escape");
  await expect.poll(selected).toEqual([]);
  // Nothing is selected any more, but the ring still shows which pin the keyboard is on.
  expect(await rings()).toEqual(["focused"]);
  await page.keyboard.press("Delete"); // what has the ring is meant
  await expect.poll(texts).toHaveLength(7);
  await button("History").focus();
  await page.keyboard.press("Enter");
  await page.keyboard.press("ArrowDown");
  await expect.poll(focused).toBe("Open history pin");
  await page.keyboard.press("Enter");
  await page.getByText("Back to history").waitFor();
  // End leads to the last action of the history pin, which is to delete it, and one step up lies
  // the one that restores it. Pressing Enter too early would lose the pin for good.
  await page.keyboard.press("End");
  await expect.poll(focused).toBe("Delete history pin");
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Enter");
  await expect.poll(texts).toContain("Hot Soup first line and bread!");
  await expect.poll(focused).toBe("Edit saved pin");
});

it("what a step of the search brings into sight is marked there", async () => {
  // Both the newest and the oldest pin match, with twelve others between them to push the last one
  // out of sight.
  const names = ["soup", ...Array.from({ length: 12 }, (_, index) => `${index}`), "SOUP"];
  const pins = names.map((name, index) => createPin(name, name, { updatedAt: 9000 - index }));
  await page.evaluate((opened) => window.board.open(opened), pins);
  await button("Search saved pins").click();
  await page.keyboard.type("soup");
  // Two pins match, yet a single mark is there: a card out of sight has none. After the step it is
  // the other way round, and the mark has to appear on a card that has only just come into view.
  await expect.poll(marked).toEqual(["soup"]);
  await page.keyboard.press("Enter");
  await expect.poll(marked).toEqual(["SOUP"]);
});

it("a step of the search leads through the places of a long pin before it leaves that", async () => {
  // Sixty lines of water keep the places so far apart that bringing one into sight is a move of
  // its own. The first pin holds three of them, the second pin the fourth.
  const place = (name: string) => `${name} milk\n${"water\n".repeat(60)}`;
  const pins = [["first", "second", "third"].map(place).join(""), "fourth milk"].map((text, index) =>
    createPin(`${index}`, text, { updatedAt: 9000 - index }),
  );
  await page.evaluate((opened) => window.board.open(opened), pins);
  // Lists the first word of each matching line that lies wholly in the visible part, so a line cut
  // off at an edge doesn't count.
  const seen = () =>
    page.evaluate(() =>
      [...document.querySelectorAll("[data-pin-id] [dir=auto]")]
        .filter((line) => line.textContent!.includes("milk"))
        .filter((line) => {
          const { top, bottom } = line.getBoundingClientRect();
          return top > 116 && bottom < innerHeight;
        })
        .map((line) => line.textContent!.split(" ")[0]),
    );
  await button("Search saved pins").click();
  await page.keyboard.type("milk");
  await expect.poll(seen).toContain("first");
  // Typing has already led to "first", so the steps begin with "second", and after "fourth" they
  // start over. Backwards the same ring is walked the other way.
  for (const name of ["second", "third", "fourth", "first"]) {
    await page.keyboard.press("Enter");
    await expect.poll(seen).toContain(name);
  }
  for (const name of ["fourth", "third", "second", "first"]) {
    await button("Previous search result").click();
    await expect.poll(seen).toContain(name);
  }
});

it("the search shows the place where a long pin has what one looks for, as one types, with Enter and when it closes", async () => {
  const text = `${`${"W".repeat(30)}\n`.repeat(300)}needle`;
  // The bold part begins in the middle of "needle", so the word is drawn in two pieces and the
  // search has to find it across their border.
  const ranges = [{ start: text.length - 3, end: text.length, marks: { bold: true as const } }];
  const long = createPin("long", text, { richText: { version: 1, ranges, paragraphs: [] } });
  // It lies so far away that nobody has seen yet how long it is.
  const others = Array.from({ length: 10 }, (_, index) =>
    createPin(`${index}`, "short", { updatedAt: 2000 }),
  );
  await openAnew([...others, long]);
  // False as long as no mark exists at all, so polling covers both a card that isn't drawn yet and
  // a line that is still out of sight.
  const isSeen = () =>
    page.evaluate(() => {
      const [mark] = CSS.highlights.get("match") ?? [];
      const line = mark?.startContainer.parentElement?.getBoundingClientRect();
      return line !== undefined && line.top > 116 && line.bottom < innerHeight;
    });
  await button("Search saved pins").click();
  await page.keyboard.type("needle");
  await expect.poll(isSeen).toBe(true);
  // Looks away from the place while the search stays open. Enter then has to lead back there,
  // although this match was the current one all along.
  await button("Fit all pins").click();
  for (let step = 0; step < 5; step++) await button("Zoom in").click();
  await expect.poll(isSeen).toBe(false);
  await page.getByRole("textbox").focus();
  await page.keyboard.press("Enter");
  await expect.poll(isSeen).toBe(true);
  await page.keyboard.press("Escape");
  await expect.poll(focused).toBe("Select pin");
  await nextFrames();
  // With the search closed there is no mark left to look for, so the word itself is located.
  const { y, height } = (await page.getByText("needle").last().boundingBox())!;
  expect([y > 0, y + height < 800]).toEqual([true, true]);
});

it("the tools of a pin that is out of sight don't stand on another one", async () => {
  // Zooms in around Ride until Lake has gone far past the left edge, whichever tools are showing.
  const zoomOnRide = async () => {
    await page.mouse.move(...(await middleOf("Ride")));
    for (let step = 0; step < 8; step++) await page.mouse.wheel(0, -240);
    await expect.poll(async () => (await boxOf("Lake")).x).toBeLessThan(-700);
  };
  await page.mouse.click(...(await middleOf("Lake")));
  await button("Delete pin").waitFor();
  await zoomOnRide();
  await page.mouse.move(5, 5);
  await expect.poll(() => button("Delete pin").isVisible()).toBe(false);

  await button("Fit all pins").click();
  await expect.poll(async () => (await boxOf("Lake")).x).toBeGreaterThan(0);
  // The same once more with an open pin, whose tools are others than those of a selected one. They
  // also have to return when the card does.
  await page.mouse.dblclick(...(await middleOf("Lake")));
  await button("Pin options").waitFor();
  await zoomOnRide();
  await expect.poll(() => button("Pin options").isVisible()).toBe(false);
  await button("Fit all pins").click();
  await button("Pin options").waitFor();
});

it("Escape closes one thing after the other: a message, the popup of a tool, the tools, the open pin", async () => {
  await openSoup();
  // A full room refuses the duplicate, which is the way to get a message. The limit is lifted
  // again right away so that the later steps are not refused as well.
  await page.evaluate(() => {
    window.board.room.isFull = true;
  });
  await button("Pin options").click();
  await page.getByRole("menuitem", { name: "Duplicate" }).click();
  await page.getByRole("alert").waitFor();
  await page.evaluate(() => {
    window.board.room.isFull = false;
  });
  await page.keyboard.press("Escape");
  await page.getByRole("alert").waitFor({ state: "detached" });
  // Escape has closed the message alone; the pin is still open and its text has the focus.
  expect(await focused()).toBe("Edit saved pin");
  await button("Draw on pin").click();
  await button("Colour settings").click();
  const popup = page.getByRole("dialog", { name: "Colour" });
  await popup.waitFor();
  await page.keyboard.press("Escape");
  await popup.waitFor({ state: "detached" });
  expect(await button("Colour settings").isVisible()).toBe(true);
  await page.keyboard.press("Escape");
  // This button is back as soon as the drawing tools are closed, and it is gone once the pin
  // itself is. So it tells the last two steps apart.
  await button("Draw on pin").waitFor();
  await page.keyboard.press("Escape");
  await button("Draw on pin").waitFor({ state: "detached" });
});

it("while a pin is open, no key moves or deletes it as a whole, and what is typed on its tools is text", async () => {
  await openSoup();
  const place = await boxOf("Soup");
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("Text formatting");
  // With the focus on a tool, the arrow doesn't move the pin and Backspace deletes neither the pin
  // nor a letter, but "!" is text and goes into the pin.
  for (const key of ["ArrowRight", "Backspace", "!"]) await page.keyboard.press(key);
  await expect.poll(texts).toContain("Soup first line!");
  expect(await boxOf("Soup")).toEqual(place);
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Backspace");
  await button("Draw on pin").click();
  await page.keyboard.press("Backspace");
  // The space matters: on a button that has the focus it would usually press that button instead
  // of being written.
  await page.keyboard.type("? Yes");
  await expect.poll(texts).toContain("Soup first line? Yes");
});

it("an undo in a long pin first shows the line that it is about to change", async () => {
  await openSoup();
  // Eighty line breaks make the pin far higher than the window, so its end can be scrolled out of
  // sight.
  await page.keyboard.insertText(`${"\nmore\n".repeat(40)}`);
  await page.keyboard.type("last words");
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  // The pin is closed by now, so the arrow keys move the view, and the last line sinks below the
  // lower edge at 800.
  for (let step = 0; step < 30; step++) await page.keyboard.press("ArrowUp");
  const last = card("Soup").getByText("last");
  const yOf = async () => (await last.boundingBox())!.y;
  await expect.poll(yOf).toBeGreaterThan(800);
  const readSoup = async () => (await texts()).find((text) => text.startsWith("Soup"))!.slice(-10);
  // The first undo just brings the line into sight and leaves the text alone, so nobody loses
  // words without seeing it. The second one takes back "words".
  await page.keyboard.press("Control+z");
  await expect.poll(yOf).toBeLessThan(700);
  expect([await readSoup(), (await yOf()) > 100]).toEqual(["last words", true]);
  await page.keyboard.press("Control+z");
  await expect.poll(readSoup).toMatch(/last $/);
});

it("who comes back from another window finds the board where it was, also when a pin elsewhere has the keyboard", async () => {
  await openSoup();
  await page.keyboard.press("Escape");
  const { y } = await boxOf("Soup");
  for (let step = 0; step < 20; step++) await page.keyboard.press("ArrowDown");
  // Twenty presses move the board by 80 pixels each, 1600 in all, so the pin that has the keyboard
  // lies far above the window.
  await expect.poll(async () => (await boxOf("Soup")).y).toBe(y - 20 * 80);
  const away = await boxOf("Soup");
  // A browser fires these two when its window loses the focus and gets it back. The board must not
  // take them for a step to the pin and scroll to it.
  await page.evaluate(() => {
    for (const type of ["focusout", "focusin"])
      document.activeElement!.dispatchEvent(new FocusEvent(type, { bubbles: true }));
  });
  expect(await boxOf("Soup")).toEqual(away);
});

it("who chooses a tool of the open pin by keyboard writes on in its text", async () => {
  await openSoup();
  // Pressing a key on a locator gives it the focus first, so the text has lost it when the tool is
  // chosen and must get it back by itself. The "?" behind the "!" shows that the caret is kept
  // too.
  await button("Change pin colour").press("Enter");
  await page.getByRole("option").first().press("Enter");
  await page.keyboard.type("!");
  await button("Text formatting").press("Enter");
  await page.keyboard.type("?");
  await expect.poll(texts).toContain("Soup first line!?");
});

it("who is writing in a pin that others delete goes on in it, where it lay, and so does a word that is being composed", async () => {
  await openSoup();
  const place = await boxOf("Soup");
  await page.keyboard.type(" and brd");
  // The caret now stands between "br" and "d", where the missing letters belong.
  await page.keyboard.press("ArrowLeft");
  await page.evaluate(() => {
    const remove = () =>
      window.board.receive((document) => ({
        ...document,
        pins: document.pins.filter(({ id }) => id !== "Soup"),
      }));
    // The deletion arrives during the first of the two letters: the pin goes away in the very
    // event that changes it. The second letter shows that one can still write.
    window.addEventListener("input", remove, { once: true });
  });
  await page.keyboard.type("ea");
  expect(await texts()).toContain("Soup first line and bread");
  expect(await boxOf("Soup")).toEqual(place);

  // An input method can't be driven by plain key presses, so the composition is started through
  // the protocol of the developer tools. At this point the word is in the text but not yet
  // accepted.
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Input.imeSetComposition", { text: "なべ", selectionStart: 2, selectionEnd: 2 });
  // Goes by the text and not by the id, so it also hits the pin if that has been given another id
  // since the first deletion.
  await page.evaluate(() =>
    window.board.receive((document) => ({
      ...document,
      pins: document.pins.filter(({ text }) => !text.startsWith("Soup")),
    })),
  );
  // Accepts the composed word. It may be there just once, with "!" behind it and the old "d" still
  // at the end.
  await devTools.send("Input.insertText", { text: "なべ" });
  await page.keyboard.type("!");
  expect(await texts()).toContain("Soup first line and breaなべ!d");
});

it("a deleted pin that was only drawn can be told from others in the history", async () => {
  await openDrawing([0.2, 0.2], [0.8, 0.8]);
  await page.getByLabel("Select pin").focus();
  await page.keyboard.press("Space");
  await page.keyboard.press("Delete");
  await button("History").click();
  const [line, paper] = await Promise.all([
    page.locator("aside [data-color] > div svg path").first().boundingBox(),
    page.locator("aside [data-color]").boundingBox(),
  ]);
  // The line must be large enough to be recognised, and must end within the paper instead of being
  // cut off by it.
  expect(line!.height).toBeGreaterThan(100);
  expect(line!.y + line!.height).toBeLessThan(paper!.y + paper!.height);
  await page.keyboard.press("Escape");
});

it("a deleted pin opens at its beginning, and the list is then where it was", async () => {
  await page.getByLabel("Select pin").first().focus();
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Delete");
  await button("History").click();
  // The last entry needs scrolling to, so a list that went back to its top would show it at
  // another place.
  const last = button("Open history pin").last();
  await last.scrollIntoViewIfNeeded();
  const place = await last.boundingBox();
  await last.click();
  // The opened pin has to be seen from its top and must not take over how far the list was
  // scrolled.
  await expect.poll(async () => (await button("Back to history").boundingBox())?.y).toBeGreaterThan(100);
  await button("Back to history").click();
  await expect.poll(() => last.boundingBox()).toEqual(place);
  await page.keyboard.press("Escape");
});

it("pins that were deleted together lie in the history newest first, in whatever order others send them", async () => {
  await page.getByLabel("Select pin").first().focus();
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Delete");
  await button("History").click();
  const listed = () => page.locator("aside [data-color]").allInnerTexts();
  const before = await listed();
  expect(before).toEqual(NAMES.map((name) => `${name} first line\nRestore`));
  await page.evaluate(async () => {
    const { room } = window.board;
    // Another device may send the same deleted pins in another order. A new array is set and
    // announced, and two frames are waited for inside the page, so that the list has been drawn
    // again when it is read.
    room.history = room.history.toReversed();
    room.changed();
    await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
  });
  expect(await listed()).toEqual(before);
  await page.keyboard.press("Escape");
});

it("who writes in a pin goes on in it when others remove the deleted one that stands open beside it", async () => {
  // Ferry is deleted and opened in the history first, so that something stands open beside Soup
  // when it is taken away.
  await card("Ferry").getByLabel("Select pin").focus();
  await page.keyboard.press("Space");
  await page.keyboard.press("Delete");
  await button("History").click();
  await button("Open history pin").click();
  await openSoup();
  await page.keyboard.type("!");
  // Removes the deleted pin for good, as another device would. The side panel loses what it shows,
  // but the focus must stay in Soup.
  await page.evaluate(() => {
    const { host, history } = window.board.room;
    host.deleteAutoDeletedNote(history[0]!.id);
  });
  await button("Back to history").waitFor({ state: "detached" });
  await page.keyboard.type("?");
  await expect.poll(texts).toContain("Soup first line!?");
});

it("a double click on what goes away with the first press doesn't open the pin below", async () => {
  await page.mouse.click(...(await middleOf("Desk")));
  // The first click deletes the pin and takes the button away with it, so the second one lands on
  // whatever lies there.
  await button("Delete pin").dblclick();
  await expect.poll(texts).not.toContain("Desk first line");
  expect(await page.getByRole("textbox").count()).toBe(0);
  // Brings Desk back before the same is tried with the button that restores a pin from the
  // history.
  await page.keyboard.press("Control+z");
  await card("Ferry").getByLabel("Select pin").focus();
  await page.keyboard.press("Space");
  await page.keyboard.press("Delete");
  await button("History").click();
  await button("Restore history pin").dblclick();
  await expect.poll(texts).toContain("Ferry first line");
  expect(await page.getByRole("textbox").count()).toBe(0);
});

it("the menu of a pin makes room for that of a drawing which one selects", async () => {
  await openDrawing([0.1, 0.5], [0.9, 0.5]);
  await page.getByLabel("Select pin").focus();
  await page.keyboard.press("Enter");
  await button("Pin options").click();
  const { x, y, width, height } = (await page.locator("[data-pin-id]").boundingBox())!;
  // The line runs from a tenth to nine tenths of the width at half the width's height, so a fifth
  // of the way along it the click meets the line and not the paper.
  await page.mouse.click(x + width / 5, y + height / 2);
  await button("Duplicate drawing selection").waitFor();
  expect(await page.getByRole("menuitem").count()).toBe(0);
  await page.keyboard.press("Escape");
});

it("the menu of a pin doesn't open over its button: a double click would delete the pin", async () => {
  // Pushes the board up by 60 pixels first, which changes the room that the menu has around its
  // button.
  await page.mouse.move(20, 400);
  await page.mouse.down();
  await page.mouse.move(20, 340, { steps: 3 });
  await page.mouse.up();
  await card("Lake").getByLabel("Select pin").focus();
  await page.keyboard.press("Enter");
  await button("Pin options").click();
  // Menu and button are apart when they don't meet sideways, or when one ends above the other.
  // Both boxes are read together, as the two may move.
  const isBeside = async () => {
    const boxes = [page.getByRole("menu").boundingBox(), button("Pin options").boundingBox()];
    const [menu, tool] = await Promise.all(boxes);
    const { x, y, width, height } = tool!;
    const isOver = menu!.x < x + width && menu!.x + menu!.width > x;
    return !isOver || menu!.y > y + height || menu!.y + menu!.height < y;
  };
  expect(await isBeside()).toBe(true);
  // On a screen that is shown at 150 % there may be no room above nor below.
  await page.setViewportSize({ width: 853, height: 480 });
  // The wheel changes the zoom a little each time, so the button passes through several places
  // while the menu stays open and has to find a new one at each.
  for (let step = 0; step < 6; step++) {
    await nextFrames();
    expect(await isBeside(), `step ${step}`).toBe(true);
    await page.mouse.move(800, 200);
    await page.mouse.wheel(0, 60);
  }
  await page.setViewportSize({ width: 1200, height: 800 });
  await page.keyboard.press("Escape");
});

it("a pin is copied as a picture without its open menu and whatever else floats over it", async () => {
  await openSoup();
  await button("Pin options").click();
  // Replaces the desktop's clipboard by one that writes down, at the moment of the picture, how
  // opaque each part is that must not be in it. The title of the document carries the result out
  // of the page.
  await page.evaluate(() => {
    const covers = () => [...document.querySelectorAll("[data-png-excluded]")];
    const captureRect = async () => {
      document.title = String(covers().map((cover) => Number(getComputedStyle(cover).opacity)));
      return true;
    };
    Object.assign(window, { nuvrelClipboard: { captureRect } });
  });
  await page.getByRole("menuitem", { name: "Copy as PNG" }).click();
  await page.getByRole("menuitem", { name: "Copied as PNG" }).waitFor();
  // At least two covers have to be there and all of them invisible. With none, the title would be
  // empty and the test would prove nothing.
  expect(await page.title()).toMatch(/^0(,0)+$/);
  await page.evaluate(() => Reflect.deleteProperty(window, "nuvrelClipboard"));
});

it("a pin that the window shows in part is copied as a whole, with its drawings", async () => {
  const points = [0, 1].map((x) => ({ x, y: 0.5, timestamp: 0 }));
  const line = { id: "line", kind: "pen" as const, color: "#FF0000", opacity: 1, width: 0.1, points };
  // Sixty lines are more than the window can show at once.
  const pin = createPin("long", "line\n".repeat(60), { drawings: [line] });
  await page.evaluate((long) => window.board.open([long]), pin);
  await page.getByLabel("Select pin").focus();
  await page.keyboard.press("Enter");
  await button("Pin options").click();
  await page.evaluate(() => {
    const writePng = async (url: string) => {
      const picture = await createImageBitmap(await (await fetch(url)).blob());
      const { offsetWidth, offsetHeight } = document.querySelector<HTMLElement>("[data-pin-id]")!;
      const canvas = new OffscreenCanvas(1, 1).getContext("2d")!;
      // The picture has twice the size of the card, so the middle of the line, half a width to the
      // right and half a width down, lies one whole width in. Shifting the picture by that much
      // brings this point onto the single pixel of the canvas.
      canvas.drawImage(picture, -offsetWidth, -offsetWidth); // the middle of the line
      document.title = String([picture.height / offsetHeight, ...canvas.getImageData(0, 0, 1, 1).data]);
      return true;
    };
    Object.assign(window, { nuvrelClipboard: { writePng, captureRect: async () => true } });
  });
  await page.getByRole("menuitem", { name: "Copy as PNG" }).click();
  await page.getByRole("menuitem", { name: "Copied as PNG" }).waitFor();
  // Twice the card's height, then the opaque red of the line. A picture of the visible part alone
  // would give a smaller first number.
  expect(await page.title()).toBe("2,255,0,0,255");
  await page.evaluate(() => Reflect.deleteProperty(window, "nuvrelClipboard"));
});

it("a pin that gets another id stays open in its place, with its caret and all that can be taken back", async () => {
  await openSoup();
  await page.keyboard.press("Home");
  await page.keyboard.type("Hot ");
  const before = await boxOf("Soup");
  // The id changes between two words. The second one has to follow directly behind the first, so
  // the caret may neither jump nor get lost.
  await page.evaluate(() => window.board.room.rename("Soup", "soup of all"));
  await page.keyboard.type("red ");
  await expect.poll(texts).toContain("Hot red Soup first line");
  expect(await boxOf("Soup")).toEqual(before);
  // A new id must not look like a deletion of the old pin, which would put that into the history.
  expect(await page.evaluate(() => window.board.room.history)).toEqual([]);
  // Eight characters were typed, four of them under the old id, so eight steps are enough even if
  // each takes back a single one.
  for (let step = 0; step < 8; step++) await page.keyboard.press("Control+z");
  await expect.poll(texts).toContain("Soup first line");
});

it("what the session refuses doesn't stay in the open pin either, and one writes on without it", async () => {
  const setFull = (isFull: boolean) =>
    page.evaluate((isNowFull) => {
      window.board.room.isFull = isNowFull;
    }, isFull);
  await openSoup();
  await setFull(true);
  await page.keyboard.type("?");
  await page.getByText("This change is too large for Vantorel. It was not applied.").waitFor();
  await setFull(false);
  await button("Close message").click();
  await expect.poll(focused).toBe("Edit saved pin");
  // The list has to contain exactly this text, so the refused "?" must be gone from the open pin.
  // If it stayed, it would be sent along with the next letter.
  await page.keyboard.type("!");
  await expect.poll(texts).toContain("Soup first line!");
});

it("in a pin that outgrows the window, the last line and the tools stay in sight", async () => {
  await openSoup();
  await page.keyboard.insertText(`${"\nmore".repeat(60)}\nlast`);
  const tools = button("Text formatting");
  const last = page.locator("[role=textbox]").getByText("last", { exact: true });
  // A part too near the upper edge counts as infinitely low, so the comparisons below fail for it
  // instead of passing by accident.
  const bottomOf = async (part: typeof tools) => {
    const { y, height } = (await part.boundingBox())!;
    return y > 90 ? y + height : Infinity;
  };
  await expect.poll(() => bottomOf(tools)).toBeLessThan(800);
  // The tools go along while the pin grows.
  const room = async () => (await tools.boundingBox())!.y - (await bottomOf(last));
  await expect.poll(room).toBeGreaterThan(0);

  // Also those of a card behind the zoom controls.
  const { x, y } = (await button("Zoom out").boundingBox())!;
  const { x: left } = (await tools.boundingBox())!;
  await page.mouse.move(20, 400);
  await page.mouse.down();
  // Pulls the board sideways until the tools would stand where the zoom controls are.
  await page.mouse.move(20 + x - left, 400, { steps: 3 });
  await page.mouse.up();
  // They have to make way to the left and stay at that height; rising above the controls doesn't
  // count.
  await expect.poll(async () => (await button("Pin options").boundingBox())!.x).toBeLessThan(x - 40);
  expect((await button("Pin options").boundingBox())!.y).toBeGreaterThan(y - 40);
});

it("the formatting tools stand beside the zoom controls, also in the smallest window", async () => {
  await page.setViewportSize({ width: 720, height: 520 });
  await openSoup();
  await page.keyboard.insertText("\nmore".repeat(60));
  await button("Text formatting").click();
  const tools = async () => (await page.locator("[data-mode=rich]").boundingBox())!;
  const zoom = (await page.getByRole("group", { name: "Pin board zoom controls" }).boundingBox())!;
  await expect.poll(async () => (await tools()).y + 100).toBeGreaterThan(520);
  await nextFrames(); // wider now, they make way a frame later
  const { x, width } = await tools();
  // The size is put back before the check, so a failure here doesn't leave the small window to the
  // next test.
  await page.setViewportSize({ width: 1200, height: 800 });
  expect(x + width).toBeLessThan(zoom.x);
});

it("duplicates with Ctrl+D, although the desktop keeps that key from the browser", async () => {
  await page.evaluate(() => {
    // Cancels the first press of "d" during the capture phase and then removes itself, so other
    // keys and later tests are not affected. The board has to duplicate although the event arrives
    // already cancelled.
    const keep = (event: KeyboardEvent) => {
      if (event.key !== "d") return;
      event.preventDefault();
      removeEventListener("keydown", keep, true);
    };
    addEventListener("keydown", keep, true);
  });
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+d");
  await expect.poll(async () => (await texts()).length).toBe(2 * NAMES.length);
});

it("Ctrl+C copies the text of the selected pin, as its button does", async () => {
  await page.mouse.click(...(await middleOf("Soup")));
  await page.keyboard.press("Control+c");
  // The clipboard is checked by what it pastes: Ferry's whole text is replaced, so afterwards
  // Soup's text is there twice and Ferry's not at all.
  await page.mouse.dblclick(...(await middleOf("Ferry")));
  await expect.poll(focused).toBe("Edit saved pin");
  await page.keyboard.press("Control+a");
  await page.keyboard.press("Control+v");
  await expect
    .poll(texts)
    .toEqual([...NAMES.slice(0, -1), "Soup"].map((name) => `${name} first line`).sort());
});

it("a pin without a text leaves the clipboard alone, and its button can't say that it copied one", async () => {
  // Puts a known text into the clipboard first. If copying the drawn pin emptied or replaced it,
  // the paste at the end would give something else.
  await page.mouse.click(...(await middleOf("Soup")));
  await page.keyboard.press("Control+c");
  await openDrawing([0.2, 0.2], [0.6, 0.4]);
  await page.locator("[data-pin-id]").click();
  await page.keyboard.press("Control+c");
  expect(await button("Copy pin").isDisabled()).toBe(true);
  await page.keyboard.press("Enter");
  await expect.poll(focused).toBe("Edit saved pin");
  await page.keyboard.press("Control+v");
  await expect.poll(texts).toEqual(["Soup first line"]);
});

it("a double click begins where it points, and who duplicates the pin that he writes in goes on in the copy", async () => {
  const { x, y } = await boxOf("Soup");
  // A few pixels from the left edge in the first line, so the caret goes in front of "Soup".
  await page.mouse.dblclick(x + 5, y + 20);
  await expect.poll(focused).toBe("Edit saved pin");
  await page.keyboard.type("Hot ");
  await expect.poll(texts).toContain("Hot Soup first line");
  await button("Pin options").click();
  await page.getByRole("menuitem", { name: "Duplicate" }).click();
  await expect.poll(async () => (await texts()).length).toBe(NAMES.length + 1);
  // The "!" may appear in one of the two alone. It stands at the end of the copy, although the
  // caret was behind "Hot " in the pin that was copied.
  await page.keyboard.type("!");
  await expect.poll(texts).toContain("Hot Soup first line!");
  expect(await texts()).toContain("Hot Soup first line");
});

it("a double click begins where it points also in a long pin on a small board, which comes nearer", async () => {
  const lines = Array.from({ length: 90 }, (_, index) => `line ${index + 10}`);
  await page.evaluate((pin) => window.board.open([pin]), createPin("long", lines.join("\n")));
  await button("Fit all pins").click();
  const placeOfLine = async () => (await page.getByText("line 70").boundingBox())!;
  await expect.poll(async () => (await placeOfLine()).y).toBeLessThan(800);
  const { x, y, height } = await placeOfLine();
  // The board is shown so small that opening the pin brings it nearer, and the text moves away
  // under the pointer. The caret must still go to the line that was there when it was pressed.
  await page.mouse.dblclick(x, y + height / 2);
  await expect.poll(focused).toBe("Edit saved pin");
  await page.keyboard.type("my ");
  await expect.poll(async () => (await texts())[0]).toContain("\nmy line 70");
});

it("a card that the Tab key reaches again comes into sight, wherever one has looked since", async () => {
  await card("Lake").getByLabel("Select pin").focus();
  // Presses on the ground and then zooms in around a point far to the right, which drives Lake out
  // on the left. The next Tab reaches the same card again, and it has to be brought back although
  // it had the focus before.
  await page.mouse.click(20, 700);
  await page.mouse.move(1150, 700);
  for (let step = 0; step < 12; step++) await page.mouse.wheel(0, -300);
  await expect.poll(async () => (await boxOf("Lake")).x).toBeLessThan(-2000);
  await page.keyboard.press("Tab");
  await expect.poll(async () => (await boxOf("Lake")).x).toBeGreaterThan(0);
});

it("who deletes more pins at once than the history keeps is asked first", async () => {
  const pins = Array.from({ length: 11 }, (_, index) => createPin(`${index}`, `pin ${index}`));
  await page.evaluate((opened) => window.board.open(opened), pins);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const first = page.locator("[data-pin-id='0']");
  await first.getByLabel("Select pin").focus();
  // Moves the view away from where it would lie by itself, so that any jump caused by the question
  // would show in the box.
  await press("ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown");
  await nextFrames();
  const seen = await first.boundingBox();
  await press("Control+a", "Delete", "Escape");
  await nextFrames();
  expect(await first.boundingBox(), "who says no sees what they saw").toEqual(seen);
  expect(await selected()).toHaveLength(11);
  // The second press reaches the open question. Someone who presses the key twice must not confirm
  // by that, so all eleven pins are still there afterwards.
  await press("Delete", "Delete");
  await button("Cancel").click();
  expect(await texts()).toHaveLength(11);
  await press("Delete");
  await page.getByRole("dialog", { name: "Delete 11 pins?" }).getByText("Delete", { exact: true }).click();
  await expect.poll(texts).toEqual([]);
  // A single undo brings back all of them, also those for which the history has no room.
  await press("Control+z");
  await expect.poll(texts).toHaveLength(11);
});

it("who deletes all pins is told how many go, also those that the filter hides", async () => {
  const pins = (["green", "green", "blue"] as const).map((color, id) => createPin(`${id}`, color, { color }));
  await page.evaluate((opened) => window.board.open(opened), pins);
  const readQuestion = async () => {
    await button("More options").click();
    await button("Delete all pins").click();
    const question = await page.getByRole("dialog").innerText();
    // Leaves the pins in place, so the question can be asked again with the filter on.
    await button("Cancel").click();
    return question;
  };
  expect(await readQuestion()).toContain("Those are 3 pins.");
  await button("More options").click();
  await page.getByText("Filter by colour").click();
  await button("Show Green pins").click();
  await page.keyboard.press("Escape");
  // The filter shows the two green pins and hides the blue one, but the total remains 3, since
  // deleting doesn't stop at what is visible.
  expect(await readQuestion()).toContain("Those are 3 pins, 1 of which the filter hides.");
});

it("a filter is seen as long as it hides pins, and ends with a press", async () => {
  await button("More options").click();
  await page.getByText("Filter by colour").click();
  await button("Show Green pins").click();
  await page.keyboard.press("Escape");
  await page.getByText("The filter hides all pins.").waitFor();
  await button("Show all pins").click();
  await expect.poll(() => page.locator("[data-pin-id]").count()).toBe(NAMES.length);
  // The button goes away with the filter, as nothing is hidden any longer.
  expect(await button("Show all pins").count()).toBe(0);
});

it("New Pin opens one to write in also while the menu or the colours of the filter are open", async () => {
  // Each key is also the text that is typed, so a new pin can be told from that of the other
  // round.
  const ways = { Menu: ["More options"], Filter: ["More options", "Filter by colour"] };
  for (const [text, names] of Object.entries(ways)) {
    for (const name of names) await button(name).click();
    await button("New Pin").click();
    await expect.poll(focused).toBe("Edit saved pin");
    await page.keyboard.type(text);
    await expect.poll(texts).toContain(text);
  }
});

it("a new pin that is closed with nothing in it is gone, and one sees what one saw; but not with a picture that is still being read", async () => {
  await card("Ride").getByLabel("Select pin").focus();
  const before = await boxOf("Ride");
  await button("New Pin").click();
  await expect.poll(focused).toBe("Edit saved pin");
  await expect.poll(texts).toContain("");
  // The board has moved to show the new pin. This has to be so, or the check that it moves back
  // would pass without any effect.
  expect(await boxOf("Ride")).not.toEqual(before);
  await page.keyboard.press("Escape");
  await expect.poll(texts).toHaveLength(NAMES.length);
  await expect.poll(() => boxOf("Ride")).toEqual(before);

  await button("New Pin").click();
  await expect.poll(focused).toBe("Edit saved pin");
  // Paste and Escape are sent in one go, so the pin is closed before the picture can have been
  // read. At that moment it looks blank, but it must not be removed.
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(20, 20);
    canvas.getContext("2d");
    const picture = await canvas.convertToBlob();
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([picture], "lake.png", { type: "image/png" }));
    const options = { clipboardData, bubbles: true, cancelable: true };
    document.activeElement!.dispatchEvent(new ClipboardEvent("paste", options));
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  });
  const countPictures = () =>
    page.evaluate(() => window.board.room.document.pins.flatMap(({ attachments }) => attachments).length);
  await expect.poll(countPictures).toBe(1);
  // The pin stays, with a picture and no text.
  expect(await texts()).toHaveLength(NAMES.length + 1);
});

it("who closes the window leaves no blank new pin, but one with the word that is being composed in it", async () => {
  const leave = () => page.evaluate(() => window.board.leave());
  // With no pin open there is nothing to finish before leaving, and the answer is false. Both
  // answers below are true: one blank pin has to be removed, and one composed word has to be kept.
  expect(await leave()).toBe(false);
  await button("New Pin").click();
  await expect.poll(focused).toBe("Edit saved pin");
  expect(await leave()).toBe(true);
  expect(await texts()).toHaveLength(NAMES.length);

  await button("New Pin").click();
  await expect.poll(focused).toBe("Edit saved pin");
  const devTools = await page.context().newCDPSession(page);
  // The word is never accepted, so leaving has to take it over out of the running composition.
  await devTools.send("Input.imeSetComposition", { text: "なべ", selectionStart: 2, selectionEnd: 2 });
  expect(await leave()).toBe(true);
  expect(await texts()).toContain("なべ");
});

it("all selected cards are dragged, those out of sight too", async () => {
  // Reads the places in units of the board from the style, which also works for cards outside the
  // window.
  const lefts = () =>
    page
      .locator("[data-pin-id]")
      .evaluateAll((cards) => cards.map((each) => Number.parseFloat(each.style.left)));
  const [x, y] = await middleOf("Lake");
  await page.mouse.move(x, y);
  for (let step = 0; step < 4; step++) await page.mouse.wheel(0, -240);
  // At the largest zoom, 3, the card is 424 * 3 = 1272 pixels wide.
  await expect.poll(async () => (await boxOf("Lake")).width).toBeGreaterThan(1200);
  const before = await lefts();
  await page.keyboard.press("Control+a");
  await drag([x, y], 90, 0);
  await expect
    .poll(async () => new Set((await lefts()).map((left, index) => left - before[index]!)))
    .toEqual(new Set([30]));
});

it("the text of a pin stays on its pixels when the pin is opened", async () => {
  // A single card lies in the middle of the board, half a unit beside a whole one.
  await openAnew([
    createPin("Lake", "First line\n\uFFFC\nthird line\nfourth", {
      attachments: [
        {
          id: "file",
          kind: "file",
          name: `${"long ".repeat(9)}.pdf`,
          mimeType: "",
          size: 1,
          createdAt: 1,
          textOffset: 11,
          dataUrl: "data:,",
        },
      ],
    }),
  ]);
  // Leaves out 20 pixels on each side, so that changes to the edge of the card don't count, only
  // those to its content.
  const inside = async () => {
    const { x, y, width, height } = await boxOf("First line");
    const clip = { x: x + 20, y: y + 20, width: width - 40, height: height - 40 };
    return (await page.screenshot({ clip })).toString("base64");
  };
  await expect.poll(async () => (await boxOf("First line")).width).toBe(424);
  const before = await inside();
  await card("First line").getByLabel("Select pin").focus();
  await page.keyboard.press("Enter");
  // Waits until the opened card has come to rest; before that the picture could differ for a
  // moment.
  await page.locator("[data-settled]").waitFor();
  expect(await inside()).toBe(before);
});

it("a card stays as high as its text while one or another device writes in a line", async () => {
  const text = Array(9).fill("WWWW WWWW WWWW WWWW WWWW WWWW").join("\n"); // higher than any estimate
  await page.evaluate((pin) => window.board.open([pin]), createPin("Wide", text));
  const wide = card("WWWW");
  const heightOf = () => wide.evaluate((element: HTMLElement) => element.offsetHeight);
  await expect.poll(heightOf).toBeGreaterThan(500);
  const height = await heightOf();
  // The other device adds a narrow letter that fits into the last line. The measured height
  // belongs to the old text, and falling back to the estimate would make the card lower.
  await page.evaluate(() =>
    window.board.receive((document) => ({
      ...document,
      pins: document.pins.map((pin) => ({ ...pin, text: `${pin.text}i` })),
    })),
  );
  await nextFrames();
  expect(await heightOf()).toBe(height);

  await wide.getByLabel("Select pin").focus();
  await page.keyboard.press("Enter");
  await expect.poll(focused).toBe("Edit saved pin");
  await wide.evaluate((element: HTMLElement) => {
    // A set, so that a height that is merely reported again adds nothing. A card that flickers
    // between two heights leaves both in the attribute, even if it ends at the right one.
    const heights = new Set<number>();
    new ResizeObserver(() => {
      element.dataset.heights = [...heights.add(element.offsetHeight)].join();
    }).observe(element);
  });
  await page.keyboard.type("ii", { delay: 50 });
  await expect.poll(texts).toEqual([`${text}iii`]);
  await nextFrames();
  // A single number here means that the card had this one height during all the typing.
  expect(await wide.getAttribute("data-heights")).toBe(String(await heightOf()));
});

it("a board that opens before its window has a size shows the newest pin all the same", async () => {
  for (const isArranged of [false, true]) {
    // Too small for any card, so a view that is chosen now can't be the right one and has to be
    // made good when the window grows.
    await page.setViewportSize({ width: 1, height: 1 });
    await openAnew(undefined, { [ARRANGED_BY_HAND]: isArranged });
    await nextFrames();
    await page.setViewportSize({ width: 1200, height: 800 });
    await nextFrames();
    const isInSight = async () => {
      const { x, y, width, height } = await boxOf("Lake");
      return x > 0 && y > 90 && x + width < 1200 && y + height < 800;
    };
    await expect.poll(isInSight, { message: String(isArranged) }).toBe(true);
  }
});

it("long pins that nobody has looked at yet don't lie on others, whether the board, the user or another device places them", async () => {
  const long = "somewhere extraordinarily ".repeat(90);
  // Every fourth pin is long, so long and short ones lie next to each other in the rows.
  const pins = Array.from({ length: 60 }, (_, index) =>
    createPin(`${index}`, index % 4 ? "short" : long, { updatedAt: 9000 - index }),
  );
  // Showing the whole board makes the cards draw their text, and then their true heights are
  // known. The poll waits until no card is left with an empty button. Edges that merely touch
  // don't count as covering.
  const countCovered = async () => {
    await button("Fit all pins").click();
    await expect.poll(() => page.locator("[data-pin-id] > button:empty").count()).toBe(0);
    await nextFrames();
    return page.locator("[data-pin-id]").evaluateAll((cards) => {
      const boxes = cards.map((each) => each.getBoundingClientRect());
      const isOn = (one: DOMRect, other: DOMRect) =>
        other !== one &&
        other.left < one.right &&
        one.left < other.right &&
        other.top < one.bottom &&
        one.top < other.bottom;
      return boxes.filter((box) => boxes.some((other) => isOn(box, other))).length;
    });
  };
  await openAnew(pins);
  await nextFrames();
  expect(await countCovered()).toBe(0);

  // Opens the same pins as a board arranged by hand, and then the user has them arranged.
  await openAnew(undefined, { [ARRANGED_BY_HAND]: true });
  await button("More options").click();
  await button("Arrange newest first").click();
  expect(await countCovered()).toBe(0);

  // Starts with one short pin; the others arrive from another device and need places while most of
  // their heights are only estimated.
  await openAnew(pins.slice(1, 2));
  await nextFrames();
  await page.evaluate(
    (arrived) => window.board.receive((document) => ({ ...document, pins: [...document.pins, ...arrived] })),
    pins.slice(2),
  );
  expect(await countCovered()).toBe(0);

  // Both cards have stored places far away from the stored view, so the older one is not drawn and
  // its height stays an estimate until the board has to place something near it.
  const openOutOfSight = (older: NuvrelNote, top: number) =>
    openAnew([older, createPin("newest", "short", { updatedAt: 9000 })], {
      "nuvrel.pinBoardPositions.v4.123456": {
        [older.id]: { left: 3512, top },
        newest: { left: 4000, top: 4000 },
      },
      [ARRANGED_BY_HAND]: true,
      "nuvrel.pinBoardViewport.v4.123456": { worldX: 700, worldY: 500, zoom: 1 },
    });
  const estimated = estimatePinCardSize(createPin("", long)).height;
  // By its estimate, it ends just above a free place.
  await openOutOfSight(createPin("long", long), 3500 - estimated - 28);
  await button("New Pin").click();
  await expect.poll(focused).toBe("Edit saved pin");
  await page.keyboard.type("new");
  expect(await countCovered()).toBe(0);

  // By that, it has just enough room itself when it comes back.
  await openOutOfSight(createPin("other", "short"), 4200 - estimated / 2);
  // Puts the long pin straight into the history, so it was never measured on this board when it is
  // restored.
  await page.evaluate(
    (pin) => void window.board.room.host.archiveDeletedNotes([pin]),
    createPin("long", long),
  );
  await button("History").click();
  await button("Restore history pin").click();
  await expect.poll(focused).toBe("Edit saved pin");
  expect(await countCovered()).toBe(0);
});
