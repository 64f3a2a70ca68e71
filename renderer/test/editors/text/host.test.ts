/*
 * Drives an editor in a real browser page and checks what it does there from the outside. A single
 * server and page are opened for all tests, and showEmptyNote puts the page back before each of
 * them, so tests share the page but not the note. A test acts either through window.editors inside
 * page.evaluate (receive for text from elsewhere, show for settings, editor for direct calls) or
 * with Playwright's mouse and keyboard. It then reads the note, the DOM or measured boxes. What
 * evaluate returns is serialised, so comparisons of elements have to happen inside the page.
 */
import { MEDIA_PLACEHOLDER } from "@vantorel/protocol";
import type { PageServer } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { openEditorsPage, serveRenderer } from "../../pages/browser.js";

let pages: PageServer;
let page: Page;

// The page is opened from the running server, so the two awaits can't be swapped or run side by
// side.
beforeAll(async () => {
  pages = await serveRenderer("test/pages/editors.html");
  page = await openEditorsPage(pages);
});
afterAll(() => pages.close());
beforeEach(() => page.evaluate(() => window.showEmptyNote()));

/**
 * These helpers are functions because page is still undefined when the module loads; a plain
 * constant would read it before beforeAll has run.
 */
const region = () => page.getByRole("textbox");
const note = () => page.evaluate(() => window.editors.note());
/**
 * Without exact, Playwright matches a name as a substring in either case, and a button with a
 * longer name could match too.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
const isPressed = (name: string) => button(name).getAttribute("aria-pressed");

describe("what a host does with the editor", () => {
  it("shows images at a width on trial, and keeps it within its limits", async () => {
    await page.getByLabel("Add media").click();
    // The attachment arrives some time after the click, and the next step reads its id from index
    // 0.
    await page.waitForFunction(() => window.editors.note().attachments.length === 1);
    const result = await page.evaluate(() => {
      const { editor, changes, note } = window.editors;
      const { id } = note().attachments[0]!;
      // Taken after the picture was added, so that the difference below counts what the two width
      // calls report and not the insertion.
      const count = changes.length;
      // 5 lies above the upper limit and 0.05 below the lower one. The rectangles are read in the
      // same synchronous call, so both widths must take effect at once.
      const wide = editor.previewAttachmentDisplayWidth(id, 5)!.width;
      editor.commitAttachmentDisplayWidth(id, 0.05);
      const narrow = editor.getAttachmentRect(id)!.width;
      return { wide, narrow, told: changes.length - count, missing: editor.getAttachmentRect("none") };
    });
    // With 0 digits closeTo accepts a difference below half a pixel. An unknown id yields null
    // rather than an empty rectangle.
    expect(result).toEqual({
      wide: expect.closeTo(373.5, 0),
      narrow: expect.closeTo(42.4, 0),
      told: 0,
      missing: null,
    });
  });

  it("refuses an attachment that would make the note invalid, and says so", async () => {
    await page.evaluate(() => {
      const file = { kind: "file" as const, name: "a", mimeType: "text/plain", size: 1 };
      // One more than the limit of 256, with distinct ids, so that the number alone is the reason
      // for the refusal of the last one.
      for (let index = 0; index < 257; index++)
        window.editors.editor.insertAttachment({ ...file, id: `file-${index}`, assetId: `file-${index}` });
    });
    await expect.poll(async () => (await note()).attachments.length).toBe(256);
    await page.getByText("256 attachment limit reached.").waitFor();
    // Removing one leaves 255, so there is room again. The attachment inserted next is one that
    // the note already holds, which makes its id a duplicate; it is refused with the other message
    // and the count stays at 255.
    await page.evaluate(() => {
      const { editor, note } = window.editors;
      editor.removeAttachment("file-0");
      editor.insertAttachment(note().attachments[1]!);
    });
    await expect.poll(async () => (await note()).attachments.length).toBe(255);
    await page.getByText("This attachment can’t be added.").waitFor();
  });

  it("updates an attachment's transfer without touching the text or its picture", async () => {
    await page.getByLabel("Add media").click();
    // The picture must have loaded before its state changes, or there would be no finished element
    // to keep.
    await page.waitForSelector("[role=textbox] [data-loaded]");
    const kept = await page.evaluate(() => {
      const picture = document.querySelector("[role=textbox] img");
      const { id } = window.editors.note().attachments[0]!;
      // The pending state carries the same address that the picture already shows, so nothing
      // about the image itself changes.
      const url = (picture as HTMLImageElement).src;
      window.editors.show({ mediaStates: { [id]: { status: "pending", url, progress: 40 } } });
      // Compares the nodes themselves: a picture that was built anew would look the same but fail
      // here.
      return picture === document.querySelector("[role=textbox] img");
    });
    expect(kept).toBe(true);
    expect(await region().getByRole("progressbar").textContent()).toBe("40%");
  });

  it("lays out a note once for all its pictures that change", async () => {
    // LayoutCount comes from the DevTools protocol, which Playwright offers for Chromium alone.
    // The counter keeps rising, so the test takes the difference between two readings.
    const devTools = await page.context().newCDPSession(page);
    await devTools.send("Performance.enable");
    const countLayouts = async () => {
      const { metrics } = await devTools.send("Performance.getMetrics");
      return metrics.find(({ name }) => name === "LayoutCount")!.value;
    };
    const ids = Array.from({ length: 100 }, (_, index) => `image-${index}`);
    const image = { kind: "image" as const, name: "a", mimeType: "image/png", size: 1 };
    // The index that map passes becomes the textOffset: image-0 stands at 0 and image-99 at 99, in
    // line with a text of 100 placeholders.
    const attachments = ids.map((id, textOffset) => ({ ...image, id, assetId: id, textOffset }));
    const text = MEDIA_PLACEHOLDER.repeat(ids.length);
    await page.evaluate((received) => window.editors.receive(received), { text, attachments });
    const before = await countLayouts();
    const mediaStates = Object.fromEntries(ids.map((id) => [id, { status: "error" as const }]));
    // All 100 states arrive in one call, which is what allows the editor to lay them out together.
    await page.evaluate((states) => window.editors.show({ mediaStates: states }), mediaStates);
    // The last picture's message shows that the change has reached the end of the note; counting
    // earlier could miss layouts.
    await region().getByText("Image unavailable").last().waitFor();
    // One layout for each picture would give at least 100. The bound of 50 leaves room for layouts
    // from other causes.
    expect((await countLayouts()) - before).toBeLessThan(ids.length / 2);
  });

  it("learns once of a picture that can't be shown", async () => {
    const errors = await page.evaluate(async () => {
      const seen: unknown[] = [];
      // The listener is in place before the picture is inserted, so no early event is lost. push
      // returns the new length, so the promise resolves with the second event.
      const both = new Promise<void>((done) =>
        window.addEventListener("nuvrel-media-render-error", (event) => {
          if (seen.push((event as CustomEvent).detail) === 2) done();
        }),
      );
      const file = { kind: "image" as const, name: "a", mimeType: "image/png", size: 1 };
      window.editors.editor.insertAttachment({ ...file, id: "image-1", assetId: "asset-1" });
      window.editors.show({
        mediaStates: { "image-1": { status: "ready", url: "data:image/png;base64,AA==" } },
      });
      await both;
      // Three more frames give a repeated report time to arrive; it would make seen longer than
      // two and fail the comparison.
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      return seen;
    });
    // Editor and preview show the picture, and each tells for itself.
    expect(errors).toEqual(Array(2).fill({ attachmentId: "image-1", assetId: "asset-1" }));
    // The search stays within the textbox, so a message in the preview isn't counted.
    expect(await region().getByText("Image preview unavailable").count()).toBe(1);
  });

  it("scrolls so that the caret stays clear of the tools at the bottom", async () => {
    // Thirty lines put the caret at the end of a long text. The typing that follows goes through
    // real key events and wraps, so the caret also moves down without a line break.
    await page.evaluate(() => window.editors.editor.insertText("line\n".repeat(30)));
    await page.keyboard.type("words that fill one line and then ");
    await page.keyboard.type("a second one, ");
    // The distance from the caret's lower edge to that of the editor. A value below 88 would mean
    // that the caret has come too close to the tools.
    const room = await page.evaluate(() => {
      const editor = document.querySelector("[role=textbox]")!.getBoundingClientRect();
      return editor.bottom - document.getSelection()!.getRangeAt(0).getBoundingClientRect().bottom;
    });
    expect(room).toBeGreaterThanOrEqual(88);
  });

  // The title takes its %s from the first column and its %d from the second. The third is the text
  // inserted after the picture.
  it.each([
    ["a word", 0.7, "Beside"],
    ["a word", 1, "Beside"],
    ["an empty line", 0.7, "\n"],
  ])("shows the whole picture that was inserted, and %s below one of width %d", async (_, width, next) => {
    // evaluate passes a single argument, so width and text travel as one tuple.
    const places = await page.evaluate(
      ([displayWidth, text]) => {
        const { editor } = window.editors;
        editor.insertText("line\n".repeat(10));
        const kind = { kind: "image" as const, name: "a.png", mimeType: "image/png", size: 1 };
        editor.insertAttachment({ ...kind, id: "wide", assetId: "wide", displayWidth });
        const region = document.querySelector("[role=textbox]")!.getBoundingClientRect();
        // Measured before the text goes in, because inserting text may scroll again and hide that
        // the picture alone wasn't brought fully into view.
        const room = region.bottom - editor.getAttachmentRect("wide")!.bottom;
        editor.insertText(text);
        // Zero or more means that the caret starts at or below the picture's lower edge, not
        // beside it.
        return { room, below: editor.getCaretRect().top - editor.getAttachmentRect("wide")!.bottom };
      },
      [width, next] as const,
    );
    expect(places.room).toBeGreaterThanOrEqual(88);
    expect(places.below).toBeGreaterThanOrEqual(0);
  });

  it("brings into view where the user goes on, as after an undo far above, with the margin over it", async () => {
    const scrollTops = await page.evaluate(() => {
      const { editor } = window.editors;
      editor.insertText("line\n".repeat(30));
      const before = editor.getScrollTop();
      // Offset 2 lies within the first "line", far above the end where the insertion left the
      // view. The scroll position has to change before the call returns, as it is read right
      // after.
      editor.goOnAt({ start: 2, end: 2 }, before);
      return [before, editor.getScrollTop()];
    });
    // The first bound proves that the view really was far down. The second asks for nearly the
    // very top: stopping with the first line just at the edge would lose the margin over it.
    expect(scrollTops[0]).toBeGreaterThan(300);
    expect(scrollTops[1]).toBeLessThan(5);
  });
});

it("selects what the pointer went over near the lower edge, and no more", async () => {
  const selected = await page.evaluate(() => {
    window.editors.receive({ text: "one line of text\n".repeat(80) });
    // Leaves text hidden both above and below, so a wrong scroll in either direction is possible
    // during the drag.
    window.editors.editor.setScrollTop(300);
    const { left, bottom } = document.querySelector("[role=textbox]")!.getBoundingClientRect();
    return [left + 40, bottom - 60];
  });
  const [x, y] = selected as [number, number];
  await page.mouse.move(x, y);
  // The pointer moves 60 pixels sideways at the same height, so the selection should stay within
  // one line.
  await page.mouse.down();
  await page.mouse.move(x + 60, y, { steps: 6 });
  // The browser scrolls for as long as the pointer is down.
  await page.waitForTimeout(300);
  // Read while the button is still down, since releasing it ends the drag whose selection is in
  // question.
  const { start, end } = await page.evaluate(() => window.editors.editor.getSelection());
  await page.mouse.up();
  // A line has 17 characters with its break, so slipping by one line would push the length past
  // 10. The lower bound shows that the drag did select something.
  expect(end - start).toBeLessThan(10);
  expect(end - start).toBeGreaterThan(2);
});

it("shows where another device writes, on an empty line and behind the end too", async () => {
  const caretAt = (offset: number) =>
    page.evaluate((at) => {
      const { receive, show } = window.editors;
      receive({ text: "one\n\ntwo" });
      // The caret has no name to look for here, so it is found as the child of body that wasn't
      // there before.
      const known = new Set(document.body.children);
      // Clears the caret of the call before. If it stayed and were merely moved, its element would
      // be in known and find would return nothing.
      show({ remoteSelection: undefined });
      show({ remoteSelection: { start: at, end: at } });
      const caret = Array.from(document.body.children).find((element) => !known.has(element))!;
      const { left, top } = caret.getBoundingClientRect();
      const lines = Array.from(document.querySelector("[role=textbox]")!.children);
      const boxes = lines.map((line) => line.getBoundingClientRect());
      // Gives the index of the last line that starts no more than 5 pixels below the caret's top,
      // and the caret's distance from the left edge of the first line.
      return [boxes.findLastIndex((box) => box.top <= top + 5), Math.round(left - boxes[0]!.left)];
    }, offset);
  // In "one\n\ntwo" offset 4 is the empty second line and 5 the start of "two". The text ends at
  // 8, so 99 is drawn at that end, behind "two"; closeTo with -1 digits allows nearly 5 pixels for
  // the font.
  expect(await caretAt(4)).toEqual([1, 0]);
  expect(await caretAt(5)).toEqual([2, 0]);
  expect(await caretAt(99)).toEqual([2, expect.closeTo(43, -1)]);
});

it("a preview shows every line where the editor does", async () => {
  await page.getByLabel("Add media").click();
  await page.waitForFunction(() => window.editors.note().attachments.length === 1);
  await page.evaluate(() => {
    const { editor } = window.editors;
    const file = { kind: "file" as const, name: "tickets.pdf", mimeType: "text/plain", size: 1 };
    editor.insertText("\nbeside the picture\n");
    editor.insertAttachment({ ...file, id: "file-1", assetId: "file-1" });
    editor.insertText("\n• an item that is too long for one row\n12. another one of those, it seems\nend");
  });
  const topsIn = (selector: string) =>
    page.evaluate((of) => {
      const lines = Array.from(document.querySelector(of)!.children);
      return lines.map((line) => Math.round(line.getBoundingClientRect().top));
    }, selector);
  const tops = await topsIn("[role=textbox]");
  // Six different tops show that the lines really stand below one another. The long items may
  // wrap, but a line counts once, by the top of its element.
  expect(new Set(tops).size).toBe(6);
  // Polled because the preview may follow the editor a little later.
  await expect.poll(() => topsIn("section > [aria-hidden=true]")).toEqual(tops);
});

it("a word that has no room beside a picture stands below it, in one piece", async () => {
  await page.getByLabel("Add media").click();
  await page.waitForFunction(() => window.editors.note().attachments.length === 1);
  await page.evaluate(() => {
    const { note, receive } = window.editors;
    // Sends the note's own attachments back with another width, leaving the text out, to get a
    // picture half as wide with room beside it.
    receive({ attachments: note().attachments.map((picture) => ({ ...picture, displayWidth: 0.5 })) });
  });
  await page.keyboard.type("our understanding");
  const rows = await page.evaluate(() => {
    const word = document.createRange();
    const text = document.getSelection()!.focusNode!;
    // "our " takes offsets 0 to 3, so 4 to 17 are the 13 letters of "understanding". Both offsets
    // must lie in the text node that holds the caret.
    word.setStart(text, 4);
    word.setEnd(text, 17);
    // A range has one rectangle for each row that its text covers, so a word broken over two rows
    // would give two.
    return word.getClientRects().length;
  });
  expect(rows).toBe(1);
});

it("keeps the line that is being written in its place while lines arrive above it", async () => {
  const lines = "line\n".repeat(60);
  // Measured from the top of the window, not of the text, so lines added above shift it unless the
  // editor scrolls by the same amount.
  const height = () =>
    page.evaluate(() => document.getSelection()!.getRangeAt(0).getBoundingClientRect().top);
  await page.evaluate((text) => window.editors.receive({ text }), lines);
  // Lines are 5 characters long, so 202 falls after "li" in the line with index 40, well away from
  // both ends.
  await page.evaluate(() => window.editors.editor.setSelection({ start: 202, end: 202 }, true));
  await page.keyboard.type("x");
  const before = await height();
  await page.evaluate(() => {
    const { note, receive } = window.editors;
    receive({ text: `one\ntwo\n${note().text}` });
  });
  expect(await height()).toBeCloseTo(before, 0);
});

it("tells a caret that the user moves from one that others' text or a new note moves", async () => {
  const told = await page.evaluate(() => {
    const { editor, receive, show } = window.editors;
    const seen: unknown[] = [];
    receive({ text: "bread" });
    // Set after the first receive, so the arrival of "bread" isn't recorded.
    show({ onSelectionChange: ({ end }, isCarried) => seen.push([end, isCarried]) });
    editor.setSelection({ start: 3, end: 3 });
    // "rye " puts 4 characters before the caret, which goes from 3 to 7 and is reported as
    // carried.
    receive({ text: "rye bread" });
    // Adds no entry before seen is returned: the expected list ends with the carried caret.
    editor.focusAtEnd();
    return seen;
  });
  expect(told).toEqual([
    [3, false],
    [7, true],
  ]);
});

it("who has scrolled away from the caret stays there in a window of another size, also after others wrote", async () => {
  const scrollTop = await page.evaluate(async () => {
    const { editor, note, receive } = window.editors;
    const region = document.querySelector<HTMLElement>("[role=textbox]")!;
    // A fixed wait, as there is no event for "nothing moved". It gives delayed scrolling and
    // reactions to a new size time to happen.
    const settle = () => new Promise((resolve) => setTimeout(resolve, 200));
    editor.insertText("line\n".repeat(60));
    await settle();
    editor.setScrollTop(0);
    await settle();
    receive({ text: `a ${note().text}` });
    // Makes the editor lower and later restores it by removing the inline style. The caret is
    // still at the end of the text, so following it in either step would leave 0.
    region.style.bottom = "50px";
    await settle();
    region.style.bottom = "";
    return region.scrollTop;
  });
  expect(scrollTop).toBe(0);
});

it("who reads stays at his line while others write above it and at the end of its paragraph", async () => {
  const tops = await page.evaluate(() => {
    const { editor, receive } = window.editors;
    const lines = Array.from({ length: 60 }, (_, index) => `line ${index}`);
    // 3,203 characters wrap over many rows, so the view can lie inside this one paragraph. Its
    // "It" sets it apart from the others, which start with "line".
    lines[10] = `It ${"is long ".repeat(400)}`;
    receive({ text: lines.join("\n") });
    editor.setSelection({ start: 0, end: 0 });
    editor.setScrollTop(500);
    // Looks the paragraph up again on each call, because lines added above change its place among
    // the children and its element may be replaced.
    const topOfParagraph = () =>
      [...document.querySelectorAll("[role=textbox] > *")]
        .find((line) => line.textContent.startsWith("It"))!
        .getBoundingClientRect().top;
    const before = topOfParagraph();
    // The entry now holds four lines, but the array keeps its length, so lines[10] is still the
    // long paragraph.
    lines[2] += "\nand\nthree\nmore";
    receive({ text: lines.join("\n") });
    const between = topOfParagraph();
    lines[10] += "and longer ".repeat(40);
    receive({ text: lines.join("\n") });
    const behind = topOfParagraph();
    // The last step changes text above and below the reader in one receive, so the two edits can't
    // be handled as one after the other.
    lines[3] += "\nand\nthree\nmore";
    lines[50] += " below";
    receive({ text: lines.join("\n") });
    return [before, between, behind, topOfParagraph()];
  });
  // Comparing with the first value catches a small drift in any step, as errors aren't measured
  // from step to step.
  expect(tops).toEqual(tops.map(() => expect.closeTo(tops[0]!, 0)));
});

it("shows the first text of an empty note from its beginning", async () => {
  const scrollTop = await page.evaluate(() => {
    window.editors.receive({ text: "line\n".repeat(60) });
    return document.querySelector("[role=textbox]")!.scrollTop;
  });
  expect(scrollTop).toBe(0);
});

describe("the formatting toolbar", () => {
  it("changes the marks of a selection and shows them", async () => {
    await page.keyboard.type("one two");
    // Selects the word before the caret, "two", which is 4 to 7 in the note.
    await page.keyboard.press("Control+Shift+ArrowLeft");
    await button("Bold").click();
    await button("Text colour").click();
    await page.getByRole("option", { name: "Yellow", exact: true }).click();
    expect((await note()).richText?.ranges).toEqual([
      { start: 4, end: 7, marks: { bold: true, color: "#FFE566" } },
    ]);
    expect([await isPressed("Bold"), await isPressed("Text colour")]).toEqual(["true", "true"]);
    await button("Text colour").click();
    await page.getByRole("option", { name: "White", exact: true }).click(); // as all text on this paper
    // White takes the color out of the marks instead of storing it, while bold stays on the same
    // range.
    expect((await note()).richText?.ranges).toEqual([{ start: 4, end: 7, marks: { bold: true } }]);
    // A key that finds nothing to delete leaves nothing behind.
    await page.keyboard.press("Home");
    await page.keyboard.press("Backspace");
    await page.keyboard.press("End");
    // The browser reports a moved caret later than the key press, so the button's state is polled.
    await expect.poll(() => isPressed("Bold")).toBe("true");
    await page.keyboard.press("Home");
    await expect.poll(() => isPressed("Bold")).toBe("false");
    // Nor does it keep a mark that typed text no longer gets.
    await page.keyboard.press("Control+b");
    await page.keyboard.press("Backspace");
    expect(await isPressed("Bold")).toBe("false");
  });

  it("shows one popup at a time and closes it with any other press", async () => {
    // Returns the labels of all open dialogs, so one comparison checks both which popup is open
    // and that there is no second.
    const open = () => page.getByRole("dialog").evaluateAll((all) => all.map((one) => one.ariaLabel));
    await button("Text size").click();
    expect(await open()).toEqual(["Text size"]);
    await button("Text colour").click();
    expect(await open()).toEqual(["Text colour"]);
    await button("Text colour").click();
    expect(await open()).toEqual([]);
    await button("Text size").click();
    await region().click();
    expect(await open()).toEqual([]);
  });

  it("leads from a button to its popup with Tab", async () => {
    await button("Text size").focus();
    await page.keyboard.press("Enter");
    await page.keyboard.press("Tab");
    expect(await page.evaluate(() => document.activeElement!.ariaLabel)).toBe("Text size slider");
  });

  it("changes the size with the slider and gives the text its focus back", async () => {
    await page.keyboard.type("big");
    await page.keyboard.press("Control+a");
    await button("Text size").click();
    const slider = page.getByLabel("Text size slider");
    const { x, y, width, height } = (await slider.boundingBox())!;
    // Starts at the middle and drags to the right end, so the value passes through a change before
    // it reaches the largest scale, 2.
    await page.mouse.move(x + width / 2, y + height / 2);
    await page.mouse.down();
    await page.mouse.move(x + width, y + height / 2);
    // Checked before the button is released: the note already follows the slider during the drag.
    expect((await note()).richText?.ranges[0]?.marks.scale).toBe(2);
    // The browser tells a frame later that the text it had selected was replaced.
    await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done))));
    await page.mouse.up();
    await page.getByRole("dialog").click({ position: { x: 10, y: 10 } });
    expect(await page.evaluate(() => document.getSelection()!.toString())).toBe("big");
    // The typed letter replaces "big" entirely, which takes both the focus and the selection being
    // back in the text.
    await page.keyboard.type("x");
    expect((await note()).text).toBe("x");
  });
});

it("of a note from elsewhere with too many lines one sees the beginning, and nothing can be written over the rest", async () => {
  const region = page.getByRole("textbox");
  const shown = await page.evaluate(() => {
    const { note, receive } = window.editors;
    // 5 + 450,000 × 2 + 4 makes 900,009 characters in 450,001 lines. The note keeps them all,
    // while the editor builds elements for the first 10,000.
    receive({ text: `first${"\nx".repeat(450_000)}last` });
    return note().text.length;
  });
  expect(shown).toBe(900_009);
  await expect.poll(() => region.getAttribute("aria-readonly")).toBe("true");
  expect(await region.evaluate((element) => element.childElementCount)).toBe(10_000);
  await region.click();
  await page.keyboard.type("x");
  expect(await page.evaluate(() => window.editors.note().text.length)).toBe(900_009);
  // This text has even more lines, but they are all empty. It can be written over: selecting all
  // and typing leaves exactly "new", without a remainder of breaks.
  await page.evaluate(() => window.editors.receive({ text: "\n".repeat(900_000) }));
  await region.click();
  await page.keyboard.press("Control+A");
  await page.keyboard.type("new");
  expect(await page.evaluate(() => window.editors.note().text)).toBe("new");
});
