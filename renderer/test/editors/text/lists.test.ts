/*
 * Types, presses keys and clicks buttons in a text editor that runs in a real browser page, and
 * compares what its note then holds. Many cases put a text and a selection in place with write,
 * press some keys and compare with what read gives back; others look at formatting ranges,
 * attachments or computed styles. The tests share one page, which shows an empty note before each
 * of them.
 */
import { describe, expect, it } from "vitest";
import { setUpTextEditor } from "./textEditor.js";

const editor = setUpTextEditor();
/**
 * The page can't be taken out here as well: it is a getter, and before the beforeAll hook has run
 * it would give undefined.
 */
const { press, type, note, text, write, read } = editor;

describe("lists", () => {
  it("begin with a marker, continue with a line break and end with an empty item", async () => {
    await type("- milk");
    await press("Enter");
    await type("bread");
    await press("Enter", "Enter");
    await type("1. first");
    await press("Enter");
    await type("second");
    expect(await text()).toBe("• milk\n• bread\n1. first\n2. second");
    // Enter brings the marker "3. ". The first Backspace turns it into ordinary text, the second
    // takes its space.
    await press("Enter", "Backspace", "Backspace");
    expect(await text()).toBe("• milk\n• bread\n1. first\n2. second\n3.");
  });

  it("have one number each when one types them all, while a row of dates is none", async () => {
    await type("1. tent");
    await press("Enter");
    await type("2. stove");
    await press("Enter", "Enter");
    await type("2. 2. skiing");
    expect(await text()).toBe("1. tent\n2. stove\n2. 2. skiing");
  });

  it("leave pictures and formatting in the lines that they are made of", async () => {
    await type("bold");
    await press("Control+a", "Control+b", "End", "Enter");
    await editor.addMedia();
    await press("Enter");
    await type("end");
    await press("Control+a");
    await editor.page.getByLabel("Bulleted list").click();
    const listed = await note();
    expect(listed.text).toBe("• bold\n• \uFFFC\n• end");
    // "• bold" and its line break take 7 units and the next marker 2, which puts the picture at 9.
    expect(listed.attachments.map(({ textOffset }) => textOffset)).toEqual([9]);
    expect(listed.richText?.ranges[0]).toMatchObject({ start: 0, marks: { bold: true } });
    await editor.page.getByLabel("Bulleted list").click();
    expect(await text()).toBe("bold\n\uFFFC\nend");
  });
});

it("a line that begins with a date keeps it in a list; the number of a former item comes back as one", async () => {
  const toggle = (name: string) => editor.page.getByLabel(name).click();
  await type("12. May");
  await toggle("Bulleted list");
  expect(await read()).toBe("• 12. May|");
  await toggle("Bulleted list");
  await toggle("Numbered list");
  expect(await read()).toBe("1. 12. May|");
  await write("3. |milk");
  await press("Backspace");
  await toggle("Numbered list");
  expect(await read()).toBe("1. |milk");
});

it.each([
  ["on |12. May", ["Enter"]],
  ["x|12. May", ["Backspace"]],
  ["[on ]12. May", ["Delete"]],
])("a date that only now begins its line begins no list: %j, %j", async (before, keys) => {
  await write(before);
  // Enter at the end of an item would bring another marker, so a note that ends with the bare line
  // break shows that there is no list.
  await press(...keys, "End", "Enter");
  expect(await text()).toMatch(/12\. May\n$/);
});

it("a new item reads like the one above it until it has letters of its own", async () => {
  const directions = () =>
    editor.page.evaluate(() =>
      Array.from(
        document.querySelectorAll("[role=textbox] [data-marker]"),
        (line) => getComputedStyle(line).direction,
      ),
    );
  await write("• שלום|");
  await press("Enter");
  expect(await directions()).toEqual(["rtl", "rtl"]);
  // This selects the letters of the first item, so that "a" replaces them. The second item is
  // still empty and turns with it.
  await press("ArrowUp", "Home", "Shift+End");
  await type("a");
  expect(await directions()).toEqual(["ltr", "ltr"]);
  await write("• שלום\n• |");
  await type("a");
  expect(await directions()).toEqual(["rtl", "ltr"]);
});

it("a word too long for its line begins beside its marker, like any other", async () => {
  await write(`• a\n• ${"m".repeat(60)}\n12. a\n12. ${"m".repeat(60)}|`);
  const places = await editor.page.evaluate(() =>
    Array.from(document.querySelectorAll("[data-marker]"), (line) => {
      const range = document.createRange();
      // The range's end moves along with its start, which leaves the rectangle of a caret in front
      // of the first letter. Its top is measured from that of its own line, or lines at different
      // heights couldn't be compared.
      range.setStart(line.querySelector("span")!.firstChild!, 0);
      const { left, top } = range.getBoundingClientRect();
      return [left, top - line.getBoundingClientRect().top];
    }),
  );
  expect(places[1]).toEqual(places[0]);
  expect(places[3]).toEqual(places[2]);
});

// Markers are part of the text and count in offsets, yet the caret passes over them: in the second
// case ArrowLeft goes from 9 to 6, the end of "• milk".
describe("a list marker is the beginning of its line", () => {
  it.each([
    ["• milk\n• bre|ad", ["Home", "x"], "• milk\n• x|bread"],
    ["• milk\n• |bread", ["ArrowLeft"], "• milk|\n• bread"],
    ["• milk|\n• bread", ["ArrowRight"], "• milk\n• |bread"],
    ["• milk|\n• bread", ["Delete"], "• milk|bread"],
    ["• milk|\n• bread", ["Control+Delete"], "• milk|bread"],
    ["|\n• bread", ["Delete"], "• |bread"],
    ["• milk\n• |bread", ["Backspace"], "• milk\n- |bread"],
    ["|milk\n• bread\n", ["Shift+ArrowDown", "Backspace"], "• |bread\n"],
    ["1. [milk\n2. ]bread", ["Backspace"], "1. |bread"],
    ["• milk\n• bread|", ["Control+a", "x"], "x|"],
    ["|. milk", ["1", "2"], "12|. milk"],
  ])("%j and %j give %j", async (before, keys, after) => {
    await write(before);
    await press(...keys);
    expect(await read()).toBe(after);
  });

  it.each([
    ["1. [milk\n2. ]bread", [3, 8]],
    ["1. [milk\n2. bread\n3. ]ham", [0, 17]],
    ["1. [milk]\n2. bread", [3, 7]],
  ])("marks of selected lines leave the next one's marker alone: %j", async (before, [start, end]) => {
    // In "1. milk\n2. bread" the line break is at 7 and the second marker at 8 to 11. The first
    // selection ends at 11, but its mark ends at 8.
    await write(before);
    await press("Control+b");
    expect((await note()).richText?.ranges).toMatchObject([{ start, end }]);
    await press("Control+b");
    expect((await note()).richText?.ranges).toEqual([]);
  });

  it("and looks like the first letter behind it", async () => {
    await write("• [milk]\n• bread");
    // The new item goes between the two and continues in bold, hence two bold markers before a
    // normal one.
    await press("Control+b", "ArrowRight", "Enter");
    await type("ham");
    const weights = await editor.page
      .locator("[role=textbox] > [data-marker]")
      .evaluateAll((lines) => lines.map((line) => getComputedStyle(line, "::before").fontWeight));
    expect(weights).toEqual(["700", "700", "400"]);
  });

  it("a triple click selects what stands behind it, and the line break stays", async () => {
    await write("• milk\n• bread\n• ham|");
    const item = editor.page.locator("[role=textbox] > div").nth(1);
    await item.click({ clickCount: 3, position: { x: 60, y: 10 } });
    expect(await read()).toBe("• milk\n• [bread]\n• ham");
    await type("x");
    expect(await read()).toBe("• milk\n• x|\n• ham");
  });
});
