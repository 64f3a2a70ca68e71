// @vitest-environment jsdom
import { MEDIA_PLACEHOLDER } from "@vantorel/protocol";
import fc from "fast-check";
import { expect, it } from "vitest";
import { NO_MEDIA_STATES } from "../../../src/editors/text/media.js";
import { createEditorModel, type EditorModel } from "../../../src/editors/text/model/editorModel.js";
import { placeSelection } from "../../../src/editors/text/model/listItems.js";
import { caretAnchorAround } from "../../../src/editors/text/view/caretAnchor.js";
import { readViewTextWithAttachments, viewPointToOffset } from "../../../src/editors/text/view/readView.js";
import { renderRichTextView } from "../../../src/editors/text/view/renderRichTextView.js";
import { offsetToViewPoint } from "../../../src/editors/text/view/viewPositions.js";
import { attachmentsIn } from "./attachmentsIn.js";

const characters = fc.constantFrom("a", "b", " ", "\n", "😀", "ש", "• ", MEDIA_PLACEHOLDER);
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
        const { start: caret } = placeSelection(note, { start: offset, end: offset });
        expect(viewPointToOffset(region, point.node, point.offset)).toBe(caret);
        const isInText = point.node instanceof Text && !caretAnchorAround(point.node);
        const { notedOffset } = readViewTextWithAttachments(region, point);
        expect(notedOffset).toBe(isInText ? caret : undefined);
      }
    }),
  );
});

it("leaves lines alone that an edit elsewhere only moved", () => {
  const region = document.createElement("div");
  const text = `one\ntwo ${MEDIA_PLACEHOLDER}`;
  render(region, createEditorModel(text, undefined, attachmentsIn(text)));
  const line = region.lastElementChild;
  const nodes = Array.from(line!.childNodes);
  render(region, createEditorModel(`new\n${text}`, undefined, attachmentsIn(`new\n${text}`)));
  expect(region.lastElementChild).toBe(line);
  expect(Array.from(line!.childNodes)).toEqual(nodes);
  expect(readViewTextWithAttachments(region).text).toBe(`new\n${text}`);
});
