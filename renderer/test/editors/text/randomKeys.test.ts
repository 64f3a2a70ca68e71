/*
 * Presses random keys in the editor in a real browser page and checks the note after each one. The
 * first test keeps a plain string with a selection beside the page: a function for each key says
 * what becomes of it, and the page has to show the same. The second also uses lists, where markers
 * come and go, and therefore just counts letters and dates. Both use the same page, so each run
 * first gives it a new note.
 */
import { MEDIA_PLACEHOLDER } from "@vantorel/protocol";
import type { PageServer } from "@vantorel/testing";
import fc from "fast-check";
import type { CDPSession, Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { openEditorsPage, serveRenderer } from "../../pages/browser.js";
import { attachmentsIn } from "./attachmentsIn.js";

let pages: PageServer;
let page: Page;
let devTools: CDPSession;

beforeAll(async () => {
  pages = await serveRenderer("test/pages/editors.html");
  page = await openEditorsPage(pages);
  // Playwright's keyboard can't compose text as an input method does; the browser's own protocol
  // can.
  devTools = await page.context().newCDPSession(page);
});
afterAll(() => pages.close());

/** A note as a plain string, with the end of the selection that stays and the one that moves. */
interface Written {
  text: string;
  anchor: number;
  focus: number;
}

/**
 * The selection may run either way: with "abc", anchor 3 and focus 1, an "x" gives "ax" and a
 * caret at 2.
 */
const replace = ({ text, anchor, focus }: Written, inserted: string): Written => {
  const start = Math.min(anchor, focus);
  const caret = start + inserted.length;
  return {
    text: text.slice(0, start) + inserted + text.slice(Math.max(anchor, focus)),
    anchor: caret,
    focus: caret,
  };
};
const step = ({ text, focus }: Written, by: -1 | 1): number => Math.min(text.length, Math.max(0, focus + by));
/**
 * A selection collapses to its edge on that side without a further step: from 1 to 3, left gives 1
 * and right gives 3.
 */
const moveTo = (written: Written, by: -1 | 1): Written => {
  const { anchor, focus } = written;
  const edge = by < 0 ? Math.min(anchor, focus) : Math.max(anchor, focus);
  const caret = anchor === focus ? step(written, by) : edge;
  return { ...written, anchor: caret, focus: caret };
};
/**
 * A caret first becomes a selection of one unit. At either end of the text the step goes nowhere,
 * so nothing is removed. One unit is enough because no emojis occur here.
 */
const remove = (written: Written, by: -1 | 1): Written =>
  replace(written.anchor === written.focus ? { ...written, anchor: step(written, by) } : written, "");

const KEYS: Record<string, (written: Written) => Written> = {
  x: (written) => replace(written, "x"),
  Space: (written) => replace(written, " "),
  Enter: (written) => replace(written, "\n"),
  Backspace: (written) => remove(written, -1),
  Delete: (written) => remove(written, 1),
  ArrowLeft: (written) => moveTo(written, -1),
  ArrowRight: (written) => moveTo(written, 1),
  "Shift+ArrowLeft": (written) => ({ ...written, focus: step(written, -1) }),
  "Shift+ArrowRight": (written) => ({ ...written, focus: step(written, 1) }),
  "Control+b": (written) => written,
  "Control+Home": (written) => ({ ...written, anchor: 0, focus: 0 }),
  日: (written) => replace(written, "日"),
  "日 given up": (written) => written,
};

/** Presses a key; what no key has comes from an input method. */
async function press(key: string): Promise<void> {
  if (!key.startsWith("日")) return page.keyboard.press(key);
  // Both ways begin with an unfinished "ひ". Inserting text then replaces it, while an empty
  // composition takes it back and has to leave the note as it was.
  await devTools.send("Input.imeSetComposition", { text: "ひ", selectionStart: 1, selectionEnd: 1 });
  if (key === "日") await devTools.send("Input.insertText", { text: key });
  else await devTools.send("Input.imeSetComposition", { text: "", selectionStart: 0, selectionEnd: 0 });
}

const texts = fc
  .array(fc.constantFrom("a", "bc", " ", "\n", MEDIA_PLACEHOLDER), { maxLength: 12 })
  .map((pieces) => pieces.join(""));

/** A selection that went over the picture and back: both left a line break in front of it. */
const THERE_AND_BACK = ["x", "Control+Home", "Shift+ArrowRight", "Shift+ArrowLeft"];
/**
 * fast-check runs these before its random cases. The keys lead back to a caret at 0, in front of
 * the picture, where the last key then has its effect.
 */
const examples = ["日 given up", "Space"].map((key): [string, "image", string[]] => [
  MEDIA_PLACEHOLDER,
  "image",
  [...THERE_AND_BACK, key],
]);

it("any keys among text, lines, pictures and files do what they do to a plain string", async () => {
  const keys = fc.array(fc.constantFrom(...Object.keys(KEYS)), { minLength: 30, maxLength: 30 });
  await fc.assert(
    fc.asyncProperty(
      texts,
      fc.constantFrom("image" as const, "file" as const),
      keys,
      async (text, kind, pressed) => {
        await page.evaluate(
          ({ text, attachments }) => {
            window.editors.receive({ text, richText: undefined, attachments });
            window.editors.editor.focusAtEnd();
          },
          { text, attachments: attachmentsIn(text, kind) },
        );
        // This has to match what the page was just given, with the caret at the end, or the two
        // would differ from the first key on.
        let written: Written = { text, anchor: text.length, focus: text.length };
        for (const key of pressed) {
          await press(key);
          written = KEYS[key]!(written);
          const seen = await page.evaluate(() => {
            const { note, editor } = window.editors;
            return { text: note().text, ...editor.getSelection(), attachments: note().attachments.length };
          });
          expect(seen, key).toEqual({
            text: written.text,
            start: Math.min(written.anchor, written.focus),
            end: Math.max(written.anchor, written.focus),
            attachments: written.text.split(MEDIA_PLACEHOLDER).length - 1,
          });
        }
      },
    ),
    { numRuns: 20, examples },
  );
});

/** What may go into a list, with how many letters each adds. "7. " is the beginning of a date. */
const WRITING: Record<string, number> = { a: 1, "7. ": 1, "- ": 0, Enter: 0 };
const MOVES = ["Home", "End", "ArrowUp", "ArrowRight", "Shift+Home", "Shift+ArrowLeft", "Shift+ArrowDown"];
const BUTTONS = ["Bulleted list", "Bold"];

it("whatever becomes of lists, each letter and date stays until it is deleted", async () => {
  const keys = [...Object.keys(WRITING), ...MOVES, ...BUTTONS, "Backspace", "Delete", "Control+x"];
  const read = () =>
    page.evaluate(() => {
      const { text } = window.editors.note();
      const { start, end } = window.editors.editor.getSelection();
      // Markers, spaces and line breaks don't count, so "7. " counts as one, by its digit.
      const count = (part: string) => part.replace(/[^a7]/g, "").length;
      return { letters: count(text), selected: count(text.slice(start, end)), isCaret: start === end };
    });
  const presses = fc.array(fc.constantFrom(...keys), { minLength: 30, maxLength: 30 });
  await fc.assert(
    fc.asyncProperty(presses, async (pressed) => {
      await page.evaluate(() => window.showEmptyNote());
      let after = await read();
      for (const key of pressed) {
        const before = after;
        if (BUTTONS.includes(key)) await page.getByLabel(key).click();
        else if (key.endsWith(" ")) await page.keyboard.type(key);
        else await page.keyboard.press(key);
        after = await read();
        const { letters } = after;
        const rest = before.letters - before.selected;
        // With 5 letters of which 2 are selected, "a" leaves 4 and Enter leaves 3.
        if (key in WRITING) expect(letters, key).toBe(rest + WRITING[key]!);
        else if (!key.includes("+x") && !["Backspace", "Delete"].includes(key))
          expect(letters, key).toBe(before.letters);
        else if (before.isCaret) expect([before.letters, before.letters - 1], key).toContain(letters);
        else expect(letters, key).toBe(rest);
      }
    }),
    { numRuns: 20 },
  );
});
