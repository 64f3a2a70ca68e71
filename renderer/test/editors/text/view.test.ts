// @vitest-environment jsdom
import { MEDIA_PLACEHOLDER } from "@vantorel/protocol";
import fc from "fast-check";
import { expect, it } from "vitest";
import { NO_MEDIA_STATES } from "../../../src/editors/text/media.js";
import { createEditorModel, type EditorModel } from "../../../src/editors/text/model/editorModel.js";
import { placeSelection } from "../../../src/editors/text/model/listItems.js";
import { isMediaAtom } from "../../../src/editors/text/view/mediaAtom.js";
import { readViewTextWithAttachments, viewPointToOffset } from "../../../src/editors/text/view/readView.js";
import { renderRichTextView } from "../../../src/editors/text/view/renderRichTextView.js";
import { viewLinesOf } from "../../../src/editors/text/view/ViewLines.js";
import { offsetToViewPoint } from "../../../src/editors/text/view/viewPositions.js";
import { attachmentsIn } from "./attachmentsIn.js";

const characters = fc.constantFrom("a", "b", " ", "\n", "😀", "ש", "• ", MEDIA_PLACEHOLDER);
/**
 * Start and end are drawn independently, so a range may be reversed, empty, beyond the text or
 * within an emoji. Bringing such ranges in order is left to createEditorModel.
 */
const ranges = fc.array(fc.record({ start: fc.nat(20), end: fc.nat(20), bold: fc.boolean() }), {
  maxLength: 4,
});

const notes = fc.tuple(fc.array(characters, { maxLength: 20 }), ranges).map(([pieces, marked]) => {
  const text = pieces.join("");
  const richText = {
    version: 1 as const,
    ranges: marked.map(({ start, end, bold }) => ({
      start,
      end,
      marks: bold ? { bold: true as const } : { scale: 1.5 },
    })),
    paragraphs: [],
  };
  return createEditorModel(text, richText, attachmentsIn(text));
});

const render = (region: HTMLElement, { text, richText, attachments }: EditorModel) =>
  renderRichTextView(region, text, richText, attachments, NO_MEDIA_STATES, 336);

it("shows a note so that it reads back the same, whatever it showed before", () => {
  fc.assert(
    fc.property(notes, notes, (previous, note) => {
      const region = document.createElement("div");
      render(region, previous);
      // The second rendering meets what the first one left in the region. The fresh element shows
      // what the note looks like without that, so any leftover makes the two differ.
      render(region, note);
      const fresh = document.createElement("div");
      render(fresh, note);
      expect(region.innerHTML).toBe(fresh.innerHTML);

      const read = readViewTextWithAttachments(region);
      expect(read.text).toBe(note.text);
      expect([...read.attachmentOffsets]).toEqual(
        note.attachments.map(({ id, textOffset }) => [id, textOffset]),
      );
      for (let offset = 0; offset <= note.text.length; offset++) {
        const point = offsetToViewPoint(region, offset);
        // An offset within a list marker is no place for a caret, so what reads back is the offset
        // that placeSelection makes of it. For the same point both ways of reading have to agree.
        const { start: caret } = placeSelection(note, { start: offset, end: offset });
        expect(viewPointToOffset(region, point.node, point.offset)).toBe(caret);
        expect(viewLinesOf(region).offsetOf(point.node, point.offset)).toBe(caret);
      }
    }),
  );
});

/** What browsers, input methods and extensions do to a region on their own. */
const disturbances: Record<string, (region: HTMLElement, nodes: Node[], place: number) => void> = {
  // The place is any number up to 30, and the remainder makes it an index into the nodes that
  // there are.
  type(_, nodes, place) {
    const texts = nodes.filter((node) => node instanceof Text);
    if (texts.length > 0) texts[place % texts.length]!.data += "x";
  },
  remove: (_, nodes, place) =>
    nodes[place % nodes.length]!.parentNode?.removeChild(nodes[place % nodes.length]!),
  copy: (region, nodes, place) => region.append(nodes[place % nodes.length]!.cloneNode(true)),
  // A node has one parent, so prepending takes it away from its old place, together with all that
  // it contains.
  move: (region, nodes, place) => region.prepend(nodes[place % nodes.length]!),
  wrap: (region) => region.append(document.createElement("br")),
};

it("knows the lines also after others changed them", () => {
  const steps = fc.array(fc.tuple(fc.constantFrom(...Object.keys(disturbances)), fc.nat(30)), {
    maxLength: 4,
  });
  fc.assert(
    fc.property(notes, notes, steps, (previous, note, disturbed) => {
      const region = document.createElement("div");
      render(region, previous);
      const lines = viewLinesOf(region);
      for (const [name, place] of disturbed) {
        // Reading before each disturbance means that the lines have known the state just before
        // it, and have to notice the change themselves.
        lines.readText();
        const nodes = findNodes(region);
        // Earlier steps may have emptied the region, and then there is no node to pick.
        if (nodes.length > 0) disturbances[name]!(region, nodes, place);
        expect(lines.readText()).toEqual(readTextOnly(region));
        expect(lines.length).toBe(readTextOnly(region).text.length);
        for (const node of findNodes(region))
          expect(lines.offsetOf(node, 0)).toBe(viewPointToOffset(region, node, 0));
      }
      render(region, note);
      const fresh = document.createElement("div");
      render(fresh, note);
      expect(region.innerHTML).toBe(fresh.innerHTML);
    }),
    { numRuns: 300 },
  );
});

/** All nodes in the region, but not what attachments consist of. */
function findNodes(node: Node): Node[] {
  // An attachment's own element is still in the list, because its parent adds it before looking
  // inside. Just its contents are left out.
  const isAtom = node instanceof Element && isMediaAtom(node);
  return isAtom ? [] : Array.from(node.childNodes).flatMap((child) => [child, ...findNodes(child)]);
}

/**
 * Leaves just the two fields that are compared with what the lines read, since toEqual would also
 * object to further ones.
 */
const readTextOnly = (region: Node) => {
  const { text, attachmentOffsets } = readViewTextWithAttachments(region);
  return { text, attachmentOffsets };
};

it("leaves lines alone that an edit elsewhere only moved", () => {
  const region = document.createElement("div");
  const text = `one\ntwo ${MEDIA_PLACEHOLDER}`;
  render(region, createEditorModel(text, undefined, attachmentsIn(text)));
  const line = region.lastElementChild;
  const nodes = Array.from(line!.childNodes);
  // The new line moves the picture from 8 to 12, yet the elements that show the second line have
  // to be the same objects as before, not equal copies.
  render(region, createEditorModel(`new\n${text}`, undefined, attachmentsIn(`new\n${text}`)));
  expect(region.lastElementChild).toBe(line);
  expect(Array.from(line!.childNodes)).toEqual(nodes);
  expect(readViewTextWithAttachments(region).text).toBe(`new\n${text}`);
});

it("shows a file under the name that it would have on the disk, which can't read as another one", () => {
  const region = document.createElement("div");
  // The character in the name makes what follows run from right to left, so that "gnp.exe" would
  // be displayed as "exe.png".
  const files = attachmentsIn(MEDIA_PLACEHOLDER).map((file) => ({
    ...file,
    name: "holiday\u202egnp.exe",
  }));
  render(region, createEditorModel(MEDIA_PLACEHOLDER, undefined, files));
  expect(region.querySelector("[data-file-name]")!.getAttribute("data-file-name")).toBe("holidaygnp.exe");
  expect(region.innerHTML).not.toContain("\u202e");
});

it("keeps a long paragraph in parts, of which a letter touches only its own", () => {
  const region = document.createElement("div");
  const text = "Kaffee 😀 und ".repeat(2000);
  render(region, createEditorModel(text, undefined, []));
  const parts = Array.from(region.querySelectorAll("span span"));
  expect(parts.length).toBeGreaterThan(10);
  // A part begins with a whole word, an emoji or a space, so no word or emoji is cut in two.
  expect(parts.every(({ textContent }) => /^(Kaffee|😀|und| )/.test(textContent))).toBe(true);
  // The second offset is where the first part ends and the next begins; even there the point is in
  // a text node and leads back to the same offset.
  for (const at of [0, parts[0]!.textContent.length, text.length - 5, text.length]) {
    const { node, offset } = offsetToViewPoint(region, at);
    expect([node.nodeType, viewLinesOf(region).offsetOf(node, offset)]).toEqual([Node.TEXT_NODE, at]);
  }
  const typed = parts[3]!.firstChild as Text;
  // This changes the text node directly, as a browser does when one types. The rendering that
  // follows finds the text already there and has to keep even this node, in which the caret would
  // be.
  typed.insertData(7, "x");
  expect(viewLinesOf(region).readText().text).toHaveLength(text.length + 1);
  render(region, createEditorModel(viewLinesOf(region).readText().text, undefined, []));
  expect(Array.from(region.querySelectorAll("span span"))).toEqual(parts);
  expect(parts[3]!.firstChild).toBe(typed);
  // Now the region doesn't have the new text yet. There is a single "x" in it, so the change
  // concerns one part, and that one alone is replaced.
  const changedElsewhere = viewLinesOf(region).readText().text.replace("x", "yz");
  render(region, createEditorModel(changedElsewhere, undefined, []));
  expect(viewLinesOf(region).readText().text).toBe(changedElsewhere);
  expect(parts.filter((part) => !region.contains(part))).toEqual([parts[3]]);
  const count = region.querySelectorAll("span span").length;
  // A few letters more at the end go into the last part and don't each begin a new one.
  for (const ending of ["a", "ab", "abc"])
    render(region, createEditorModel(changedElsewhere + ending, undefined, []));
  expect(region.querySelectorAll("span span").length).toBe(count);
  // The insertion grows by a letter with each rendering. A hundred of them may add one part in
  // all, or typing would break the paragraph into ever smaller pieces.
  for (let length = 1; length <= 100; length++) {
    const inserted = "word ".repeat(20).slice(0, length);
    const written = changedElsewhere.slice(0, 10_000) + inserted + changedElsewhere.slice(10_000);
    render(region, createEditorModel(written, undefined, []));
  }
  expect(region.querySelectorAll("span span").length).toBe(count + 1);
  // These 10,000 units land in a single part, which the next rendering has to divide again.
  (parts[4]!.firstChild as Text).insertData(7, "word ".repeat(2000));
  render(region, createEditorModel(viewLinesOf(region).readText().text, undefined, []));
  expect(
    Array.from(region.querySelectorAll("span span"), (part) => part.textContent.length < 2100),
  ).not.toContain(false);
});
