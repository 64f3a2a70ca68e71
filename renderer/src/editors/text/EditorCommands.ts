/*
 * Carries out formatting, list and attachment commands on the note that `core` holds. The
 * formatting commands settle the selection before they read it. Marks, scale and colour then part
 * ways: a caret only stores the choice in `core.typing`, while a range is restyled and committed.
 * Lists and attachments change the text too, so they work out a new model and a new caret and
 * commit both together. An image's width is the exception, written to the model without a commit.
 */
import {
  type Attachment,
  caretAt,
  insertInlineAttachment,
  isValidStyleColor,
  LIST_MARKERS,
  type ListItemKind,
  type RichText,
  type RichTextAlignment,
  removeInlineAttachment,
  setRichTextAlignment,
  setRichTextColor,
  setRichTextMarks,
  setRichTextScale,
  type TextSelection,
  toggleBulletMarkers,
  toggleNumberedMarkers,
  type UnplacedAttachment,
} from "@vantorel/protocol";
import type { EditorCore } from "./EditorCore.js";
import { isSuppressedMarkerCaret, withListKind, withoutLists } from "./input/listFormatting.js";
import { clampDisplayWidth, isImageAttachment } from "./media.js";
import { isCaret } from "./model/editDiff.js";
import type { EditorModel } from "./model/editorModel.js";
import { lineSettingsAt } from "./model/formattingState.js";
import { gatherLetters } from "./model/gatherLetters.js";
import { lineStartAt, paragraphAt } from "./model/lines.js";
import { placeSelection, stretchOverMarkers, stretchToMark } from "./model/listItems.js";
import { replaceLineStarts } from "./model/replaceLineStarts.js";
import { replaceText } from "./model/replaceText.js";
import { isInkOf } from "./textColors.js";
import { setImageWidth } from "./view/imageWidth.js";
import { findMediaAtom, RESIZE_PREVIEW_ATTRIBUTE } from "./view/mediaAtom.js";

export type ToggledMark = "bold" | "italic" | "underline" | "strike";

/**
 * Both are called with the same arguments, so `toggleList` can pick one by the kind of list.
 */
const TOGGLES = { bullet: toggleBulletMarkers, numbered: toggleNumberedMarkers };

/** What toolbars, shortcuts and hosts do to the note, beside typing. */
export class EditorCommands {
  constructor(readonly core: EditorCore) {}

  toggleMark(mark: ToggledMark): void {
    const { core } = this;
    core.settleSelection();
    // One value goes to the whole stretch, instead of each run being flipped: if bold is reported
    // as off, everything selected becomes bold, including what was bold before.
    const value = !core.marksAtSelection()[mark];
    if (isCaret(core.selection)) this.#chooseMarks({ [mark]: value });
    else
      this.#mark((text, richText, stretch) => setRichTextMarks(text, richText, stretch, { [mark]: value }));
    this.#focus();
  }

  /**
   * Without `focuses` the keyboard stays where it is, for a control that is still in use.
   */
  setScale(scale: number, focuses = true): void {
    const { core } = this;
    core.settleSelection();
    if (isCaret(core.selection)) this.#chooseMarks({ scale });
    else this.#mark((text, richText, stretch) => setRichTextScale(text, richText, stretch, scale));
    if (focuses) this.#focus();
  }

  setColor(wanted: string | null): void {
    const { core } = this;
    core.settleSelection();
    // A colour that no device accepts would make the whole note unacceptable. The paper's own ink leads back to text
    // without a colour, which shows on any paper.
    const isColor = isValidStyleColor(wanted) && !isInkOf(core.region().element, wanted);
    // A refused colour isn't ignored: it counts as null, just like a wish for no colour.
    const color = isColor ? wanted : null;
    if (isCaret(core.selection)) this.#chooseMarks({ color });
    else this.#mark((text, richText, stretch) => setRichTextColor(text, richText, stretch, color));
    this.#focus();
  }

  /**
   * No case for a caret here: the selection is passed on as it is, and the change is committed
   * even when nothing is selected.
   */
  setAlignment(alignment: RichTextAlignment): void {
    const { core } = this;
    core.settleSelection();
    core.typing.endReset();
    this.#format((text, richText) => setRichTextAlignment(text, richText, core.selection, alignment));
    this.#focus();
  }

  /** Makes the lines under the selection items of a list, or ordinary lines when they are items already. */
  toggleList(kind: ListItemKind): void {
    const { core } = this;
    core.settleSelection();
    const { typing, selection } = core;
    // Only the same kind takes the list away. Asking for numbers on a bulleted line changes the
    // kind instead.
    const removes = lineSettingsAt(core.model, selection).list === kind;
    const { text, richText } = core.model;
    // Behind a marker that was text just now, the button brings the item back.
    const isItemAgain = isSuppressedMarkerCaret(text, selection, core.suppressed);
    const isPlain = (lineStart: number) => !isItemAgain && paragraphAt(richText, lineStart)?.list === "plain";
    const toggled = TOGGLES[kind](text, selection, removes, isPlain);
    // Asked while the offsets still fit the old text; the markers put in or taken out below move
    // them.
    const isCarried = typing.isCarriedAt(selection);
    let model = replaceLineStarts(core.model, toggled.text);
    if (isCaret(selection) && !removes) {
      // The new marker takes on the marks at the caret. Its place is counted in the toggled text:
      // for a line that starts at 10 and a marker of two characters, 10 to 12. The marks still
      // come from the selection before the commit.
      const start = lineStartAt(toggled.text, toggled.selection.start);
      const marker = { start, end: start + LIST_MARKERS[kind].at(0).length };
      const marks = core.marksAtSelection();
      model = { ...model, richText: setRichTextMarks(model.text, model.richText, marker, marks) };
    }
    typing.endReset();
    // Choices for what is typed next follow the caret: at 5, with two characters put in before it,
    // they move on to 7.
    if (isCarried && isCaret(toggled.selection)) typing.moveTo(toggled.selection.start);
    model = removes ? withoutLists(model, toggled.selection) : withListKind(model, toggled.selection, kind);
    core.commitEditorModel(model, toggled.selection);
    this.#focus();
  }

  /** Takes back every choice for what is typed next; the text stays as it is. */
  resetFormatting(): void {
    const { core } = this;
    core.settleSelection();
    // A range shrinks to its end, so 3 to 8 becomes a caret at 8 and the selected text keeps its
    // formatting.
    core.selection = caretAt(core.selection.end);
    core.typing.reset(core.selection.end);
    core.region().select(core.selection);
    core.emitFormattingState(false);
  }

  insertAttachment(attachment: UnplacedAttachment, selection: TextSelection = this.core.selection): void {
    const { core } = this;
    const gathered = gatherLetters(core.model, core.findLettersIn(placeSelection(core.model, selection)));
    const range = stretchOverMarkers(gathered.model, gathered.range, false);
    const { text, attachments } = gathered.model;
    const placed = insertInlineAttachment(text, attachments, attachment, range);
    // What was put in lies between the start of the range and the new caret: with a range from 4
    // to 9 and the caret now at 5, it is the one character at 4. `replaceText` repeats the
    // insertion on the model, which has the formatting as well.
    const placeholder = placed.text.slice(range.start, placed.selection.start);
    const model = replaceText(gathered.model, range, placeholder, core.marksAtSelection());
    this.#commitAttachments({ ...model, attachments: placed.attachments }, placed.selection);
    // Text flows around a picture, so the caret stands at its top.
    const region = core.region();
    const atom = findMediaAtom(region.element, attachment.id);
    if (atom) region.reveal(atom.getBoundingClientRect());
  }

  removeAttachment(id: string): void {
    const { core } = this;
    const { text, attachments } = core.model;
    const removal = removeInlineAttachment(text, attachments, id);
    const { start } = removal.selection;
    // The difference in length tells how much went: 20 characters before, 19 after and a start of
    // 7 give 7 to 8. If nothing went, the range is empty.
    const range = { start, end: start + text.length - removal.text.length };
    const model = replaceText(core.model, range, "", core.marksAtSelection());
    this.#commitAttachments({ ...model, attachments: removal.attachments }, removal.selection);
  }

  /** Shows an image at a width while it is tried out; gives its place in the window, null for other attachments. */
  previewAttachmentDisplayWidth(id: string, width: number): DOMRect | null {
    // The model keeps its old width meanwhile; the attribute stays until
    // `commitAttachmentDisplayWidth` takes it off.
    const atom = this.#showDisplayWidth(id, width);
    atom?.setAttribute(RESIZE_PREVIEW_ATTRIBUTE, "");
    return atom?.getBoundingClientRect() ?? null;
  }

  /** Keeps the width of an image. The host stores it itself, so it is not told. */
  commitAttachmentDisplayWidth(id: string, width: number): void {
    const { core } = this;
    const displayWidth = clampDisplayWidth(width);
    const attachments = core.model.attachments.map(
      (attachment): Attachment => (attachment.id === id ? { ...attachment, displayWidth } : attachment),
    );
    const isImage = core.model.attachments.some((entry) => entry.id === id && isImageAttachment(entry));
    // An unknown id or another kind of attachment leaves the model untouched.
    if (!isImage) return;
    core.model = { ...core.model, attachments };
    this.#showDisplayWidth(id, width)?.removeAttribute(RESIZE_PREVIEW_ATTRIBUTE);
  }

  #showDisplayWidth(id: string, width: number): HTMLElement | null {
    const { core } = this;
    const region = core.region();
    const attachment = core.model.attachments.find((entry) => entry.id === id);
    const atom = findMediaAtom(region.element, id);
    if (!attachment || !atom || !isImageAttachment(attachment)) return null;
    // Clamped here as well, so a preview never shows a width that the commit would then change.
    setImageWidth(atom, clampDisplayWidth(width), region.measureSurfaceWidth());
    return atom;
  }

  #commitAttachments(model: EditorModel, caret: TextSelection): void {
    const { core } = this;
    core.suppressed = null;
    core.typing.drop(model, caret);
    // When the commit reports false, the caret is neither held nor scrolled to, though the stored
    // choices have been dropped by then.
    if (!core.commitEditorModel(model, caret)) return;
    core.holdSelection(caret);
    core.revealSelection();
  }

  #chooseMarks(marks: Parameters<EditorCore["typing"]["carry"]>[2]): void {
    this.core.typing.carry(this.core.model, this.core.selection, marks);
    // No text has changed, so there is no commit to rely on: the new choice is reported from here.
    this.core.emitFormattingState();
  }

  #mark(change: (text: string, richText: RichText, stretch: TextSelection) => RichText): void {
    const stretch = stretchToMark(this.core.model, this.core.selection);
    this.#format((text, richText) => change(text, richText, stretch));
  }

  /**
   * Changes the formatting alone. The text keeps its length, so the selection still fits and none
   * is passed along.
   */
  #format(change: (text: string, richText: RichText) => RichText): void {
    const { model } = this.core;
    this.core.commitEditorModel({ ...model, richText: change(model.text, model.richText) });
  }

  #focus(): void {
    this.core.region().focus(this.core.selection);
  }
}
