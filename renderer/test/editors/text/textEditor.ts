import type { PageServer } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach } from "vitest";
import { openEditorsPage, serveRenderer } from "../../pages/browser.js";

/** The editors' page for all tests of a file, with an empty note for each, and what a user does there. */
export function setUpTextEditor() {
  let pages: PageServer;
  let page: Page;
  beforeAll(async () => {
    pages = await serveRenderer("test/pages/editors.html");
    page = await openEditorsPage(pages);
  });
  afterAll(() => pages.close());
  beforeEach(() => page.evaluate(() => window.showEmptyNote()));

  const note = () => page.evaluate(() => window.editors.note());
  return {
    get page() {
      return page;
    },
    async press(...keys: string[]) {
      for (const key of keys) await page.keyboard.press(key);
    },
    type: (text: string) => page.keyboard.type(text),
    note,
    text: async () => (await note()).text,
    selection: () => page.evaluate(() => window.editors.editor.getSelection()),
    async addMedia() {
      const count = (await note()).attachments.length;
      await page.getByLabel("Add media").click();
      await page.waitForFunction((before) => window.editors.note().attachments.length > before, count);
    },
    /** Pastes what another program put on the clipboard. */
    paste: (text: string, file?: string) =>
      page.evaluate(
        (data) => {
          const clipboardData = new DataTransfer();
          clipboardData.setData("text/plain", data.text);
          if (data.file) clipboardData.items.add(new File(["x"], data.file));
          const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
          document.activeElement!.dispatchEvent(event);
        },
        { text, file },
      ),
    /** Shows a text in which "|" is the caret, or "[" and "]" stand around the selection. */
    write: (marked: string) =>
      page.evaluate((written) => {
        const text = written.replace(/[[\]|]/g, "");
        const start = written.search(/[[|]/);
        const end = written.includes("]") ? written.indexOf("]") - 1 : start;
        window.editors.receive({ text: "", richText: undefined, attachments: [] });
        window.editors.receive({ text });
        window.editors.editor.setSelection({ start, end }, true);
      }, marked),
    /** The text and the selection, written the same way. */
    read: () =>
      page.evaluate(() => {
        const { text } = window.editors.note();
        const { start, end } = window.editors.editor.getSelection();
        const selected = start === end ? "|" : `[${text.slice(start, end)}]`;
        return text.slice(0, start) + selected + text.slice(end);
      }),
  };
}
