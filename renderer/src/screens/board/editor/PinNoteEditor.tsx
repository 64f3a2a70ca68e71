import type { NoteColor, NuvrelNote, TextRun } from "@vantorel/protocol";
import {
  type CSSProperties,
  type KeyboardEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { letterOf } from "../../../controls/letterOf.js";
import {
  atomId,
  DrawingCanvas,
  type DrawingTool,
  mediaAtomAround,
  notePaper,
  noteTypography,
  RichTextEditor,
} from "../../../editors/index.js";
import { type MediaAccess, useAttachmentMedia } from "../../../media/index.js";
import { setColor } from "../../content/noteChanges.js";
import type { PinContentHost } from "../../content/PinContent.js";
import type { NoteEditingHost } from "../../note/NoteEditing.js";
import { goToPlace, takeKeptPlace, useKeptPlace } from "../../note/notePlace.js";
import { passStrayKey } from "../../note/passStrayKey.js";
import { useOpenNote } from "../../note/useOpenNote.js";
import { useToolPopup } from "../../tools/useToolPopup.js";
import type { NoteHistory } from "../../undo/noteHistory.js";
import { scalePinLayoutToWidth } from "../geometry/cardSize.js";
import type { InitialPlace } from "../state/boardState.js";
import { type PinEditorMode, type PinEditorPopup, PinEditorToolbar } from "./PinEditorToolbar.js";
import styles from "./PinNoteEditor.module.css";
import { useCaretInView } from "./useCaretInView.js";
import { useSettled } from "./useSettled.js";

export interface PinNoteEditorProps {
  code: string;
  mediaAuth: MediaAccess;
  spellCheck: boolean;
  /** As the board has it now. */
  note: NuvrelNote;
  /** Of the group that it belongs to. */
  groupId: string;
  /** What its text has of the one that stood there before, where comparing can't tell. */
  keptText: readonly TextRun[] | undefined;
  /** Former ids of pins, with the present ones. */
  renamedNotes: ReadonlyMap<string, string> | undefined;
  /** Of the card, in board units. */
  width: number;
  height: number;
  /** Screen pixels for each board unit. */
  zoom: number;
  initialPlace: InitialPlace | null;
  onInitialPlaceConsumed: () => void;
  onChange: NoteEditingHost["write"];
  deletedNotes: NoteEditingHost["deletedNotes"];
  /** What was done in the pin before it was opened. */
  readHistory: () => NoteHistory;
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
  const { code, mediaAuth } = props;
  const whole = useRef<HTMLDivElement>(null);
  const [mode, setMode] = useState<PinEditorMode>("actions");
  const [popup, setPopup] = useState<PinEditorPopup | null>(null);
  const toolPopup = useToolPopup();
  const [tool, setTool] = useState<DrawingTool>("select");
  const [isResizing, setResizing] = useState(false);
  const states = useAttachmentMedia(code, mediaAuth, note.attachments);
  const isSettled = useSettled(note.attachments, states);
  const open = useOpenNote({
    note,
    keptText: props.keptText,
    renamedNotes: props.renamedNotes,
    tool: mode === "draw" ? tool : null,
    undoes: "recorded",
    write: props.onChange,
    deletedNotes: props.deletedNotes,
    readHistory: props.readHistory,
    onSelect: () => setPopup(null),
    isHidden: !isSettled,
    content: {
      kind: "pinNote",
      code,
      access: mediaAuth,
      zoom,
      changeNote: props.changeNote,
      onResizingChange: setResizing,
    },
  });
  const { editor, content, editing } = open;

  const followCaret = useCaretInView(editor);
  const isAtKeyboard = useRef(false);

  const begin = useEffectEvent(() => {
    const kept = takeKeptPlace(note.id);
    const place = props.initialPlace;
    if (kept) goToPlace(open, kept);
    else if (place !== null && typeof place === "object") {
      const card = whole.current!.getBoundingClientRect();
      const scale = card.width / width;
      editor.current?.focusAtPoint(card.left + place.x * scale, card.top + place.y * scale);
      followCaret(); // the board may have come nearer
    } else editor.current?.focusAtEnd();
    if (typeof place === "string") content.selectAttachment(place);
    if (place !== null) props.onInitialPlaceConsumed();
  });
  useEffect(() => begin(), []);
  useKeptPlace(open, props.groupId);

  const contentHeight = useRef(0);
  const reportContentHeight = () => {
    if (!isResizing && contentHeight.current > 0) props.onContentHeightChange(contentHeight.current);
  };
  const keepContentHeight = useEffectEvent(reportContentHeight);
  // The board takes a height for one version of the note only: without it the card would jump at each letter.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each version counts.
  useLayoutEffect(() => keepContentHeight(), [note, isResizing]);

  const focusSoon = () => requestAnimationFrame(() => editor.current?.focus());
  const clearPinNote = () => {
    editing.clear();
    setPopup(null);
    focusSoon();
  };
  const chooseColor = (color: NoteColor) => {
    editing.change(setColor(color));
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
      open.dropDrawings();
    }
    setMode(next);
  };

  // The button that was pressed may be gone with the popup or the former tools, but the keys are still the pin's.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each popup has buttons of its own.
  useEffect(() => {
    if (document.activeElement !== document.body) return;
    if (mode === "draw") whole.current!.focus({ preventScroll: true });
    else editor.current?.focus();
  }, [mode, popup, toolPopup.isOpen]);

  /** Keys that mean the pin as a whole come before those of its text. */
  const handlePinNoteEditorKeyDownCapture = (event: KeyboardEvent) => {
    const { ctrlKey, metaKey, shiftKey, altKey } = event;
    const key = letterOf(event);
    const isCommand = (ctrlKey || metaKey) && !altKey;
    const find = () => {
      if (key === "escape" && event.nativeEvent.isComposing) return null;
      if (key === "escape" && open.isDrawingSelected) return open.dropDrawings;
      if (isCommand && key === "z") return shiftKey ? open.redo : open.undo;
      if (isCommand && key === "y") return open.redo;
      if (key !== "escape") return null;
      if (popup)
        return () => {
          setPopup(null);
          focusSoon();
        };
      if (toolPopup.isOpen) return toolPopup.close;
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
      onKeyDown={({ nativeEvent }) =>
        passStrayKey(nativeEvent, open.tool, () => {
          if (mode === "draw") flushSync(leaveMode);
          editor.current?.focus();
        })
      }
      onPointerDownCapture={() => {
        isAtKeyboard.current = false;
      }}
      onContextMenu={(event) => {
        const atom = mediaAtomAround(event.target);
        if (!atom) return;
        event.preventDefault();
        open.text.onAttachmentActivate(atomId(atom));
      }}
    >
      <section
        ref={open.paper}
        className={styles.paper}
        style={notePaper(note.color)}
        data-settled={isSettled || undefined}
      >
        <RichTextEditor
          key={open.refusals}
          {...open.text}
          mediaStates={states}
          surfaceWidth={width}
          editable={!open.isDrawing}
          spellCheck={props.spellCheck}
          ariaLabel="Edit saved pin"
          className={styles.text}
          style={noteTypography(width)}
          onChange={(...change) => {
            open.text.onChange(...change);
            followCaret();
          }}
          // Whoever points at a place sees it.
          onSelectionChange={() => isAtKeyboard.current && followCaret()}
          onScroll={content.measureMediaFrame}
          onScrollMetricsChange={({ content: height }) => {
            contentHeight.current = height;
            reportContentHeight();
          }}
        />
        <DrawingCanvas
          {...open.canvas}
          layout={scalePinLayoutToWidth(note, width)}
          selectionEdgePadding={0}
          allowVerticalContentGrowth={false}
          getMaximumScrollY={() => 0}
        />
        {content.layer}
      </section>
      <PinEditorToolbar
        mode={mode}
        popup={popup}
        toolPopup={toolPopup.props}
        open={open}
        zoom={zoom}
        tool={tool}
        onPopupChange={setPopup}
        onEnterMode={enterMode}
        onLeaveMode={leaveMode}
        onToolChange={setTool}
        onColorChange={chooseColor}
        onClear={clearPinNote}
        onDuplicate={props.onDuplicate}
        onBringToFront={props.onBringToFront}
        onSendToBack={props.onSendToBack}
        onDelete={props.onDelete}
      />
    </div>
  );
}
