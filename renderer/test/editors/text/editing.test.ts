/*
 * Checks the text editor in a real browser: typing, input methods, and attachments that stand in
 * the text as one placeholder character each. Keys, pointer and composition events go in through
 * the browser, and the tests read back the note, the selection or the list of changes that the
 * host was told. Many cases let a change from elsewhere arrive between two steps, because the
 * caret, the selection and an unfinished composition have to survive it. Offsets count UTF-16
 * units, so an emoji takes two.
 */
import { NOTE_COLORS, type NoteColor } from "@vantorel/protocol";
import type { CDPSession } from "playwright-core";
import { beforeEach, describe, expect, it } from "vitest";
import { TEXT_COLOR_PRESETS } from "../../../src/editors/text/textColors.js";
import { attachmentsIn } from "./attachmentsIn.js";
import { setUpTextEditor } from "./textEditor.js";

const editor = setUpTextEditor();
const { press, type, note, text, selection, addMedia } = editor;
const select = (caret: number) =>
  editor.page.evaluate((at) => window.editors.editor.setSelection({ start: at, end: at }, true), caret);
/**
 * Stands for a change that someone else made: it goes straight into the editor without passing
 * through the keyboard.
 */
const receive = (received: string) =>
  editor.page.evaluate((newText) => window.editors.receive({ text: newText }), received);
/** What the region shows, line by line, beside what the note says. */
const shownLines = () =>
  editor.page.evaluate(() =>
    Array.from(document.querySelector("[role=textbox]")!.children, (line) => line.textContent),
  );

describe("typing", () => {
  it("puts equal letters where they were typed, with the caret behind them", async () => {
    await type("helo");
    await press("ArrowLeft");
    await type("lXl");
    // The caret was between "hel" and "o". A comparison of the old and new text alone can't tell
    // which l is new, so the place has to come from the caret.
    expect(await text()).toBe("hellXlo");
    await press("Home");
    await type("hhh");
    expect(await text()).toBe("hhhhellXlo");
    // Four equal letters now stand in a row, and the caret belongs behind the third, the last one
    // typed.
    expect(await selection()).toEqual({ start: 3, end: 3 });
  });

  it("keeps the marks of what was typed beside equal letters", async () => {
    await type("aa");
    await press("ArrowLeft", "Control+b");
    await type("a");
    // The three letters are alike, and only the middle one was typed in bold. The range must not
    // slip to a neighbour.
    expect((await note()).richText?.ranges).toEqual([{ start: 1, end: 2, marks: { bold: true } }]);
  });

  it("leaves the caret and the words in place while a change from elsewhere arrives", async () => {
    await type("one two three");
    // Six steps back from offset 13 put the caret at 7, right behind "two".
    await press("ArrowLeft", "ArrowLeft", "ArrowLeft", "ArrowLeft", "ArrowLeft", "ArrowLeft");
    await type("a");
    // The received text already contains the a. The caret has to move on by the five characters of
    // "zero " and stay behind that letter.
    await receive("zero one twoa three");
    await type("b");
    await receive("zero one twoab three, four");
    await type("c");
    expect(await text()).toBe("zero one twoabc three, four");
  });

  // Only letters that were in the selection when it was made are replaced. In the last row "two",
  // "three" and the space between them go, and ", or" stays because it came later.
  it.each([
    ["one [two] three", "one T three", "one FT three"],
    ["one [two] three", "one w three", "one Fw three"],
    ["one [two three] four", "one two, or three four", "one F, or four"],
  ])(
    "types over the letters that were selected, and nothing that others wrote since: %j, %j",
    async (before, received, after) => {
      await editor.write(before);
      await receive(received);
      await type("F");
      expect(await text()).toBe(after);
    },
  );

  it("types over all that the user selects anew, also where others have written in it", async () => {
    await editor.write("one [two three]");
    await receive("one two, or three");
    // The first key gives up the old selection. The new one is made over the text as it stands
    // now, so the words of others belong to it.
    await press("ArrowLeft", "Shift+End");
    await type("F");
    expect(await text()).toBe("one F");
  });

  it("writes emoji and right-to-left text as whole characters", async () => {
    await editor.page.keyboard.insertText("😀");
    await press("Home", "Control+b");
    await editor.page.keyboard.insertText("😁");
    await press("End", "Enter");
    await type("שלום");
    await press("Backspace");
    const { text: written, richText } = await note();
    expect(written).toBe("😁😀\nשלו");
    // The bold emoji is one character to the reader but two units long, so its range ends at 2.
    expect(richText?.ranges).toEqual([{ start: 0, end: 2, marks: { bold: true } }]);
    // One Backspace has to remove both units of the emoji; half of a pair would be left as a
    // broken character.
    await press("ArrowUp", "End", "Backspace");
    expect(await text()).toBe("😁\nשלו");
  });

  it("deletes words and selections across lines", async () => {
    await type("one two");
    await press("Enter");
    await type("three four");
    await press("Control+Backspace");
    expect(await text()).toBe("one two\nthree ");
    await press("Home", "Backspace");
    // At the start of a line, Backspace takes the line break and joins the two lines.
    expect(await text()).toBe("one twothree ");
    await press("Control+a");
    await type("x");
    expect(await text()).toBe("x");
    // The region is compared too, since an emptied line could stay on the screen although the note
    // no longer has it.
    expect(await shownLines()).toEqual(["x"]);
  });

  // A line break counts as a step of its own. With two spaces in front of the caret,
  // Control+Backspace removes just these and stops at the break.
  it.each([
    ["Control+Backspace", "one two \n|", "one two |"],
    ["Control+Backspace", "one\n\n|two", "one\n|two"],
    ["Control+Backspace", "one\n  |two", "one\n|two"],
    ["Control+Delete", "one|\ntwo", "one|two"],
    ["Backspace", "one\n|two", "one|two"],
  ])("%s deletes no further than the line", async (key, before, after) => {
    const caret = before.indexOf("|");
    await receive(before.replace("|", ""));
    await select(caret);
    await press(key);
    const change = await editor.page.evaluate(() => window.editors.changes.at(-1));
    // The host is told the caret from before the key, not the range that the key deleted.
    expect(change?.previousSelection).toEqual({ start: caret, end: caret });
    const { start } = await selection();
    expect(`${(await text()).slice(0, start)}|${(await text()).slice(start)}`).toBe(after);
  });

  it("knows its shortcuts on a keyboard for another script", async () => {
    await editor.page.evaluate(() => {
      // The key yields a Cyrillic letter, so the shortcut can be recognised only by the key's
      // position on the keyboard.
      const key = { key: "и", code: "KeyB", ctrlKey: true, bubbles: true, cancelable: true };
      document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", key));
    });
    await type("x");
    expect((await note()).richText?.ranges).toEqual([{ start: 0, end: 1, marks: { bold: true } }]);
  });

  it("takes the marks that were chosen just before a change from elsewhere arrived", async () => {
    await type("two");
    // Nothing is selected, so bold is merely remembered for the next letter. The received text
    // moves the caret from 3 to 7, and the mark has to go along with it.
    await press("Control+b");
    await receive("one two");
    await type("x");
    expect((await note()).richText?.ranges).toEqual([{ start: 7, end: 8, marks: { bold: true } }]);
  });

  it("goes on where the caret went last, whatever happens right after", async () => {
    await type("one two");
    await press("Home");
    await receive("one two three");
    await type("a");
    await press("End");
    // Both calls run in one step right after the key, which leaves the browser no pause in which
    // to report the caret's new place.
    await editor.page.evaluate(() => {
      window.editors.editor.blur();
      window.editors.editor.focus();
    });
    await type("b");
    expect(await text()).toBe("aone two threeb");
  });

  it("stays behind a line break in front of the text, also after the focus came back", async () => {
    await receive("one");
    await select(0);
    await editor.page.evaluate(() => {
      window.editors.editor.blur();
      window.editors.editor.focus();
    });
    await press("Enter");
    await type("a");
    // The caret belongs to the second line after Enter. Had it stayed in front of the break, the
    // letter would stand on the first line.
    expect(await text()).toBe("\naone");
  });

  it("extends a selection at the same end after its marks were changed", async () => {
    await type("one");
    // Bold must leave the fixed end of the selection at 3 and the moving end at 2. With the ends
    // swapped, the last key would shrink the selection instead of extending it to 1.
    await press("Shift+ArrowLeft", "Control+b", "Shift+ArrowLeft");
    expect(await selection()).toEqual({ start: 1, end: 3 });
  });

  it("keeps the browser's own undo away from the text", async () => {
    await type("one");
    await press("Enter");
    await type("two");
    await press("Control+z", "Control+z", "Control+Shift+z");
    // Undo can also be started without a key, for example from a menu, so holding back the
    // shortcut isn't enough.
    await editor.page.evaluate(() => document.execCommand("undo"));
    expect(await text()).toBe("one\ntwo");
    // The browser's undo could alter the region behind the editor's back, so what is shown is
    // compared as well as the note.
    expect(await shownLines()).toEqual(["one", "two"]);
  });
});

describe("input methods", () => {
  let session: CDPSession;
  beforeEach(async () => {
    // Real composition events come from the browser's debugging protocol; key presses alone can't
    // start one. The session belongs to the current page, so it is made anew for each test.
    session = await editor.page.context().newCDPSession(editor.page);
  });
  // Each call replaces the composition so far and puts the caret at its end. An empty string gives
  // the composition up.
  const compose = (composed: string) =>
    session.send("Input.imeSetComposition", {
      text: composed,
      selectionStart: composed.length,
      selectionEnd: composed.length,
    });
  const finish = (composed: string) => session.send("Input.insertText", { text: composed });

  it("takes a composition once, at its end, in the middle of the text", async () => {
    await type("ab");
    await press("ArrowLeft");
    const before = await editor.page.evaluate(() => window.editors.changes.length);
    for (const step of ["に", "にほ", "にほん"]) await compose(step);
    // The intermediate steps show in the region but aren't part of the note until the composition
    // ends.
    expect(await text()).toBe("ab");
    await finish("日本");
    expect(await text()).toBe("a日本b");
    // Three steps and the final text together make a single change for the host.
    expect(await editor.page.evaluate(() => window.editors.changes.length)).toBe(before + 1);
    await type("c");
    expect(await text()).toBe("a日本cb");
  });

  it("takes a dead key's letter, and nothing when it is given up", async () => {
    await type("caf");
    await compose("´");
    await finish("é");
    await compose("´");
    await compose("");
    await type("s");
    expect(await text()).toBe("cafés");
  });

  it("replaces a selection across lines, and leaves the pictures beside it", async () => {
    await addMedia();
    await type("one");
    await press("Enter");
    await type("two");
    await addMedia();
    // The keys leave out the last picture, go up to the first line and step past the picture
    // there, so that just the text between the two is selected.
    await press("ArrowLeft", "Shift+ArrowUp", "Shift+Home", "Shift+ArrowRight");
    const { start, end } = await selection();
    const before = await text();
    await compose("に");
    await finish("日");
    const after = await note();
    expect(before.slice(start, end)).toContain("\n");
    expect(after.text).toBe(`${before.slice(0, start)}日${before.slice(end)}`);
    // Each attachment must still point at a placeholder, which fails if an offset isn't moved
    // along with the shorter text.
    expect(after.attachments.map(({ textOffset }) => after.text[textOffset!])).toEqual(["\uFFFC", "\uFFFC"]);
  });

  it("gives a selection back as it was made when it is given up", async () => {
    await type("abc");
    await press("Shift+ArrowLeft");
    await compose("´");
    await compose("");
    await press("Shift+ArrowLeft");
    // The composition was given up, so the c is selected again with its moving end on the left,
    // and the next key extends it to the b.
    expect(await editor.read()).toBe("a[bc]");
  });

  it("stands behind what was composed when the text loses its focus", async () => {
    await type("ab");
    await compose("に");
    await editor.page.evaluate(() => {
      window.editors.editor.blur();
      window.editors.editor.focus();
    });
    await type("c");
    // Losing the focus ends the composition and keeps what it had so far; the caret goes behind
    // it.
    expect(await text()).toBe("abにc");
  });

  it.each([
    ["ab|", "abに|"],
    ["[one\ntwo\n]three", "に|three"],
  ])("leaves what it has so far when its window closes: %j", async (before, after) => {
    await editor.write(before);
    await compose("に");
    // No finish follows: the closing window is the last chance to take the composed text over,
    // with the selection that it replaces.
    await editor.page.evaluate(() => window.dispatchEvent(new Event("pagehide")));
    expect(await editor.read()).toBe(after);
  });

  it("goes on when a key that the input method doesn't see deletes what is being composed", async () => {
    await type("ab");
    await compose("に");
    // This key reaches the page directly while the composition is still open. It removes the
    // composed sign, and typing goes on behind "ab".
    await press("Backspace");
    await type("c");
    expect(await text()).toBe("abc");
  });

  // The composition replaces what is left of "two" and nothing else. In the first row "t" and "wo"
  // go while ", not " stays between them, which leaves two spaces before "three".
  it.each([
    ["one t, not wo three", "one 二, not  three"],
    ["one or two three", "one or 二 three"],
    ["one 2 three", "one 二2 three"],
    ["one twice", "one 二ice"],
  ])("leaves what others write in the selection that a composition replaces: %j", async (received, after) => {
    await editor.write("one [two] three");
    await compose("に");
    await receive(received);
    await finish("二");
    expect(await text()).toBe(after);
  });

  it("keeps the end of a long composition in sight when others have written meanwhile", async () => {
    const lines = "line\n".repeat(60);
    await editor.write(`${lines}|`);
    // 300 characters are likely to wrap over several lines, so the caret ends well below the place
    // where the composition began.
    const composed = "ながい".repeat(100);
    await compose(composed);
    await receive(`first ${lines}`);
    await finish(composed);
    const [caret, end] = await editor.page.evaluate(() => [
      window.editors.editor.getCaretRect().top,
      document.querySelector("[role=textbox]")!.getBoundingClientRect().bottom,
    ]);
    // The caret's upper edge must lie above the lower edge of the region, or the writer would be
    // typing out of sight.
    expect(caret).toBeLessThan(end!);
  });

  it("keeps a change from elsewhere and what is being composed", async () => {
    await type("one two");
    await compose("さ");
    // The change arrives between two steps of one composition. It must neither end it nor be lost
    // when the final text is taken over.
    await receive("zero one two");
    await compose("さん");
    await finish("三");
    expect(await text()).toBe("zero one two三");
    await type("!");
    expect(await text()).toBe("zero one two三!");
  });
});

describe("attachments", () => {
  it("stand in the text like a character", async () => {
    await type("ab");
    await press("ArrowLeft");
    await addMedia();
    await type("c");
    expect(await text()).toBe("a\uFFFCcb");
    await press("ArrowLeft");
    await type("d");
    expect(await text()).toBe("a\uFFFCdcb");
    await press("ArrowLeft", "ArrowLeft");
    await type("e");
    // Two steps left pass the d and then the whole picture, so the e lands in front of it. Delete
    // then takes the picture together with its attachment.
    expect(await text()).toBe("ae\uFFFCdcb");
    await press("Delete");
    const { text: rest, attachments } = await note();
    expect([rest, attachments]).toEqual(["aedcb", []]);
  });

  it("take one key press each, for moving, selecting and deleting", async () => {
    // The 12 characters put attachments between letters, at the start of a line, side by side and
    // alone on a line, which are the places where a browser's own caret movement may differ.
    const written = "ab\uFFFCcd\n\uFFFCe\uFFFC\uFFFC\n\uFFFC";
    const show = (kind: "image" | "file", caret: number) =>
      editor.page.evaluate(
        ({ text, attachments, caret }) => {
          window.editors.receive({ text, attachments });
          window.editors.editor.setSelection({ start: caret, end: caret }, true);
        },
        { text: written, attachments: attachmentsIn(written, kind), caret },
      );
    const end = written.length;
    for (const kind of ["image", "file"] as const) {
      await show(kind, 0);
      // One press has to move the offset by exactly one, with no stop inside an attachment and
      // none skipped at a line break.
      for (let offset = 1; offset <= end; offset++) {
        await press("ArrowRight");
        expect(await selection()).toEqual({ start: offset, end: offset });
      }
      for (let offset = end - 1; offset >= 0; offset--) {
        await press("Shift+ArrowLeft");
        expect(await selection()).toEqual({ start: offset, end });
      }
      // Deleting starts over from the full text, once from the end backwards and once from the
      // start forwards.
      for (const [key, caret] of [["Backspace", end] as const, ["Delete", 0] as const]) {
        await show(kind, caret);
        for (let count = 1; count <= end; count++) {
          await press(key);
          const { text: rest, attachments } = await note();
          expect(rest).toBe(key === "Delete" ? written.slice(count) : written.slice(0, end - count));
          // The text and the attachments have to shrink together: splitting gives one part more
          // than there are placeholders.
          expect(attachments).toHaveLength(rest.split("\uFFFC").length - 1);
        }
      }
    }
  });

  it("take one key press in a line from right to left too", async () => {
    await type("אב");
    await addMedia();
    await type("גד");
    await press("Home");
    const offsets: number[] = [];
    for (let count = 0; count < 5; count++) {
      // In this line the left arrow leads forward, so the offsets rise from 1 to 5 with the
      // picture as the third step.
      await press("ArrowLeft");
      offsets.push((await selection()).start);
    }
    expect(offsets).toEqual([1, 2, 3, 4, 5]);
  });

  it("take the caret when they are pressed, so that the next key concerns them", async () => {
    await addMedia();
    await type("ab");
    await editor.page.waitForSelector("[role=textbox] [data-loaded]");
    await editor.page.click("[role=textbox] [data-loaded]");
    // A press on the picture puts the caret behind it. The letter therefore follows the picture,
    // and Backspace after the next press removes the picture itself.
    await type("c");
    expect(await text()).toBe("\uFFFCcab");
    await editor.page.click("[role=textbox] [data-loaded]");
    await press("Backspace");
    expect(await note()).toMatchObject({ text: "cab", attachments: [] });
  });

  it("show that they are selected, and a caret before a picture apart from the one behind it", async () => {
    await addMedia();
    const marks = () =>
      editor.page.evaluate(() => {
        const atom = document.querySelector("[role=textbox] [draggable]")!;
        return ["data-caret", "data-selected"].filter((mark) => atom.hasAttribute(mark));
      });
    expect(await marks()).toEqual([]);
    await press("ArrowLeft");
    // The marks may follow an arrow key with a short delay, so they are polled. After Control+a
    // they are expected at once.
    await expect.poll(marks).toEqual(["data-caret"]);
    await press("Shift+ArrowRight");
    await expect.poll(marks).toEqual(["data-selected"]);
    await press("ArrowRight");
    await expect.poll(marks).toEqual([]);
    await press("Control+a");
    expect(await marks()).toEqual(["data-selected"]);
  });

  it("are reached with Tab; letters typed there go to the text behind them", async () => {
    await addMedia();
    await type("b");
    await press("Tab");
    const focused = () => editor.page.evaluate(() => document.activeElement!.ariaLabel);
    expect(await focused()).toBe("Image: lake.png");
    await type("a");
    expect(await text()).toBe("\uFFFCab");
    await press("Tab", "Delete", "Backspace");
    // Between them the two keys take the picture and the a, and the b stays.
    expect(await text()).toBe("b");
  });

  it("stay when the text beside them is selected with the pointer and typed over", async () => {
    await addMedia();
    await type("beside it");
    const picture = (await editor.page.locator("[role=textbox] [data-loaded]").boundingBox())!;
    const line = picture.y + 16;
    // The drag begins 8 pixels to the right of the picture. Its selection has to start behind the
    // picture, or typing would replace that too.
    await editor.page.mouse.move(picture.x + picture.width + 8, line);
    await editor.page.mouse.down();
    await editor.page.mouse.move(picture.x + picture.width + 200, line, { steps: 5 });
    await editor.page.mouse.up();
    await type("x");
    expect(await text()).toBe("\uFFFCx");
  });

  it("stay selected after a finger has scrolled the text beside them", async () => {
    await addMedia();
    await type("beside it");
    await editor.page.waitForSelector("[data-loaded]");
    await editor.page.evaluate(() => {
      const region = document.querySelector("[role=textbox]")!;
      const { right, top } = region.querySelector("[data-loaded]")!.getBoundingClientRect();
      const place = { clientX: right + 8, clientY: top + 16, bubbles: true };
      // A browser that takes a touch over for scrolling cancels it, so no pointerup follows. The
      // press must not go on affecting later selections.
      for (const type of ["pointerdown", "pointercancel"])
        region.dispatchEvent(new PointerEvent(type, place));
    });
    await press("Control+a");
    await editor.page.getByRole("button", { name: "Bold", exact: true }).click();
    // The picture and the nine characters of "beside it" make 10, and all of them remain selected
    // after the button was pressed.
    expect(await editor.selection()).toEqual({ start: 0, end: 10 });
  });

  it("leave no line behind when the text before them is typed over", async () => {
    await type("a");
    await addMedia();
    await press("Home", "Shift+ArrowRight");
    await type("b");
    // An extra line break between the letter and the picture would show up in this comparison.
    expect(await text()).toBe("b\uFFFC");
  });

  it("outlast a selection across lines that is typed over", async () => {
    await addMedia();
    await type("one");
    await press("Enter");
    await type("two");
    await addMedia();
    await press("Home", "ArrowRight", "Shift+ArrowUp");
    await type("x");
    const { text: written, attachments } = await note();
    // How far the selection reaches on the first line depends on the layout. Whether the first
    // picture is in it is left open; the number of placeholders has to match the attachments
    // either way.
    expect(written.split("\uFFFC")).toHaveLength(attachments.length + 1);
    expect(written).toMatch(/xwo\uFFFC$/);
  });

  it("move through the text with the pointer and tell the host once", async () => {
    await type("first line");
    await press("Enter");
    await type("second line");
    await press("Enter");
    await addMedia();
    await editor.page.waitForSelector("[role=textbox] [data-loaded]");
    const changes = await editor.page.evaluate(() => window.editors.changes.length);
    const image = (await editor.page.locator("[role=textbox] [data-loaded]").boundingBox())!;
    const first = (await editor.page.locator("[role=textbox] > div").first().boundingBox())!;
    await editor.page.mouse.move(image.x + 20, image.y + 20);
    await editor.page.mouse.down();
    // The pointer passes over the second line on its way to the first. Only the place where it
    // lets go may count, and the host must hear of a single change.
    await editor.page.mouse.move(image.x + 30, image.y - 10, { steps: 4 });
    await editor.page.mouse.move(first.x + 60, first.y + 10, { steps: 4 });
    await editor.page.mouse.up();
    // The line that held the picture stays behind as an empty one, so the last line break is still
    // there.
    expect(await text()).toBe("\uFFFCfirst line\nsecond line\n");
    expect(await editor.page.evaluate(() => window.editors.changes.length)).toBe(changes + 1);
  });
});

it("coloured text shows on paper of every colour", async () => {
  const colors = TEXT_COLOR_PRESETS.map(({ value }) => value);
  const text = colors.map(() => "a").join("");
  // Each colour gets one letter of its own, so the spans can be measured one by one.
  const ranges = colors.map((color, start) => ({ start, end: start + 1, marks: { color } }));
  const richText = { version: 1 as const, ranges, paragraphs: [] };
  for (const color of Object.keys(NOTE_COLORS) as NoteColor[]) {
    const differences = await editor.page.evaluate(
      (note) => {
        window.editors.receive(note);
        const canvas = document.createElement("canvas").getContext("2d", { willReadFrequently: true })!;
        // Painting a pixel turns a colour in whatever CSS notation into four numbers, which can
        // then be subtracted channel by channel.
        const read = (color: string) => {
          canvas.fillStyle = color;
          canvas.fillRect(0, 0, 1, 1);
          return [...canvas.getImageData(0, 0, 1, 1).data];
        };
        const region = document.querySelector("[role=textbox]")!;
        const paper = read(getComputedStyle(region.parentElement!).backgroundColor);
        return Array.from(region.querySelectorAll("span"), (letter) => {
          const ink = read(getComputedStyle(letter).color);
          // This is the straight distance between the two colours; black on white, for example,
          // would give about 442.
          return Math.hypot(...ink.map((value, channel) => value - paper[channel]!));
        });
      },
      { text, richText, color },
    );
    // With no spans at all the minimum would be infinite and the next check would pass, so the
    // number of letters is checked first.
    expect(differences).toHaveLength(colors.length);
    expect(Math.min(...differences), color).toBeGreaterThan(60);
  }
});
