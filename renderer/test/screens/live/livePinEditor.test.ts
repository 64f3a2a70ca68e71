/*
 * Drives the rendered page in a browser and checks what one sees of the note after typing,
 * drawing, undoing, resizing and reloading. One page serves all tests, so each begins by resetting
 * the window's size, the local storage and the page itself. An init script supplies the desktop
 * functions that the page calls, and the one for the panel really resizes the viewport. The tests
 * act through keys and pointer, then read the state back with small helpers, often by polling,
 * because the page may follow an action only some frames later.
 */
import type { PageServer } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { serveRenderer } from "../../pages/browser.js";

let pages: PageServer;
let page: Page;

declare global {
  interface Window {
    /** The heights that the page has asked its window for. */
    extensions: number[];
    /** The page ends as when its window is killed: without saying goodbye. */
    isKilled?: boolean;
  }
}

beforeAll(async () => {
  pages = await serveRenderer("index.html");
  // The exposed function and the init script must be in place before the reloads that precede the
  // tests; both stay with the page across loads.
  page = await pages.open();
  // The window of the desktop, which grows when it is asked to.
  await page.exposeFunction("resizeWindow", (extension: number) =>
    page.setViewportSize({ width: 484, height: 638 + extension }),
  );
  // Runs anew on each load, ahead of the page's own scripts. A reload therefore empties
  // `extensions`, unsets `isKilled` and drops whatever a test has put on the window by itself.
  await page.addInitScript(() => {
    window.extensions = [];
    // Before the page has any listener of its own: they are called in this order.
    addEventListener("pagehide", (event) => window.isKilled && event.stopImmediatePropagation());
    Object.assign(window, {
      nuvrelWindowControls: {
        close: async () => {},
        // The request is noted before the window grows, so the list keeps the order of the
        // requests even if a resize takes a while. The page gets a promise that settles once the
        // viewport has its new size.
        setPanelExtension: (extension: number) => {
          window.extensions.push(extension);
          return (window as unknown as { resizeWindow: (height: number) => Promise<void> }).resizeWindow(
            extension,
          );
        },
      },
      nuvrelPinBoard: { open: async () => {} },
    });
  });
  await button("Use without pairing").click(); // asked once in a window, however often its page loads
});
afterAll(() => pages.close());
// The storage is emptied before the reload, because the page reads it when it starts. Waiting for
// the focus matters as well: keys pressed earlier would go to no note.
beforeEach(async () => {
  await page.setViewportSize({ width: 484, height: 638 });
  await page.evaluate(() => localStorage.clear());
  await page.reload();
  await page.locator("[role=textbox]:focus").waitFor();
});

/**
 * Names must match exactly. Otherwise "Undo" would also find "Undo drawing", and "Settings" would
 * find "Size settings", and Playwright refuses to click when a locator matches several elements.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const focused = () =>
  page.evaluate(() => document.activeElement?.getAttribute("aria-label") ?? document.activeElement?.tagName);
/** Everything that one sees on the note. */
const paper = () =>
  page.evaluate(() => {
    const text = document.querySelector("[role=textbox]")!;
    // Counts just the spans whose own style says 700; weight that comes from a style sheet or a
    // parent isn't seen here.
    const marked = [...text.querySelectorAll("span")].filter(({ style }) => style.fontWeight === "700");
    return {
      text: [...text.querySelectorAll("[dir=auto]")].map((line) =>
        line.textContent!.replaceAll("\u200b", ""),
      ),
      bold: marked.map(({ textContent }) => textContent).join(""),
      pictures: text.querySelectorAll("img").length,
      strokes: document.querySelectorAll("[data-note-id] svg [data-drawing-id]").length,
      color: getComputedStyle(document.querySelector("[data-note-id]")!).backgroundColor,
    };
  });
/**
 * Draws one stroke in five moves, at a fixed place relative to the note's corner. The drawing
 * tools have to be open already, or the same movement would be an ordinary drag over the text.
 */
async function draw() {
  const { x, y } = (await page.locator("[data-note-id]").boundingBox())!;
  await page.mouse.move(x + 100, y + 200);
  await page.mouse.down();
  await page.mouse.move(x + 200, y + 260, { steps: 5 });
  await page.mouse.up();
}

it("undo leads back through text, marks, a picture, a colour and a drawing to the empty note; redo all the way on", async () => {
  const empty = await paper();
  await page.keyboard.type("Lake house\n- towels");
  await page.keyboard.press("Control+b");
  await page.keyboard.type(" and bread");
  // A piece of the page itself serves as the picture, which gives valid PNG bytes without a file
  // on disk.
  const picture = await page.screenshot({ clip: { x: 0, y: 0, width: 40, height: 30 } });
  await page.setInputFiles("input[type=file]", { name: "lake.png", mimeType: "image/png", buffer: picture });
  await page.locator("[role=textbox] img").waitFor();
  await button("Choose pin colour").click();
  await page.getByRole("option", { name: "yellow" }).click();
  await page.keyboard.press("Escape");
  await button("Draw on pin").click();
  await button("Size settings").waitFor();
  await draw();
  await page.keyboard.press("Escape");
  await button("Add media").waitFor();
  // The snapshot below is later compared as a whole, so it must not be taken before the colour has
  // arrived.
  await expect.poll(async () => (await paper()).color).toBe("rgb(255, 229, 102)");
  const written = await paper();
  expect(written).toMatchObject({ bold: " and bread", pictures: 1, strokes: 1 });
  // Forty presses are more than enough: 29 characters, the mark, the picture, the colour and the
  // stroke make 33 even if each were a step of its own. The surplus presses must change nothing,
  // here and when redoing.
  for (let step = 0; step < 40; step++) await page.keyboard.press("Control+z");
  // The colour that was chosen last is that of every new note.
  await expect.poll(paper).toEqual({ ...empty, color: written.color });
  for (let step = 0; step < 40; step++) await page.keyboard.press("Control+Shift+z");
  await expect.poll(paper).toEqual(written);
});

it("mere blank lines can be cleared, though not saved", async () => {
  await page.keyboard.press("Enter");
  await button("Clear current pin").waitFor();
  // `count` doesn't wait. It means something here because the button for clearing has already
  // appeared, so the toolbar has taken notice of the Enter.
  expect(await button("Save pin").count()).toBe(0);
  await button("Clear current pin").click();
  await button("Clear current pin").waitFor({ state: "detached" });
});

it("the second press of a double click is not for a button that the first one has brought under the pointer", async () => {
  await page.keyboard.type("milk");
  await button("Choose pin colour").click();
  // Both presses land on the same spot, though the first one closes the palette. Had the second
  // one cleared the note, "milk" would be missing at the end of the test.
  await button("Close colours").dblclick();
  await button("Clear current pin").waitFor();
  await page.mouse.move(0, 0);
  await button("Draw on pin").dblclick();
  await button("Size settings").waitFor();
  // A second press that reached the pen would have changed its state, so it must still be the
  // chosen tool.
  expect(await button("Pen settings").getAttribute("aria-pressed")).toBe("true");
  // Two strokes for the two presses of the double click on "Undo drawing": if one press were
  // swallowed there, a stroke would be left.
  await draw();
  await draw();
  await button("Undo drawing").dblclick(); // a button that stays takes each press
  expect(await paper()).toMatchObject({ text: ["milk"], strokes: 0 });
  await page.keyboard.press("Escape");
  await button("Add media").waitFor();
});

it("words that were selected before somebody drew aren't replaced by what he writes then", async () => {
  await page.keyboard.type("milk");
  await page.keyboard.press("Control+a");
  await button("Draw on pin").click();
  await button("Size settings").waitFor();
  await page.keyboard.press("Escape");
  await button("Add media").waitFor();
  // With the old selection still in force this key would leave "!" alone; the expected "milk!"
  // shows that the caret stands behind the word instead.
  await page.keyboard.type("!");
  expect((await paper()).text).toEqual(["milk!"]);
});

it("what undo brings back stands where it stood", async () => {
  const view = () =>
    page.evaluate(() => [document.getSelection()!.toString(), Math.round(document.activeElement!.scrollTop)]);
  // `insertText` puts all lines in with a single input event, unlike `type`, which presses a key
  // for each character.
  await page.keyboard.insertText("line\n".repeat(30));
  await page.keyboard.press("Control+Home");
  for (let count = 0; count < 3; count++) await page.keyboard.press("Shift+ArrowDown");
  const before = await view();
  // The letter replaces the three selected lines. Undo must bring back the selection and the
  // scroll position along with the text, as `view` compares both.
  await page.keyboard.type("x");
  await page.keyboard.press("Control+z");
  await expect.poll(view).toEqual(before);
});

it("Tab from the text never leads to a control that deletes, and the palette keeps the focus", async () => {
  await page.keyboard.type("note");
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("Choose pin colour");
  await page.keyboard.press("Enter");
  // The palette moves the focus to the option of the current colour, so the arrow keys and Escape
  // work without another Tab.
  await expect.poll(focused).toBe("default");
  await page.keyboard.press("Escape");
  await expect.poll(focused).toBe("Choose pin colour");
  // Neither the Enter that opened the palette nor the Escape that closed it may have reached the
  // text.
  expect((await paper()).text).toEqual(["note"]);
});

it("who uses the pointer writes on after each tool", async () => {
  await page.keyboard.type("a");
  await button("Choose pin colour").click();
  await page.getByRole("option", { name: "green" }).click();
  await button("Close colours").click();
  await button("Auto-delete off").click();
  // Takes back a choice made with the tools and not the letter: the final text still begins with
  // "a".
  await button("Undo").click();
  await page.keyboard.type("b");
  await button("Open connected devices").click();
  await page.keyboard.press("Escape");
  await page.keyboard.type(" c");
  await button("Draw on pin").click();
  await button("Back to pin actions").click();
  await page.keyboard.type("de"); // while the tools fade out
  await button("Open pin board").click();
  await page.keyboard.type(" f");
  expect((await paper()).text).toEqual(["ab cde f"]);
});

it("who draws and then writes means the note: all his keys arrive there, and the space bar takes no line back", async () => {
  await button("Draw on pin").click();
  await button("Size settings").waitFor();
  for (let count = 0; count < 3; count++) await draw();
  // The click leaves the focus on this button, where a space would normally press it again. The
  // text typed next has two spaces, so two strokes must remain of the three.
  await button("Undo drawing").click();
  await page.keyboard.type("milk and tea");
  expect(await paper()).toMatchObject({ text: ["milk and tea"], strokes: 2 });
  // Each key is pressed right after a stroke and has to act on the text at the caret: Enter opens
  // the second line for "!", Backspace removes that "!" before "?" comes, and Control+Home leads
  // to the front for "*". The cases build on each other, so their order matters.
  for (const [key, letter, text] of [
    ["Enter", "!", ["milk and tea", "!"]],
    ["Backspace", "?", ["milk and tea", "?"]],
    ["Control+Home", "*", ["*milk and tea", "?"]],
  ] as const) {
    await button("Draw on pin").click();
    await button("Size settings").waitFor();
    await draw();
    await page.keyboard.press(key);
    await page.keyboard.type(letter);
    expect((await paper()).text).toEqual(text);
  }
});

it("letters that are typed while a button has the focus, or after moving the window, are in the note", async () => {
  await page.keyboard.type("a");
  // The focus is now on a button, and yet "bc" must continue the text where the caret was.
  await page.keyboard.press("Tab");
  await page.keyboard.type("bc");
  await page.mouse.click(4, 15); // the title bar
  await page.keyboard.type(" d");
  expect((await paper()).text).toEqual(["abc d"]);
});

it("Escape closes a toolbar's popup, then its tools; the window makes room for them and the note stays still", async () => {
  const height = async () => (await page.locator("[data-note-id]").boundingBox())!.height;
  const before = await height();
  for (const [open, popup, name] of [
    ["Text formatting", "Text size", "Text size"],
    ["Draw on pin", "Colour settings", "Colour"],
  ] as const) {
    await button(open).click();
    await button(popup).click();
    // Measured without polling, directly after the popup was asked for: the note may not shrink
    // even for a moment while the window grows.
    expect(await height()).toBe(before);
    await page.getByRole("dialog", { name }).waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("dialog", { name }).waitFor({ state: "detached" });
    expect(await button(popup).isVisible()).toBe(true);
    await page.keyboard.press("Escape");
    await button(open).waitFor();
    await expect.poll(height).toBe(before);
  }
  // Each toolbar asks for 50 once and gives it back once. A popup that made a request of its own
  // would add entries.
  expect(await page.evaluate(() => window.extensions)).toEqual([50, 0, 50, 0]);
});

it("Escape closes a popup also in the moment in which it opens, and leaves the tools", async () => {
  await button("Text formatting").click();
  await page.evaluate(() => {
    // The observer is called right after the change that inserts the dialog, before the browser
    // gets to paint it. A key sent through Playwright would come too late for this moment.
    const observer = new MutationObserver(() => {
      if (!document.querySelector("[role=dialog]")) return;
      // Disconnected before the key is sent, since closing changes the document again and a second
      // Escape would close the tools too.
      observer.disconnect();
      window.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", cancelable: true }));
    });
    observer.observe(document.body, { childList: true, subtree: true });
  });
  await button("Text size").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await button("Text size").isVisible()).toBe(true);
});

it("a saved pin leaves at once: what is typed while it flies begins the next note", async () => {
  await page.keyboard.type("first");
  // The wait begins before the click and is awaited later, because the canvas exists just for the
  // flight and could be gone by the time the typing is done.
  const flight = page.waitForFunction(() => document.querySelector("canvas"));
  await button("Save pin").click();
  await page.keyboard.type("second");
  expect((await paper()).text).toEqual(["second"]);
  await flight;
  await page.locator("canvas").waitFor({ state: "detached" });
  // The reload shows that the stored note is the new one as well, and that "first" doesn't come
  // back from storage.
  await page.reload();
  await page.locator("[role=textbox]:focus").waitFor();
  await expect.poll(async () => (await paper()).text).toEqual(["second"]);
});

it("a tool that is left and taken again keeps the room for its options", async () => {
  await button("Draw on pin").click();
  await button("Size settings").click();
  // Both clicks happen within one script call, so the drawing tool is taken again before any time
  // for fading has passed.
  await page.evaluate(() => {
    for (const name of ["Select drawings", "Highlighter"])
      document.querySelector<HTMLElement>(`[aria-label="${name}"]`)!.click();
  });
  await expect.poll(() => button("Highlighter").getAttribute("aria-pressed")).toBe("true");
  await page.waitForTimeout(300); // longer than the tools take to fade
  // A single request for room: had leaving the tool given the room back, a 0 and another 50 would
  // follow.
  expect(await page.evaluate(() => window.extensions)).toEqual([50]);
  await button("Opacity settings").click();
});

it("the caret stays in sight while the window changes its size, unless one has scrolled away from it", async () => {
  const isInSight = () =>
    page.evaluate(() => {
      const note = document.querySelector("[role=textbox]")!.getBoundingClientRect();
      // The selection is collapsed here, so the rectangle of its range is that of the caret.
      const { top, bottom } = document.getSelection()!.getRangeAt(0).getBoundingClientRect();
      return top >= note.top && bottom <= note.bottom;
    });
  const resize = async (width: number, height: number) => {
    await page.setViewportSize({ width, height });
    await page.waitForTimeout(300); // the note follows within a few frames
    return isInSight();
  };
  await page.keyboard.insertText(`${"some words that fill more than a line of it\n".repeat(30)}end`);
  await expect.poll(isInSight).toBe(true);
  // The two sizes wrap the long lines differently, which moves the caret at the end far up and
  // down; it has to be followed in both directions.
  expect([await resize(1400, 900), await resize(484, 638)]).toEqual([true, true]);
  await page.locator("[role=textbox]").hover();
  // Scrolls to the top, away from the caret at the end. The next resize must respect that, until
  // typing brings the caret back into sight and it is followed again.
  await page.mouse.wheel(0, -5000);
  await expect.poll(isInSight).toBe(false);
  expect(await resize(1400, 900)).toBe(false);
  await page.keyboard.type("x");
  expect(await resize(484, 638)).toBe(true);
});

it("a long note opens at its beginning, and stays there in a window of another size; a page that is loaded anew, where one was", async () => {
  const scrollTop = async () => {
    await page.waitForTimeout(300); // the note follows the window within a few frames
    return page.locator("[role=textbox]").evaluate((note) => note.scrollTop);
  };
  await page.keyboard.insertText("line\n".repeat(60));
  // Leaves the empty last line for the one before it, so that the text typed after the reload
  // shows whether the caret has been restored and not just the scrolling.
  await page.keyboard.press("ArrowUp");
  const place = await scrollTop();
  expect(place).toBeGreaterThan(0);
  await page.reload();
  await page.locator("[role=textbox]:focus").waitFor();
  expect(await scrollTop()).toBe(place);
  await page.keyboard.type("next to last ");
  expect((await paper()).text.slice(-2)).toEqual(["next to last line", ""]);

  // A window that opens anew has no such memory.
  await page.evaluate(() => Object.defineProperty(window, "sessionStorage", { value: null }));
  // The override disappears with the page that it was set on. It affects the page that is leaving
  // now, which can't note its place in the session storage any more.
  await page.reload();
  await page.locator("[role=textbox]:focus").waitFor();
  expect(await scrollTop()).toBe(0);
  await page.setViewportSize({ width: 600, height: 700 });
  expect(await scrollTop()).toBe(0);
});

it("the settings take effect at once, last beyond a restart, and give the caret back", async () => {
  await page.keyboard.type("note");
  await button("Settings").click();
  await page.getByRole("switch", { name: "Spelling & autocorrect" }).click();
  await page.getByText("Auto-delete", { exact: true }).click();
  await button("Set auto-delete to 1 minute").click();
  // Nobody waits until they have slid away.
  await page.keyboard.press("Escape");
  await page.keyboard.type("s ab");
  // Takes back the last word alone: "notes ab" becomes "notes ", so the undo has gone to the note
  // and not to the settings that are still closing.
  await page.keyboard.press("Control+z");
  await expect.poll(async () => (await paper()).text).toEqual(["notes "]);
  await page.reload();
  await button("Auto-delete 1min").waitFor();
  expect(await page.locator("[role=textbox]").getAttribute("spellcheck")).toBe("false");
});

it("why a reset failed can be read, also when the page is loaded anew meanwhile, and who writes on does so in the note", async () => {
  // This function is gone after the reload below. The message that is seen then must have been
  // kept by the page, as no second attempt fails.
  await page.evaluate(() => {
    const resetApp = () => Promise.reject(new Error("Open Vantorel on the other devices."));
    Object.assign(globalThis, { nuvrelDesktopSettings: { resetApp } });
  });
  await button("Settings").click();
  await page.getByText("Local data & reset").click();
  await button("Reset app").click();
  await button("Erase and reset").click();
  const reason = page.getByText("Local data hasn’t been erased.");
  await reason.waitFor();
  await page.reload();
  await reason.waitFor();
  await page.keyboard.type("milk");
  expect((await paper()).text).toEqual(["milk"]);
  await button("Close message").click();
  await page.keyboard.type(", bread");
  expect((await paper()).text).toEqual(["milk, bread"]);
  await page.reload();
  await page.locator("[role=textbox]:focus").waitFor();
  // Closing the message has to forget it for good, or the next load would show it again.
  expect(await reason.count()).toBe(0);
});

it("Escape leads back from another device's code to one's own, and from there to the note", async () => {
  await button("Open connected devices").click();
  await button("Add device").click();
  await button("Enter another device’s code").click();
  await page.keyboard.press("Escape");
  // The second Escape may come only when one's own code is back, as otherwise both could be taken
  // by the same view.
  await button("Enter another device’s code").waitFor();
  await page.keyboard.press("Escape");
  await page.locator("[role=textbox]:focus").waitFor();
});

it("who adds a device and comes back is where he was in a long note, and can take back what he wrote", async () => {
  // Asking for the focused textbox makes this wait until the note is back and has the focus. Line,
  // offset and scroll position together tell where somebody was.
  const place = () =>
    page.locator("[role=textbox]:focus").evaluate((text) => {
      const line = (node: Node | null) => node?.parentElement?.closest("[dir=auto]")?.textContent;
      const { anchorNode, anchorOffset } = getSelection()!;
      return { line: line(anchorNode), anchorOffset, scrollTop: text.scrollTop };
    });
  await page.keyboard.insertText(Array.from({ length: 60 }, (_, line) => `line ${line}`).join("\n"));
  for (let line = 0; line < 30; line++) await page.keyboard.press("ArrowUp");
  await page.keyboard.type("!");
  const before = await place();
  expect(before.scrollTop).toBeGreaterThan(0);
  await button("Open connected devices").click();
  await button("Add device").click();
  await button("Back to Vantorel").click();
  await expect.poll(place).toEqual(before);
  // The history of changes must outlast the visit to the other screen, where the note isn't shown.
  await page.keyboard.press("Control+z");
  await expect.poll(async () => (await place()).line).toBe(before.line!.replace("!", ""));
});

it("the time for clearing the note runs again after a window that was killed while somebody drew", async () => {
  // Searches all stored values for a deadline that is a number, so a stored `null` counts as none.
  const hasDeadline = () =>
    page.evaluate(() => Object.values(localStorage).some((text) => /"autoClearDeadline":\d/.test(text)));
  await page.keyboard.type("note");
  await button("Auto-delete off").click();
  await expect.poll(hasDeadline).toBe(true);
  await button("Draw on pin").click();
  await draw();
  await expect.poll(hasDeadline).toBe(false);
  await page.evaluate(() => {
    // The listener of the init script now stops `pagehide` before those that the page added later.
    // The page can't store a new deadline on its way out, so the next load has to set it.
    window.isKilled = true;
  });
  await page.reload();
  await expect.poll(hasDeadline).toBe(true);
});
