import type { PageServer } from "@vantorel/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { serveRenderer } from "../../pages/browser.js";
import type {} from "../../pages/PinContentPage.js";

let pages: PageServer;
let page: Page;
beforeAll(async () => {
  pages = await serveRenderer("test/pages/pinContent.html");
  page = await pages.open();
});
afterAll(() => pages.close());
beforeEach(async () => {
  await page.evaluate(() => window.showEmptyNote());
  // Tests type right after this, and keys pressed before the editor has the focus would be lost.
  await page.waitForFunction(() => window.pinContent.editor.isFocused());
});

/**
 * Reads the note that is open now; one that was closed has to be looked up in pinContent.closed.
 */
const text = () => page.evaluate(() => window.pinContent.note.text);
const calls = () => page.evaluate(() => window.pinContent.calls);

/** Puts something on the desktop's clipboard and pastes it; names without a type are copied files. */
const paste = (clipboard: { text?: string; html?: string; media?: { name: string; mimeType?: string }[] }) =>
  page.evaluate(async ({ text = "", html = "", media = [] }) => {
    // Every media item gets the bytes of this one 320 by 240 PNG, whatever its name or type says.
    // Its 4:3 shape is what the resizing test counts on.
    const canvas = new OffscreenCanvas(320, 240);
    canvas.getContext("2d")!.fillRect(0, 0, 320, 240);
    const data = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
    const items = media.map(({ name, mimeType = "" }) => ({ name, mimeType, data }));
    const bridge = { readText: async () => text, readHtml: async () => html, readMedia: async () => items };
    // The bridge is a global that stays until the next paste replaces it.
    Object.assign(globalThis, { nuvrelClipboard: bridge });
    await window.pinContent.content.pasteIntoPin();
  }, clipboard);

async function addPicture(): Promise<void> {
  await paste({ media: [{ name: "lake.png" }] });
  // data-loaded marks a picture that is ready, and the click selects it. The corner handle awaited
  // next shows that the selection has taken effect.
  await page.locator("[role=textbox] [data-loaded]").click();
  await page.waitForSelector("[data-corner]");
}

describe("pasting", () => {
  const picture = { name: "Pasted image 1.png", mimeType: "image/png" };
  it.each([
    [
      "copied files in their order, not their names",
      { text: "a b", media: [{ name: "a.png" }, { name: "b.pdf" }] },
      "\uFFFC\uFFFC",
      ["a.png", "b.pdf"],
    ],
    ["a file whose name has two lines", { media: [{ name: "a\nb.pdf" }] }, "\uFFFC", ["a b.pdf"]],
    ["cells as text, not as the picture beside it", { text: "1\t2", media: [picture] }, "1\t2", []],
    [
      "a picture, not the address it came from",
      { text: "https://a.example/b.png", media: [picture] },
      "\uFFFC",
      [picture.name],
    ],
    ["the text of a page that has no other", { html: "<p>milk &amp; <b>tea</b></p>" }, "milk & tea", []],
    ["nothing from an empty clipboard", {}, "", []],
  ])("takes %s", async (_, clipboard, expected, names) => {
    await paste(clipboard);
    // The text is polled until the paste shows in it; the attachments can then be read once. For
    // the empty clipboard the expected text is there from the start.
    await expect.poll(text).toBe(expected);
    const { attachments } = await page.evaluate(() => window.pinContent.note);
    expect(attachments.map(({ name }) => name)).toEqual(names);
  });

  describe("while the clipboard takes a moment", () => {
    /** The text is there when the returned function is called. */
    async function pasteSlowly() {
      await page.evaluate(() => {
        // The resolver is put on globalThis because a later evaluate call, which shares no
        // variables with this one, has to call it.
        const reading = new Promise<string>((finishReading) => Object.assign(globalThis, { finishReading }));
        Object.assign(globalThis, {
          nuvrelClipboard: { readText: () => reading, readMedia: async () => [] },
        });
        // The paste is stored, not awaited: it can't end before finishReading is called, so
        // waiting here would hang the test.
        Object.assign(globalThis, { pasted: window.pinContent.content.pasteIntoPin() });
      });
      // The value of the string's last expression is the promise of the paste, which evaluate
      // waits for. Whoever awaits this function therefore sees the finished paste.
      return () => page.evaluate("finishReading('pasted'); pasted");
    }

    it("goes to where the user writes by now", async () => {
      await page.keyboard.type("ab");
      const finish = await pasteSlowly();
      await page.keyboard.type("cd");
      await finish();
      await expect.poll(text).toBe("abcdpasted");
    });

    it("comes into the note that it was asked for, and not into the one that is open by then", async () => {
      await page.keyboard.type("abcd");
      // Puts the caret between c and d, so that "abcpastedd" proves that the position was kept
      // along with the note, and not just the note.
      await page.keyboard.press("ArrowLeft");
      const finish = await pasteSlowly();
      await page.evaluate(() => window.pinContent.openAnother());
      await finish();
      const [closed] = await page.evaluate(() => [...window.pinContent.closed.values()]);
      expect([closed?.text, await text()]).toEqual(["abcpastedd", ""]);
    });
  });
});

describe("a picture that takes a moment", () => {
  /** Pastes it with a file behind it; it is there when `finishDecoding` is called. */
  async function pasteSlowly() {
    await page.evaluate(() => {
      const decode = window.createImageBitmap;
      const decoding = new Promise<void>((finishDecoding) =>
        Object.assign(globalThis, { finishDecoding, isDecoding: false }),
      );
      // Holds up the first decoding only: once released, it puts the browser's own function back
      // before it uses it. The isDecoding flag tells the test that the paste has got this far.
      window.createImageBitmap = async (picture: ImageBitmapSource) => {
        Object.assign(globalThis, { isDecoding: true });
        await decoding;
        window.createImageBitmap = decode;
        return decode(picture);
      };
    });
    // Not awaited, since it ends only after finishDecoding. The PDF comes second, so it also shows
    // that a file keeps its place behind a slower picture.
    const pasted = paste({ media: [{ name: "lake.png" }, { name: "b.pdf" }] });
    // Without this wait the test could type on before the paste has taken its position.
    await page.waitForFunction("globalThis.isDecoding");
    return async () => {
      await page.evaluate("finishDecoding()");
      await pasted;
    };
  }

  it("stands where it was pasted, and the user stays in the next word", async () => {
    await page.keyboard.type("ab");
    const finish = await pasteSlowly();
    await page.keyboard.type("cd");
    await finish();
    await page.keyboard.type("e");
    // The attachments go in after "ab", where the caret was at the paste, while "e" still follows
    // "cd", where the caret is now.
    expect(await text()).toBe("ab\uFFFC\uFFFCcde");
  });

  it("is awaited by a closing window", async () => {
    const finish = await pasteSlowly();
    // Started before the picture is released and awaited after it. If finishKeeping didn't wait
    // for the paste, the text read here would still be empty.
    const textAtClosing = page.evaluate(async () => {
      await window.pinContent.media.finishKeeping();
      return window.pinContent.note.text;
    });
    await finish();
    expect(await textAtClosing).toBe("\uFFFC\uFFFC");
  });

  it("comes into the note that it was pasted into, and not into the one that is open by then", async () => {
    await page.keyboard.type("abcd");
    await page.keyboard.press("ArrowLeft");
    const finish = await pasteSlowly();
    await page.evaluate(() => window.pinContent.openAnother());
    await finish();
    const [closed] = await page.evaluate(() => [...window.pinContent.closed.values()]);
    expect(closed?.text).toBe("abc\uFFFC\uFFFCd");
    // An offset is the index of the attachment's placeholder in the text: "abc" fills 0 to 2, so
    // the picture is at 3 and the file at 4.
    expect(closed?.attachments.map(({ name, textOffset }) => [name, textOffset])).toEqual([
      ["lake.png", 3],
      ["b.pdf", 4],
    ]);
    expect(await text()).toBe("");
    await expect.poll(calls).toEqual(["sent lake.png", "sent b.pdf"]);
  });

  it("stays nowhere when the note, closed by then, has no room for it", async () => {
    const finish = await pasteSlowly();
    await page.evaluate(() => {
      const { calls, media, openAnother, setHost } = window.pinContent;
      openAnother();
      // A changeNote that returns false stands for a note that can't take the change. The content
      // kept for it must then be dropped, once for the picture and once for the PDF.
      const forgetContent = async () => void calls.push("forgotten");
      setHost({ changeNote: () => false, media: { ...media, forgetContent } });
    });
    await finish();
    await expect.poll(calls).toEqual(["forgotten", "forgotten"]);
  });
});

it("a file is stored before its note, which is on the disk at once, names it", async () => {
  await page.evaluate(() => {
    const { calls, media } = window.pinContent;
    const keepContent = async () => {
      // The wait of one frame gives a note that is changed too early the time to show. The log
      // line would then contain a placeholder between its quotes.
      await new Promise(requestAnimationFrame);
      // push returns the new length, so the comparison logs the step and reports success in one
      // go.
      return calls.push(`stored beside "${window.pinContent.note.text}"`) > 0;
    };
    window.pinContent.setHost({ media: { ...media, keepContent } });
  });
  await paste({ media: [{ name: "a.pdf" }] });
  await expect.poll(calls).toEqual(['stored beside ""', "sent a.pdf"]);
});

it("the user sees that a file is coming while the disk takes its time with it", async () => {
  await page.evaluate(() => {
    const { media, setHost } = window.pinContent;
    // Storing stays open until finishStoring is called, which keeps the notice on the screen long
    // enough to be seen and then lets the test watch it go.
    const storing = new Promise<boolean>((finishStoring) => Object.assign(globalThis, { finishStoring }));
    setHost({ media: { ...media, keepContent: () => storing } });
  });
  const pasted = paste({ media: [{ name: "a.pdf" }] });
  const notice = page.getByRole("status").filter({ hasText: "Adding..." });
  await notice.waitFor();
  await page.evaluate("finishStoring(true)");
  await pasted;
  await notice.waitFor({ state: "detached" });
  expect(await text()).toBe("\uFFFC");
});

it("a file for which a note has no room doesn't stay in the window", async () => {
  await page.evaluate(() => {
    const { calls, media, setHost, setNote } = window.pinContent;
    // Fills the note with 256 attachments, each with its own placeholder at the matching offset,
    // so that text and list agree and the next file finds no room.
    const attachments = Array.from({ length: 256 }, (_, textOffset) => ({
      id: `file-${textOffset}`,
      assetId: "asset",
      kind: "file" as const,
      name: "b.pdf",
      mimeType: "application/pdf",
      size: 1,
      createdAt: 1,
      textOffset,
    }));
    setNote({ text: "\uFFFC".repeat(attachments.length), attachments });
    setHost({ media: { ...media, forgetContent: async () => void calls.push("forgotten") } });
  });
  await paste({ media: [{ name: "a.pdf" }] });
  await expect.poll(calls).toEqual(["forgotten"]);
});

it("a file that the relay refuses stays in the note, is no longer on its way, and the user hears why", async () => {
  await page.evaluate(() =>
    window.pinContent.setHost({
      media: {
        followInsertion: (insertion) => insertion,
        // Keeping the file succeeds, so that the refusal by shareNewAttachment is the one thing
        // that goes wrong.
        keepContent: async () => true,
        forgetContent: async () => {},
        shareNewAttachment: () => Promise.reject(new Error("Storage quota exceeded")),
        getAttachmentBlob: () => Promise.reject(new Error("The original file is not available.")),
        saveAttachmentToDisk: () => Promise.reject(new Error("")),
      },
    }),
  );
  await paste({ media: [{ name: "a.pdf" }] });
  // The relay's error reaches the user in other words, and the file is still logged as sent, which
  // ends its time on the way.
  await expect.poll(calls).toEqual(["Storage is full. Free some space and try again.", "sent a.pdf"]);
  expect(await text()).toBe("\uFFFC");
});

describe("a selected picture", () => {
  it("gives way to the text with the next letter, and Backspace then deletes that letter", async () => {
    await addPicture();
    await page.keyboard.type("ab");
    // Takes back "b" alone. Were the picture still selected, this key would delete it instead.
    await page.keyboard.press("Backspace");
    expect(await text()).toBe("\uFFFCa");
    expect(await page.locator("[data-corner]").count()).toBe(0);
  });

  it("is deleted with one key, and copied with two", async () => {
    await addPicture();
    await page.keyboard.press("Control+c");
    // Leaves the selected picture, so that the paste adds a second one beside it.
    await page.keyboard.press("ArrowRight");
    await page.keyboard.press("Control+v");
    await expect.poll(text).toBe("\uFFFC\uFFFC");
    await page.locator("[role=textbox] [data-loaded]").first().click();
    await page.keyboard.press("Delete");
    expect(await text()).toBe("\uFFFC");
  });

  it("is chosen, made smaller and left with the keyboard alone", async () => {
    await paste({ media: [{ name: "lake.png" }] });
    await page.waitForSelector("[role=textbox] [data-loaded]");
    const focused = () => page.evaluate(() => document.activeElement!.ariaLabel);
    await page.keyboard.press("Tab");
    expect(await focused()).toBe("Image: lake.png");
    await page.keyboard.press("Enter");
    await expect.poll(focused).toBe("Copy image");
    // The corner handle comes before the copy button in the tab order, and ArrowLeft on it makes
    // the picture narrower.
    await page.keyboard.press("Shift+Tab");
    await page.keyboard.press("ArrowLeft");
    const [picture] = await page.evaluate(() => window.pinContent.note.attachments);
    // displayWidth is a share of the note's width of 424, so 0.45 is about 191 pixels at zoom 1.
    expect(picture!.displayWidth).toBeCloseTo(0.45);
    await page.evaluate(() => window.pinContent.content.selectAttachment(null));
    expect(await page.evaluate(() => window.pinContent.editor.isFocused())).toBe(true);
  });

  it.each([
    ["livePin", 1, -60],
    ["pinNote", 0.5, -30],
  ] as const)("follows its corner in the %s's editor at zoom %d, as one step", async (kind, zoom, by) => {
    await addPicture();
    await page.evaluate((host) => window.pinContent.setHost(host), { kind, zoom });
    const shown = page.locator("[role=textbox] [data-loaded]");
    const before = (await shown.boundingBox())!;
    const corner = [before.x + before.width, before.y + before.height] as const;
    await page.mouse.move(...corner);
    await page.mouse.down();
    // Moves up by three quarters of the way left, 45 for 60, to stay on the picture's 4:3
    // diagonal. It comes as three pointer moves, yet the whole drag may log just one resize.
    await page.mouse.move(corner[0] + by, corner[1] + by * 0.75, { steps: 3 });
    await page.mouse.up();
    const after = (await shown.boundingBox())!;
    expect(after.width).toBeCloseTo(before.width + by, 0);
    const [picture] = await page.evaluate(() => window.pinContent.note.attachments);
    // The box is measured on the screen, so the zoom is divided out first. At zoom 0.5 a drag of
    // 30 therefore changes the note as much as one of 60 at zoom 1.
    expect(picture!.displayWidth).toBeCloseTo(after.width / zoom / 424, 2);
    expect((await calls()).filter((call) => call === "resize")).toHaveLength(1);
  });
});

it("copies a note's only drawing as a picture", async () => {
  const ratio = await page.evaluate(async () => {
    const pictures: string[] = [];
    const writePng = async (url: string) => pictures.push(url) > 0;
    Object.assign(globalThis, { nuvrelClipboard: { writePng } });
    const points = [
      { x: 0.2, y: 0.2 },
      { x: 0.6, y: 0.4 },
    ];
    const drawing = { id: "d", kind: "pen", points, color: "#FFE566", opacity: 1, width: 0.02 } as const;
    window.pinContent.setNote({ drawings: [drawing] });
    await window.pinContent.content.copyPinContent();
    const image = new Image();
    image.src = pictures[0]!;
    await image.decode();
    return image.naturalWidth / image.naturalHeight;
  });
  // The points span 0.4 by 0.2 of the width of 424, that is 169.6 by 84.8. With 20 added to each
  // side the picture is 189.6 by 104.8, a ratio of about 1.8.
  expect(ratio).toBeCloseTo((0.4 * 424 + 20) / (0.2 * 424 + 20), 1);
  await page.waitForFunction(() => window.pinContent.content.isCopied);
});
