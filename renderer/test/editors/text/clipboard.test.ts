/*
 * Checks copying, cutting and pasting in the text editor, first for content of a note and then for
 * content of other programs. Most cases write a text, press real keys and read the text back; in
 * these strings square brackets enclose the selection and a bar stands for the caret. Where a case
 * needs clipboard data that keys can't produce, it sends a clipboard event of its own to the
 * focused element.
 */
import { describe, expect, it } from "vitest";
import { prefersText } from "../../../src/editors/text/clipboard/prefersText.js";
import { setUpTextEditor } from "./textEditor.js";

const editor = setUpTextEditor();
const { press, type, note, text, paste, write, read } = editor;

describe("what was copied in a note", () => {
  const content = async () => {
    const { text, richText, attachments } = await note();
    return { text, richText, attachments };
  };

  it("comes back whole when it is pasted, with its pictures, formatting and lists", async () => {
    await type("one ");
    await press("Control+b");
    await type("two");
    await editor.addMedia();
    await press("Enter");
    await type("- three");
    const before = await content();
    await press("Control+a", "Control+x");
    expect(await content()).toEqual({ text: "", richText: undefined, attachments: [] });
    await press("Control+v");
    // The comparison covers the attachments in full, so a picture that was cut keeps even its id
    // when it is pasted for the first time.
    expect(await content()).toEqual(before);
    // A copy beside its original is an attachment of its own with the same content.
    await press("Control+v");
    const { attachments } = await note();
    expect(new Set(attachments.map(({ id }) => id)).size).toBe(2);
    expect(new Set(attachments.map(({ assetId }) => assetId)).size).toBe(1);
  });

  it("is cut without what others have written between it: that stays, and isn't pasted a second time", async () => {
    await write("[one two]\n");
    await editor.page.evaluate(() => window.editors.receive({ text: "one or two\n" }));
    // The selection now spans a word of others. The cut takes "one " and "two" out and leaves "or
    // ", while the clipboard still holds "one two" as it was selected.
    await press("Control+x", "ArrowDown", "Control+v");
    expect(await read()).toBe("or \none two|");
  });

  it("is found by its text in another window, where a button has nothing else", async () => {
    await type("one ");
    await editor.addMedia();
    await press("Control+a", "Control+c");
    // The wait starts before the window is opened, or the event could pass unnoticed.
    const opened = editor.page.waitForEvent("popup");
    await editor.page.evaluate(() => void window.open(location.href));
    const page = await opened;
    await page.waitForFunction(() => window.editors?.editor.isFocused());
    const pasteText = async (pasted: string) => {
      await page.evaluate((plain) => {
        // Each attempt starts from an empty note, so repeated polling doesn't pile up text.
        window.showEmptyNote();
        window.editors.editor.pasteText(plain, { start: 0, end: 0 });
      }, pasted);
      return page.evaluate(() => window.editors.note().text);
    };
    // The picture has no part in the plain text, so "one " has to lead back to the copied content.
    // That may take a moment to reach the other window, hence the polling. "one" without the space
    // is a different text and stays plain.
    await expect.poll(() => pasteText("one ")).toBe("one \uFFFC");
    expect(await pasteText("one")).toBe("one");
    await page.close();
  });

  it("is plain text and HTML for other programs, without the colours of the paper", async () => {
    await write("[a <b>\n• c\n3. d\n4. e\n12. May]");
    await press("Control+b");
    const copied = await editor.page.evaluate(() => {
      const clipboardData = new DataTransfer();
      // An event with its own data shows exactly what the editor puts in, without going through
      // the system's clipboard.
      const event = new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(event);
      return ["text/plain", "text/html"].map((type) => clipboardData.getData(type));
    });
    // The number 12 doesn't follow 4, so it begins a second list with its own start value. The
    // bold marks are carried over, and no style attribute is.
    expect(copied).toEqual([
      "a <b>\n• c\n3. d\n4. e\n12. May",
      '<div><b>a &lt;b&gt;</b></div><ul><li><b>c</b></li></ul><ol start="3"><li><b>d</b></li><li><b>e</b></li></ol>' +
        '<ol start="12"><li><b>May</b></li></ol>',
    ]);
  });

  // The selections start behind the first marker. Pasted on an empty line, the copy brings that
  // marker along; on a line that has one already, it doesn't.
  it.each([
    ["• [milk]\n• ", ["Control+c", "ArrowDown", "Control+v"], "• milk\n• milk|"],
    ["• [milk\n• bread]\n", ["Control+c", "ArrowDown", "Control+v"], "• milk\n• bread\n• milk\n• bread|"],
    ["• [milk\n• ]bread", ["Control+x", "Control+v"], "• milk\n• |bread"],
  ])("%j: %j doubles no marker and loses none", async (before, keys, after) => {
    await write(before);
    await press(...keys);
    expect(await read()).toBe(after);
  });

  it("brings its marker along only where it begins a line, and a date always", async () => {
    await write("• [milk\n• bread]\nfor me");
    await press("Control+c", "ArrowDown", "ArrowDown", "End", "Control+ArrowLeft", "Control+v");
    // The paste lands in the middle of a line, so the first item loses its marker. The second
    // begins a line of its own and keeps it.
    expect(await read()).toBe("• milk\n• bread\nfor milk\n• bread|me");
    await write("");
    // The typed date stands at the start of its line like a list number, yet it must be pasted in
    // full behind a real marker.
    await type("12. May");
    await press("Shift+Home", "Control+c", "End", "Enter");
    await type("- on ");
    await press("Control+v");
    expect(await read()).toBe("12. May\n• on 12. May|");
    await write("on the [3. floor]\nto ");
    await press("Control+c", "Control+End", "Control+v");
    expect(await read()).toBe("on the 3. floor\nto 3. floor|");
  });
});

describe("what comes from other programs", () => {
  it("takes 90,000 characters at once and refuses what no longer fits", async () => {
    const line = `${"word ".repeat(17).trimEnd()}.\n`;
    // A line has 86 characters, so 1,047 of them are needed, cut back to exactly 90,000.
    const long = line.repeat(Math.ceil(90_000 / line.length)).slice(0, 90_000);
    await paste(long);
    await type("x");
    expect(await text()).toBe(`${long}x`);
    // This would make 180,001 characters. It is refused as a whole rather than cut at the limit,
    // and a single letter still fits afterwards.
    await paste(long);
    expect(await text()).toBe(`${long}x`);
    await editor.page.getByText("100,000 character limit reached.").waitFor();
    await type("y");
    expect(await text()).toBe(`${long}xy`);
  });

  it("leaves the selected text alone when there is no text to paste", async () => {
    await write("[one]");
    await paste("");
    expect(await text()).toBe("one");
  });

  it("is the text of a page where there is only that, and nothing of it is loaded or run", async () => {
    const requests: string[] = [];
    editor.page.on("request", (request) => requests.push(request.url()));
    await editor.page.evaluate(() => {
      const clipboardData = new DataTransfer();
      const page = "<style>p {}</style><h1>Milk &amp; <b>tea</b></h1><div>two\n lines<br>of it</div>";
      // The picture would cause a request, and either piece of code would turn the page's title
      // into a number. The title stays text, which is why NaN is expected below.
      const active = "<img src=/never onerror='document.title = 1'><script>document.title = 2</script>";
      clipboardData.setData("text/html", page + active);
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(event);
    });
    expect(await text()).toMatch(/^Milk & tea\n+two lines\nof it\n?$/);
    expect([requests, Number(await editor.page.title())]).toEqual([[], Number.NaN]);
  });

  it("keeps attachments on their places behind Windows lines and pictures of other programs", async () => {
    await editor.addMedia();
    await press("Home");
    await paste("a\r\nb\uFFFCc\rd");
    const pasted = await note();
    // Both kinds of carriage return become one line break, and the foreign placeholder goes, as no
    // attachment belongs to it. That leaves 6 characters in front of the editor's own picture.
    expect(pasted.text).toBe("a\nbc\nd\uFFFC");
    expect(pasted.attachments.map(({ textOffset }) => textOffset)).toEqual([6]);
    await type("e");
    expect((await note()).attachments.map(({ textOffset }) => textOffset)).toEqual([7]);
  });

  it("takes the marker of a copied item for that of its line, and no date for one", async () => {
    await write("• |");
    await paste("• milk");
    await press("Enter");
    await paste("2. May");
    expect(await text()).toBe("• milk\n• 2. May");
  });

  it("is the text of copied cells, and the picture that was copied with its address", async () => {
    await paste("a\tb\nc\td", "image.png");
    expect(await text()).toBe("a\tb\nc\td");
    // With nothing but an address as its text, the picture wins. The single entry in the list also
    // shows that the cells before it passed no file on.
    await paste("https://example.com/lake.png", "image.png");
    expect(await editor.page.evaluate(() => window.editors.files.map(({ names }) => names))).toEqual([
      ["image.png"],
    ]);
  });

  // A path that ends in the picture's own file name says nothing new and doesn't count, while an
  // address with words around it does.
  it.each([
    ["Total: 5", true],
    ["see https://example.com", true],
    ["/home/me/my lake.png\n", false],
    ["", false],
  ])("%j beside a picture counts: %s", (copied, counts) => {
    expect(prefersText(copied, [{ name: "lake.png" }])).toBe(counts);
  });
});
