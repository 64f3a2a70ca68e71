import {
  type Attachment,
  caretAt,
  clampTextSelection,
  deepEqual,
  type RichText,
  type TextRun,
  type TextSelection,
} from "@vantorel/protocol";
import { Clipboard } from "./clipboard/Clipboard.js";
import { EditorCommands } from "./EditorCommands.js";
import { EditorCore, type EditorReports } from "./EditorCore.js";
import { AttachmentDrag, type DragReports } from "./input/AttachmentDrag.js";
import { handleRichTextKeyDown } from "./input/keys.js";
import { isSuppressedMarkerCaret } from "./input/listFormatting.js";
import { TextInput } from "./input/TextInput.js";
import type { MediaStates } from "./media.js";
import { isSameSelection } from "./model/editDiff.js";
import { createEditorModel, editorModelSignature } from "./model/editorModel.js";
import { lineStartAt } from "./model/lines.js";
import { contentStartAt } from "./model/listItems.js";
import { caretTargetFromPoint, inlineDropTargetFromPoint } from "./view/dropTargets.js";
import { EditorRegion, type RegionSettings } from "./view/EditorRegion.js";
import { atomId, findMediaAtom, mediaAtomAround } from "./view/mediaAtom.js";
import { RemoteCaret } from "./view/RemoteCaret.js";

/** The note that the host shows, how it shows it, and what it wants to hear. */
export interface EditorInputs extends EditorReports, DragReports, Omit<RegionSettings, "mediaStates"> {
  text: string;
  richText?: RichText | undefined;
  attachments: readonly Attachment[];
  /** What the text has of the one that was shown before it, where comparing can't tell: the selection follows it. */
  keptText?: readonly TextRun[] | undefined;
  mediaStates: MediaStates;
  remoteSelection?: TextSelection | undefined;
  onAttachmentActivate?: ((attachmentId: string) => void) | undefined;
  onFocus?: ((event: FocusEvent) => void) | undefined;
  onBlur?: ((event: FocusEvent) => void) | undefined;
  onPointerDown?: ((event: PointerEvent) => void) | undefined;
  showNotice: (text: string | null) => void;
}

const MODIFIER_KEYS = new Set(["Shift", "Control", "Alt", "Meta", "AltGraph"]);

/** One editor on one element: wires the browser's events to the editor's state, and the host's updates. */
export class EditorController {
  readonly core: EditorCore;
  readonly region: EditorRegion;
  readonly commands: EditorCommands;
  readonly input: TextInput;
  readonly clipboard: Clipboard;
  readonly #drag: AttachmentDrag;
  readonly #end = new AbortController();
  #remoteCaret: RemoteCaret | null = null;
  /** Where the pointer went down in the text, until it comes up or turns out to scroll. */
  #pressedText: PointerEvent | null = null;

  constructor(
    readonly element: HTMLElement,
    private inputs: EditorInputs,
  ) {
    const model = createEditorModel(inputs.text, inputs.richText, inputs.attachments);
    this.core = new EditorCore(
      model,
      caretAt(model.text.length),
      () => this.region,
      () => this.inputs,
      (text) => this.inputs.showNotice(text),
    );
    this.region = new EditorRegion(
      element,
      () => this.inputs,
      () => this.core.model,
    );
    this.commands = new EditorCommands(this.core);
    this.input = new TextInput(this.core);
    this.clipboard = new Clipboard(this.core, this.input, () => this.inputs);
    this.#drag = new AttachmentDrag(this.core, () => this.inputs);
    this.#listen();
    this.core.rerenderView();
    if (inputs.editable) this.region.focus(this.core.selection);
    this.core.emitFormattingState();
    this.#showRemoteCaret();
  }

  close(): void {
    this.#keepComposed();
    this.#end.abort();
    this.#drag.endAttachmentDrag(false);
    this.#remoteCaret?.remove();
    this.region.close();
  }

  /** The note, or its window, may close in the middle of a word. */
  #keepComposed(): void {
    if (this.core.isComposing) this.input.compositionEnd();
  }

  /** Takes over what the host shows now. Its echo of the editor's own change costs nothing. */
  update(inputs: EditorInputs): void {
    const previous = this.inputs;
    this.inputs = inputs;
    const isSameNote =
      inputs.text === previous.text &&
      inputs.richText === previous.richText &&
      inputs.attachments === previous.attachments;
    if (!isSameNote) this.#adoptNote();
    if (!deepEqual(inputs.mediaStates, previous.mediaStates)) this.region.syncMedia(this.core.selection);
    if (inputs.surfaceWidth !== previous.surfaceWidth) this.region.followSize();
    else if (inputs.contentMinHeight !== previous.contentMinHeight) this.region.updateScrollMetrics();
    this.#showRemoteCaret();
  }

  #adoptNote(): void {
    const { text, richText, attachments, keptText } = this.inputs;
    const { core } = this;
    if (core.isReported(text, richText, attachments)) return;
    const model = createEditorModel(text, richText, attachments);
    if (editorModelSignature(model) === editorModelSignature(core.model)) return;
    if (this.input.adopt(model, keptText)) this.#drag.followHost();
  }

  getSelection(): TextSelection {
    const { core } = this;
    return clampTextSelection(core.heldSelection ?? core.currentSelection(), core.model.text.length);
  }

  setSelection(selection: TextSelection, focus = false, notify = true): void {
    const { core } = this;
    core.releaseSelection();
    core.moveSelection(selection);
    if (focus) this.region.focus(core.selection);
    else this.region.select(core.selection);
    core.emitFormattingState(notify);
  }

  goOnAt(selection: TextSelection, scrollTop: number): void {
    this.setSelection(selection, true);
    this.region.scrollTo(scrollTop);
    this.core.revealSelection();
  }

  /** For a note that has just come up: the user didn't go there, so nobody is told. */
  focusAtEnd(): void {
    this.setSelection(caretAt(this.core.model.text.length), true, false);
  }

  focusAtPoint(x: number, y: number): void {
    const { element } = this;
    element.style.pointerEvents = "auto"; // the browser finds nothing in what takes no pointer
    const place = caretTargetFromPoint(element, x, y) ?? inlineDropTargetFromPoint(element, x, y);
    element.style.pointerEvents = "";
    this.setSelection(caretAt(place?.offset ?? this.core.model.text.length), true, false);
  }

  blur(): void {
    this.core.settleSelection();
    if (this.region.readSelection()) this.element.ownerDocument.getSelection()?.removeAllRanges();
    this.element.blur();
  }

  #showRemoteCaret(): void {
    const { remoteSelection } = this.inputs;
    if (!remoteSelection) {
      this.#remoteCaret?.remove();
      this.#remoteCaret = null;
      return;
    }
    this.#remoteCaret ??= new RemoteCaret(this.element);
    this.#remoteCaret.moveTo(clampTextSelection(remoteSelection, this.core.model.text.length).end);
  }

  #listen(): void {
    const { element, core, input } = this;
    const { signal } = this.#end;
    const on = <Type extends keyof HTMLElementEventMap>(
      type: Type,
      handle: (event: HTMLElementEventMap[Type]) => void,
    ) => element.addEventListener(type, handle, { signal });

    on("beforeinput", (event) => input.beforeInput(event));
    on("input", (event) => input.handleEditorInput(event as InputEvent));
    on("compositionstart", () => input.compositionStart());
    on("compositionend", (event) => input.compositionEnd(event.data));
    on("keydown", (event) => this.#keyDown(event));
    on("paste", (event) => this.clipboard.paste(event));
    on("copy", (event) => this.clipboard.copy(event));
    on("cut", (event) => this.clipboard.copy(event));
    on("pointerdown", (event) => this.#press(event));
    on("click", (event) => {
      if (event.detail >= 3) this.#selectWithinLine();
    });
    on("dragstart", (event) => this.#drag.start(event));
    on("dragenter", (event) => this.#drag.over(event));
    on("dragover", (event) => this.#drag.over(event));
    on("dragleave", (event) => this.#drag.leave(event));
    on("drop", (event) => this.#drag.drop(event));
    on("dragend", () => this.#drag.endAttachmentDrag());
    on("focus", (event) => {
      this.region.takeFocus(core.selection);
      this.inputs.onFocus?.(event);
    });
    on("blur", (event) => this.inputs.onBlur?.(event));
    document.addEventListener("selectionchange", () => this.#followSelection(), { signal });
    document.addEventListener("pointerup", (event) => this.#release(event), { signal });
    document.addEventListener("pointercancel", () => this.#release(null), { signal });
    window.addEventListener("pagehide", () => this.#keepComposed(), { signal });
  }

  #followSelection(): void {
    const { core } = this;
    const previous = core.selection;
    if (!this.inputs.editable) return;
    const isInText = this.region.readSelection() !== null;
    if (!isInText) this.region.markSelection(null);
    // Without the focus only the editor itself moves it, by showing the selected text anew.
    if (!isInText || !this.region.isFocused) return;
    this.input.forgetAnnounced();
    core.followBrowserSelection();
    if (!isSuppressedMarkerCaret(core.model.text, core.selection, core.suppressed)) core.suppressed = null;
    if (!isSameSelection(previous, core.selection)) core.emitFormattingState();
  }

  /** Three clicks select a line with the line break behind it, and typing would pull the next line up. */
  #selectWithinLine(): void {
    const { text } = this.core.model;
    const { start, end } = this.core.currentSelection();
    const lastLine = lineStartAt(text, end);
    if (start < lastLine && end <= contentStartAt(this.core.model, end))
      this.setSelection({ start, end: lastLine - 1 });
  }

  #press(event: PointerEvent): void {
    const { core } = this;
    core.releaseSelection();
    this.inputs.onPointerDown?.(event);
    if (event.defaultPrevented) return;
    const atom = mediaAtomAround(event.target);
    this.#pressedText = atom ? null : event;
    if (!atom) return;
    // The focus stays in the text; only the keyboard gives it to what stands there.
    atom.removeAttribute("tabindex");
    setTimeout(() => core.region().markSelection(core.selection));
    this.#moveBehind(atom);
    this.inputs.onAttachmentActivate?.(atomId(atom));
  }

  #release(event: PointerEvent | null): void {
    const pressed = this.#pressedText;
    this.#pressedText = null;
    if (pressed && event) this.#leavePictureBehind([pressed, event]);
  }

  /**
   * Text beside a picture begins at the very place of a caret in front of the picture, and the browser takes that one:
   * who selects the text from its beginning would delete the picture with it.
   */
  #leavePictureBehind(places: readonly PointerEvent[]): void {
    const { model } = this.core;
    const selection = this.region.readSelection();
    if (!selection) return;
    const isBeside = (offset: number): boolean => {
      const picture = model.attachments.find(({ textOffset }) => textOffset === offset);
      const box = picture && findMediaAtom(this.element, picture.id)?.getBoundingClientRect();
      return places.some(
        ({ clientX, clientY }) =>
          box !== undefined && clientX > box.right && clientY > box.top && clientY < box.bottom,
      );
    };
    let { start } = selection;
    while (isBeside(start)) start++;
    if (start !== selection.start) this.setSelection({ start, end: Math.max(start, selection.end) });
  }

  /** The browser leaves its caret where it was: the next key has to find it at what was pressed. */
  #moveBehind(atom: HTMLElement): void {
    const { core } = this;
    const id = atomId(atom);
    const offset = core.model.attachments.find((attachment) => attachment.id === id)?.textOffset;
    if (offset === undefined) return;
    core.holdSelection(caretAt(offset + 1));
    core.typing.drop(core.model, core.selection);
  }

  /** Keys in the text, or on a picture that Tab went to: Enter presses it, and the others are the text's behind it. */
  #keyDown(event: KeyboardEvent): void {
    if (!this.inputs.editable) return;
    const atom = mediaAtomAround(event.target);
    if (atom) {
      if (event.key === "Tab" || MODIFIER_KEYS.has(event.key)) return;
      this.#moveBehind(atom);
      if (event.key === "Enter" || event.key === " ") {
        event.preventDefault();
        this.inputs.onAttachmentActivate?.(atomId(atom));
        return;
      }
      this.region.focus(this.core.selection);
    }
    handleRichTextKeyDown(event, this.core, this.input, this.commands);
  }
}
