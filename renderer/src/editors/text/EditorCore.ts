import {
  type Attachment,
  clampTextSelection,
  hasValidNoteAttachments,
  type RichText,
  type TextSelection,
} from "@vantorel/protocol";
import type { SuppressedListMarker } from "./input/listFormatting.js";
import { isSameSelection, spanOf } from "./model/editDiff.js";
import type { EditorModel } from "./model/editorModel.js";
import {
  createFormattingState,
  DEFAULT_FORMATTING_STATE,
  type FormattingState,
  lineSettingsAt,
} from "./model/formattingState.js";
import { placeSelection } from "./model/listItems.js";
import { findExceededLimit } from "./model/textLimit.js";
import { TypingMarks } from "./model/typingMarks.js";
import { caretRectAt } from "./view/caretRect.js";
import type { EditorRegion } from "./view/EditorRegion.js";

/** What the editor tells its host. */
export interface EditorReports {
  onChange?: (
    text: string,
    richText: RichText | undefined,
    attachments: Attachment[],
    selection: TextSelection,
    previousSelection: TextSelection,
  ) => void;
  onToolbarStateChange?: (state: FormattingState) => void;
  /** `isCarried`: nobody moved it here, it went along with what others wrote. */
  onSelectionChange?: (selection: TextSelection, isCarried: boolean) => void;
}

/** The browser may report an old selection for so long after the editor changed the text itself. */
const HOLD_MS = 220;
const INVALID_ATTACHMENT_NOTICE = "This attachment can’t be added.";

/**
 * The editor's state: model, selection and what typed text will look like. Every change of the note goes through
 * `commitEditorModel`; the region only shows what it decides.
 */
export class EditorCore {
  readonly typing = new TypingMarks();
  suppressed: SuppressedListMarker | null = null;
  /** Set while an input method composes: the text in the region then belongs to it. */
  isComposing = false;
  /** The records that the host was given last, and the model they stand for. */
  #reported: { model: EditorModel; richText?: RichText | undefined; attachments: Attachment[] } | null = null;
  #held: { selection: TextSelection; until: number } | null = null;
  /** The selection as others' newest change left it, and the letters that were selected before. */
  #followed: { text: string; selection: TextSelection; letters: readonly TextSelection[] } | null = null;

  constructor(
    public model: EditorModel,
    public selection: TextSelection,
    readonly region: () => EditorRegion,
    readonly reports: () => EditorReports,
    readonly showNotice: (text: string | null) => void,
  ) {
    this.typing.drop(model, selection);
  }

  /**
   * Makes a changed note the editor's and tells the host. A change beyond a limit is refused: the note stays as
   * it was, the region shows it again, and the result is false.
   */
  commitEditorModel(
    model: EditorModel,
    selection: TextSelection = this.selection,
    previousSelection: TextSelection = this.selection,
  ): boolean {
    const previous = clampTextSelection(previousSelection, this.model.text.length);
    const refusal = findExceededLimit(this.model, model) ?? this.#findInvalidAttachment(model);
    if (refusal) {
      this.showNotice(refusal);
      this.selection = previous;
      this.rerenderView();
      this.emitFormattingState();
      return false;
    }
    this.showNotice(null);
    this.model = model;
    this.selection = placeSelection(model, selection);
    this.rerenderView();
    const isFormatted = model.richText.ranges.length > 0 || model.richText.paragraphs.length > 0;
    const richText = isFormatted ? model.richText : undefined;
    const attachments = model.attachments.map((attachment) => ({ ...attachment }));
    this.#reported = { model, richText, attachments };
    this.reports().onChange?.(model.text, richText, attachments, { ...this.selection }, previous);
    this.emitFormattingState();
    return true;
  }

  /** Whether the host hands back the very records it was given for the model as it is now. */
  isReported(text: string, richText: RichText | undefined, attachments: readonly Attachment[]): boolean {
    const reported = this.#reported;
    return (
      reported?.model === this.model &&
      reported.attachments === attachments &&
      reported.richText === richText &&
      this.model.text === text
    );
  }

  /** Only a new attachment can be unfit; looking at all of them with each letter would cost too much. */
  #findInvalidAttachment(next: EditorModel): string | null {
    if (next.attachments.length <= this.model.attachments.length) return null;
    const isRefused = !hasValidNoteAttachments(next) && hasValidNoteAttachments(this.model);
    return isRefused ? INVALID_ATTACHMENT_NOTICE : null;
  }

  /** Shows the model in the region, unless an input method is at work there. */
  rerenderView(): void {
    if (!this.isComposing) this.region().render(this.selection);
  }

  emitFormattingState(notifiesSelection = true, isCarried = false): void {
    const { typing, model, selection } = this;
    this.region().markSelection(selection);
    const isReset = typing.isResetAt(selection);
    const state = isReset
      ? { ...DEFAULT_FORMATTING_STATE }
      : createFormattingState(this.marksAtSelection(), lineSettingsAt(model, selection));
    this.reports().onToolbarStateChange?.(state);
    if (notifiesSelection) this.reports().onSelectionChange?.({ ...selection }, isCarried);
  }

  /** The marks at the caret, chosen ones included, or those that the selected text shares. */
  marksAtSelection() {
    this.typing.follow(this.model, this.selection);
    return this.typing.current;
  }

  /** Ends the marks that the user chose for what is typed at the caret. */
  dropCarriedMarks(): void {
    if (!this.typing.isCarriedAt(this.selection)) return;
    this.typing.drop(this.model, this.selection);
    this.emitFormattingState();
  }

  /** Takes over a note from outside, and where the selected letters stand in it. */
  follow(model: EditorModel, letters: readonly TextSelection[]): void {
    this.model = model;
    this.moveSelection(spanOf(letters));
    this.#followed = { text: model.text, selection: this.selection, letters };
  }

  /**
   * What typing over a stretch deletes: of the selection, only the letters that stood there when the user made it. Others may
   * have written between them, and would lose what they are just typing.
   */
  findLettersIn(range: TextSelection): readonly TextSelection[] {
    const followed = this.#followed;
    const isFollowed = followed?.text === this.model.text && isSameSelection(followed.selection, range);
    return isFollowed ? followed.letters : [range];
  }

  /** Moves the selection, on the editor's own account or after the browser did. */
  moveSelection(selection: TextSelection): void {
    const previous = this.selection;
    this.selection = placeSelection(this.model, selection);
    if (!isSameSelection(previous, this.selection)) this.#followed = null;
    this.typing.follow(this.model, this.selection);
  }

  /** Keeps the selection against late reports of the browser, after the editor replaced what the region shows. */
  holdSelection(selection: TextSelection): void {
    this.selection = placeSelection(this.model, selection);
    this.#held = { selection: this.selection, until: performance.now() + HOLD_MS };
    this.region().select(this.selection);
  }

  /** Scrolls to the caret, as the browser does after what it inserts itself. */
  revealSelection(): void {
    const region = this.region();
    region.reveal(caretRectAt(region.element, this.selection.end));
  }

  get heldSelection(): TextSelection | null {
    return this.#held && performance.now() < this.#held.until ? this.#held.selection : null;
  }

  releaseSelection(): void {
    this.#held = null;
  }

  /**
   * Brings editor and browser to one selection before something is done to it: a held one still counts, else the
   * browser's, whose own report may come late.
   */
  settleSelection(): void {
    const held = this.heldSelection;
    if (held) this.region().select(held);
    this.releaseSelection();
    if (!this.isComposing) this.moveSelection(held ?? this.currentSelection());
  }

  /** The selection as the browser has it while the user is in the text, else as the editor knows it. */
  currentSelection(): TextSelection {
    const region = this.region();
    return (region.isFocused ? region.readSelection() : null) ?? this.selection;
  }

  /** Takes over a selection that the browser reports. */
  followBrowserSelection(): void {
    const reported = this.region().readSelection();
    if (!reported) return;
    const held = this.heldSelection;
    if (held) {
      this.selection = held;
      if (!isSameSelection(reported, held)) this.region().select(held);
      return;
    }
    this.releaseSelection();
    if (this.isComposing) this.selection = clampTextSelection(reported, this.model.text.length);
    else this.moveSelection(reported);
  }
}
