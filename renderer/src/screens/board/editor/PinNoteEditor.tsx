import type { NoteColor, NuvrelNote, TextRun, TextSelection } from "@vantorel/protocol";
import {
  type CSSProperties,
  type KeyboardEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { letterOf } from "../../../controls/letterOf.js";
import {
  atomId,
  DEFAULT_FORMATTING_STATE,
  DrawingCanvas,
  type DrawingTool,
  type FormattingState,
  mediaAtomAround,
  notePaper,
  noteTypography,
  RichTextEditor,
  type RichTextEditorHandle,
} from "../../../editors/index.js";
import { type MediaAccess, useAttachmentMedia } from "../../../media/index.js";
import { clearDrawings, clearNote, setDrawings, setImageWidth, setText } from "../../content/noteChanges.js";
import type { PinContentHost } from "../../content/PinContent.js";
import { placeAttachments } from "../../content/placeAttachments.js";
import { usePinContent } from "../../content/usePinContent.js";
import { useRefusals } from "../../content/useRefusals.js";
import { canvasSettingsOf, FIRST_DRAWING_SETTINGS } from "../../tools/drawingSettings.js";
import { scalePinLayoutToWidth } from "../geometry/cardSize.js";
import { type PinEditorMode, type PinEditorPopup, PinEditorToolbar } from "./PinEditorToolbar.js";
import { PinNoteEditing, type PinNoteHost } from "./PinNoteEditing.js";
import styles from "./PinNoteEditor.module.css";
import { useCaretInView } from "./useCaretInView.js";
import { useSettled } from "./useSettled.js";

export interface PinNoteEditorProps {
  code: string;
  mediaAuth: MediaAccess;
  spellCheck: boolean;
  /** As the board has it now. */
  note: NuvrelNote;
  /** What its text has of the one that stood there before, where comparing can't tell. */
  keptText: readonly TextRun[] | undefined;
  /** Of the card, in board units. */
  width: number;
  height: number;
  /** Screen pixels for each board unit. */
  zoom: number;
  initialSelectedAttachmentId: string | null;
  onInitialAttachmentConsumed: () => void;
  onChange: PinNoteHost["onChange"];
  /** Changes a pin that may be closed by now. */
  changeNote: PinContentHost["changeNote"];
  onDelete: () => void;
  onDuplicate: () => void;
  onBringToFront: () => void;
  onSendToBack: () => void;
  /** Board units that the text needs. */
  onContentHeightChange: (height: number) => void;
}

/** Edits a saved pin where it lies, with the tools of the live note below its card. */
export function PinNoteEditor({ note, width, height, zoom, ...props }: PinNoteEditorProps) {
  const { code, mediaAuth, keptText } = props;
  const editor = useRef<RichTextEditorHandle>(null);
  const paper = useRef<HTMLElement>(null);
  const whole = useRef<HTMLDivElement>(null);
  const host = useRef<PinNoteHost>(null!);
  const [refusals, dropRefused] = useRefusals(editor);
  host.current = {
    onChange: props.onChange,
    showTextLimit: () => editor.current?.showTextLimit(),
    dropRefused,
  };
  const [editing] = useState(() => new PinNoteEditing(note, () => host.current));
  useLayoutEffect(() => editing.receive(note, keptText), [editing, note, keptText]);

  const [mode, setMode] = useState<PinEditorMode>("actions");
  const [popup, setPopup] = useState<PinEditorPopup | null>(null);
  const [formatting, setFormatting] = useState<FormattingState>(DEFAULT_FORMATTING_STATE);
  const [tool, setTool] = useState<DrawingTool>("select");
  const [drawing, setDrawing] = useState(FIRST_DRAWING_SETTINGS);
  const [isDrawingSelected, setDrawingSelected] = useState(false);
  const [deselectSignal, setDeselectSignal] = useState(0);
  const [isResizing, setResizing] = useState(false);
  const dropDrawings = () => {
    setDeselectSignal((signal) => signal + 1);
    setDrawingSelected(false);
  };

  const states = useAttachmentMedia(code, mediaAuth, note.attachments);
  const isSettled = useSettled(note.attachments, states);
  const isDrawing = mode === "draw";
  const content = usePinContent({
    kind: "pinNote",
    code,
    access: mediaAuth,
    note,
    editor,
    paper,
    zoom,
    isHidden: isDrawing || isDrawingSelected || !isSettled,
    changeNote: props.changeNote,
    onResize: (id, share) => editing.applyPinNoteChange(setImageWidth(id, share)),
    onResizingChange: setResizing,
  });
  const selectAttachment = (id: string) => {
    dropDrawings();
    content.selectAttachment(id);
  };

  const followCaret = useCaretInView(editor);
  const isAtKeyboard = useRef(false);

  const begin = useEffectEvent(() => {
    // Earlier versions kept attachments beside the text, where the first letter would lose them.
    editing.applyPinNoteChange(placeAttachments, null);
    editor.current?.focusAtEnd();
    if (props.initialSelectedAttachmentId === null) return;
    content.selectAttachment(props.initialSelectedAttachmentId);
    props.onInitialAttachmentConsumed();
  });
  useEffect(() => begin(), []);

  const contentHeight = useRef(0);
  const reportContentHeight = () => {
    if (!isResizing && contentHeight.current > 0) props.onContentHeightChange(contentHeight.current);
  };
  const keepContentHeight = useEffectEvent(reportContentHeight);
  // The board takes a height for one version of the note only: without it the card would jump at each letter.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each version counts.
  useLayoutEffect(() => keepContentHeight(), [note, isResizing]);

  const focusSoon = () => requestAnimationFrame(() => editor.current?.focus());
  const goOnAt = (selection: TextSelection | null) => {
    // The note hasn't changed on the screen yet.
    const scrollTop = editor.current?.getScrollTop() ?? 0;
    if (selection && !isDrawing) requestAnimationFrame(() => editor.current?.goOnAt(selection, scrollTop));
  };
  const undo = () => goOnAt(editing.undoPinNoteChange());
  const clearPinNote = () => {
    editing.applyPinNoteChange(clearNote);
    setPopup(null);
    focusSoon();
  };
  const setColor = (color: NoteColor) => {
    editing.applyPinNoteChange((current) =>
      (current.color ?? "default") === color ? current : { ...current, color },
    );
    setPopup(null);
  };
  const leaveMode = () => {
    setTool("select");
    setMode("actions");
    focusSoon();
  };
  const enterMode = (next: PinEditorMode) => {
    setPopup(null);
    content.selectAttachment(null);
    if (next === "draw") {
      setTool("pen");
      dropDrawings();
      whole.current!.focus({ preventScroll: true }); // the keys are still the pin's
    }
    setMode(next);
  };

  /** Keys that mean the pin as a whole come before those of its text. */
  const handlePinNoteEditorKeyDownCapture = (event: KeyboardEvent) => {
    const { ctrlKey, metaKey, shiftKey, altKey } = event;
    const key = letterOf(event);
    const isCommand = (ctrlKey || metaKey) && !altKey;
    const find = () => {
      if (key === "escape" && event.nativeEvent.isComposing) return null;
      if (key === "escape" && isDrawingSelected) return dropDrawings;
      if (isCommand && key === "z") return shiftKey ? () => goOnAt(editing.redoPinNoteChange()) : undo;
      if (isCommand && key === "y") return () => goOnAt(editing.redoPinNoteChange());
      if (key !== "escape") return null;
      if (popup)
        return () => {
          setPopup(null);
          focusSoon();
        };
      return mode === "actions" ? null : leaveMode;
    };
    const action = find();
    if (!action) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys and presses of what is in it
    <div
      ref={whole}
      tabIndex={-1}
      className={styles.editor}
      style={{ width, height, "--unit": 1 / zoom } as CSSProperties}
      data-card-tool
      onKeyDownCapture={(event) => {
        isAtKeyboard.current = true;
        handlePinNoteEditorKeyDownCapture(event);
      }}
      onPointerDownCapture={() => {
        isAtKeyboard.current = false;
      }}
      onContextMenu={(event) => {
        const atom = mediaAtomAround(event.target);
        if (!atom) return;
        event.preventDefault();
        selectAttachment(atomId(atom));
      }}
    >
      <section
        ref={paper}
        className={styles.paper}
        style={notePaper(note.color)}
        data-settled={isSettled || undefined}
      >
        <RichTextEditor
          key={refusals}
          ref={editor}
          text={note.text}
          richText={note.richText}
          attachments={note.attachments}
          keptText={keptText}
          mediaStates={states}
          surfaceWidth={width}
          editable={!isDrawing}
          spellCheck={props.spellCheck}
          ariaLabel="Edit saved pin"
          className={styles.text}
          style={noteTypography(width)}
          onChange={(next, richText, attachments, selectionAfter, selectionBefore) => {
            editing.applyPinNoteChange(setText(next, richText, attachments), {
              kind: "editing",
              selectionBefore,
              selectionAfter,
            });
            followCaret();
          }}
          // Whoever points at a place sees it.
          onSelectionChange={() => isAtKeyboard.current && followCaret()}
          onToolbarStateChange={setFormatting}
          onAttachmentActivate={selectAttachment}
          onAttachmentDragChange={content.setAttachmentDragging}
          onFilesInsert={content.insertAttachmentFiles}
          onScroll={content.measureMediaFrame}
          onScrollMetricsChange={({ content: height }) => {
            contentHeight.current = height;
            reportContentHeight();
          }}
        />
        <DrawingCanvas
          active={isDrawing || isDrawingSelected}
          passiveSelectable
          {...canvasSettingsOf(drawing, isDrawing ? tool : "select")}
          drawings={note.drawings}
          layout={scalePinLayoutToWidth(note, width)}
          selectionEdgePadding={0}
          allowVerticalContentGrowth={false}
          deselectSignal={deselectSignal}
          getMaximumScrollY={() => 0}
          onSelectionChange={(hasSelection) => {
            setDrawingSelected(hasSelection);
            if (hasSelection) content.selectAttachment(null);
          }}
          onBeginChange={() => editing.beginDrawing()}
          onChange={(drawings, previous) =>
            editing.applyPinNoteChange(setDrawings(drawings, previous), "continued")
          }
        />
        {content.layer}
      </section>
      <PinEditorToolbar
        mode={mode}
        popup={popup}
        note={note}
        zoom={zoom}
        editor={editor}
        formatting={formatting}
        tool={tool}
        drawing={drawing}
        canUndo={editing.canUndo}
        onPopupChange={setPopup}
        onEnterMode={enterMode}
        onLeaveMode={leaveMode}
        onToolChange={setTool}
        onDrawingSettingsChange={setDrawing}
        onUndo={undo}
        onColorChange={setColor}
        onPaste={() => void content.pasteIntoPin()}
        onAddMedia={content.openMediaPicker}
        onClearDrawings={() => editing.applyPinNoteChange(clearDrawings)}
        onClear={clearPinNote}
        onDuplicate={props.onDuplicate}
        onBringToFront={props.onBringToFront}
        onSendToBack={props.onSendToBack}
        onDelete={props.onDelete}
      />
    </div>
  );
}
