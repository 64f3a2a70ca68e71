import type { Attachment, RichTextAlignment, TextSelection, UnplacedAttachment } from "@vantorel/protocol";
import {
  type CSSProperties,
  type Ref,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
} from "react";
import { Notice, useNotice } from "../../controls/Notice.js";
import type { ToggledMark } from "./EditorCommands.js";
import { EditorController, type EditorInputs } from "./EditorController.js";
import { type MediaStates, NO_MEDIA_STATES } from "./media.js";
import { firstLinesOf } from "./model/lineLimit.js";
import { TEXT_LIMIT_NOTICE } from "./model/textLimit.js";
import { caretRectAt } from "./view/caretRect.js";
import { findMediaAtom } from "./view/mediaAtom.js";
import viewStyles from "./view/RichTextView.module.css";

/** What a host does with an editor beside showing a note in it. */
export interface RichTextEditorHandle {
  showTextLimit(): void;
  focus(): void;
  blur(): void;
  isFocused(): boolean;
  /** Where the caret shows, in window coordinates. */
  getCaretRect(): Pick<DOMRect, "left" | "top" | "width" | "height">;
  /** The text as it is now; the host's note may be a moment behind. */
  getText(): string;
  getSelection(): TextSelection;
  setSelection(selection: TextSelection, focus?: boolean, notify?: boolean): void;
  /** The user goes on there: the place gets the focus and comes into view, if it isn't at `scrollTop` already. */
  goOnAt(selection: TextSelection, scrollTop: number): void;
  /** What is typed next has no formatting; the text stays as it is. */
  resetFormatting(): void;
  focusAtEnd(): void;
  /** As a press there would, also while the text takes none. */
  focusAtPoint(x: number, y: number): void;
  insertText(text: string): void;
  insertTextAt(text: string, selection: TextSelection): void;
  /** Pastes the clipboard's text. What was copied in a note comes back whole, with its pictures and formatting. */
  pasteText(text: string, selection: TextSelection): void;
  insertAttachment(attachment: UnplacedAttachment, selection?: TextSelection): void;
  removeAttachment(attachmentId: string): void;
  getAttachmentRect(attachmentId: string): DOMRect | null;
  /** Shows an image at a share of the text's width without changing the note. */
  previewAttachmentDisplayWidth(attachmentId: string, width: number): DOMRect | null;
  commitAttachmentDisplayWidth(attachmentId: string, width: number): void;
  getScrollTop(): number;
  setScrollTop(pixels: number): void;
  toggleMark(mark: ToggledMark): void;
  setScale(scale: number, focus?: boolean): void;
  setColor(color: string | null): void;
  toggleBullet(): void;
  toggleNumbered(): void;
  setAlignment(alignment: RichTextAlignment): void;
}

export interface RichTextEditorProps
  extends Omit<
    EditorInputs,
    "attachments" | "mediaStates" | "surfaceWidth" | "contentMinHeight" | "showNotice"
  > {
  ref?: Ref<RichTextEditorHandle>;
  attachments?: readonly Attachment[] | undefined;
  mediaStates?: MediaStates | undefined;
  /** Pixels; the content is at least this tall. */
  contentMinHeight?: number | undefined;
  /** Pixels against which the widths of images count; the region's own width when absent. */
  surfaceWidth?: number | undefined;
  spellCheck?: boolean | undefined;
  ariaLabel?: string | undefined;
  className?: string | undefined;
  style?: CSSProperties | undefined;
}

const NO_ATTACHMENTS: readonly Attachment[] = [];

/**
 * The text surface of a pin. The host owns the note and hears of every change through `onChange`. Of a note from elsewhere with
 * more lines than a window can show, one sees the beginning, and nobody can write in it: the rest would be lost. Unless all
 * of it is blank: then nothing would be.
 */
export function RichTextEditor({ ref, ...props }: RichTextEditorProps) {
  const text = useMemo(() => firstLinesOf(props.text), [props.text]);
  return text.length === props.text.length || props.text.trim() === "" ? (
    <TextSurface {...props} text={text} ref={ref} />
  ) : (
    <TextSurface {...props} text={text} editable={false} onChange={() => {}} />
  );
}

function TextSurface({
  ref,
  spellCheck = true,
  ariaLabel = "Live pin",
  className = "",
  style,
  ...props
}: RichTextEditorProps) {
  const element = useRef<HTMLDivElement>(null);
  const controller = useRef<EditorController | null>(null);
  const { notice, showNotice } = useNotice();
  const noticeId = useId();
  const inputs: EditorInputs = {
    ...props,
    attachments: props.attachments ?? NO_ATTACHMENTS,
    mediaStates: props.mediaStates ?? NO_MEDIA_STATES,
    surfaceWidth: props.surfaceWidth,
    contentMinHeight: props.contentMinHeight ?? 0,
    showNotice,
  };
  const firstInputs = useRef(inputs);

  useLayoutEffect(() => {
    const created = new EditorController(element.current!, firstInputs.current);
    controller.current = created;
    return () => created.close();
  }, []);
  useLayoutEffect(() => {
    firstInputs.current = inputs;
    controller.current!.update(inputs);
  });
  useImperativeHandle(ref, () => createHandle(() => controller.current!, showNotice), [showNotice]);

  const minimum = `${Math.max(0, inputs.contentMinHeight)}px`;
  return (
    <>
      {/* biome-ignore lint/a11y/useSemanticElements: a text area can't hold formatted text. */}
      <div
        ref={element}
        tabIndex={props.editable ? 0 : undefined}
        role="textbox"
        aria-multiline="true"
        aria-label={ariaLabel}
        aria-readonly={!props.editable}
        aria-describedby={notice ? noticeId : undefined}
        contentEditable={props.editable ? "plaintext-only" : false}
        suppressContentEditableWarning
        spellCheck={spellCheck}
        autoCorrect={spellCheck ? "on" : "off"}
        className={`${viewStyles.region} ${className}`}
        style={{ ...style, "--rich-text-content-min-height": minimum } as CSSProperties}
      />
      {props.editable && <Notice id={noticeId} text={notice} />}
    </>
  );
}

function createHandle(
  editor: () => EditorController,
  showNotice: (text: string) => void,
): RichTextEditorHandle {
  return {
    showTextLimit: () => showNotice(TEXT_LIMIT_NOTICE),
    focus: () => editor().region.focus(editor().core.selection),
    blur: () => editor().blur(),
    isFocused: () => editor().region.isFocused,
    getCaretRect: () => caretRectAt(editor().element, editor().getSelection().end),
    getText: () => editor().core.model.text,
    getSelection: () => editor().getSelection(),
    setSelection: (selection, focus, notify) => editor().setSelection(selection, focus, notify),
    goOnAt: (selection, scrollTop) => editor().goOnAt(selection, scrollTop),
    resetFormatting: () => editor().commands.resetFormatting(),
    focusAtEnd: () => editor().focusAtEnd(),
    focusAtPoint: (x, y) => editor().focusAtPoint(x, y),
    insertText: (text) => editor().input.insertTextAtSelection(text),
    insertTextAt: (text, selection) => editor().input.insertTextAtSelection(text, selection),
    pasteText: (text, selection) => editor().clipboard.pasteText(text, selection),
    insertAttachment: (attachment, selection) => editor().commands.insertAttachment(attachment, selection),
    removeAttachment: (id) => editor().commands.removeAttachment(id),
    getAttachmentRect: (id) => findMediaAtom(editor().element, id)?.getBoundingClientRect() ?? null,
    previewAttachmentDisplayWidth: (id, width) => editor().commands.previewAttachmentDisplayWidth(id, width),
    commitAttachmentDisplayWidth: (id, width) => editor().commands.commitAttachmentDisplayWidth(id, width),
    getScrollTop: () => editor().element.scrollTop,
    setScrollTop: (pixels) => editor().region.scrollTo(pixels),
    toggleMark: (mark) => editor().commands.toggleMark(mark),
    setScale: (scale, focus) => editor().commands.setScale(scale, focus),
    setColor: (color) => editor().commands.setColor(color),
    toggleBullet: () => editor().commands.toggleList("bullet"),
    toggleNumbered: () => editor().commands.toggleList("numbered"),
    setAlignment: (alignment) => editor().commands.setAlignment(alignment),
  };
}
