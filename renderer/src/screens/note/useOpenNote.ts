import { caretAt, type NuvrelNote, type TextRun, type TextSelection } from "@vantorel/protocol";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import {
  DEFAULT_FORMATTING_STATE,
  type DrawingCanvasProps,
  type DrawingTool,
  type FormattingState,
  type RichTextEditorHandle,
  type RichTextEditorProps,
} from "../../editors/index.js";
import { setDrawings, setImageWidth, setText } from "../content/noteChanges.js";
import type { PinContentHost } from "../content/PinContent.js";
import { placeAttachments } from "../content/placeAttachments.js";
import { usePinContent } from "../content/usePinContent.js";
import { canvasSettingsOf, FIRST_DRAWING_SETTINGS } from "../tools/drawingSettings.js";
import type { NoteHistory, UndoableChanges } from "../undo/noteHistory.js";
import { NoteEditing, type NoteEditingHost } from "./NoteEditing.js";
import { useRefusals } from "./useRefusals.js";

/** What a window gives to the note that is open in it. */
export interface OpenNoteHost {
  note: NuvrelNote;
  /** What its text has of the one that stood there before, where comparing can't tell. */
  keptText: readonly TextRun[] | undefined;
  /** Former ids of notes, with the present ones. */
  renamedNotes: ReadonlyMap<string, string> | undefined;
  /** The drawing tool that is out; null while one writes. */
  tool: DrawingTool | null;
  /** What an undo takes back; everything when absent. */
  undoes?: UndoableChanges | undefined;
  write: NoteEditingHost["write"];
  deletedNotes: NoteEditingHost["deletedNotes"];
  /** What was done on the screen before. */
  former?: NoteEditing | undefined;
  /** What was done in the note before it was opened. */
  readHistory?: () => NoteHistory;
  /** An attachment or a drawing was selected. It has a menu of its own, which needs the place of others. */
  onSelect: () => void;
  content: Omit<PinContentHost, "note" | "editor" | "paper" | "isHidden" | "onResize">;
  /** Hides the frame of the selected attachment. */
  isHidden?: boolean;
}

export type OpenNote = ReturnType<typeof useOpenNote>;

/** A note that is written and drawn in, in either window: its text, its drawings, what it holds, and the way back. */
export function useOpenNote({ note, keptText, renamedNotes, tool, undoes, ...host }: OpenNoteHost) {
  const editor = useRef<RichTextEditorHandle>(null);
  const paper = useRef<HTMLElement>(null);
  const [refusals, dropRefused] = useRefusals(editor);
  const latest = useRef<NoteEditingHost>(null!);
  latest.current = {
    write: host.write,
    deletedNotes: host.deletedNotes,
    showTextLimit: () => editor.current?.showTextLimit(),
    dropRefused,
  };
  const [editing] = useState(
    () => new NoteEditing(note, () => latest.current, host.former, host.readHistory?.()),
  );
  useLayoutEffect(
    () => editing.receive(note, keptText, renamedNotes),
    [editing, note, keptText, renamedNotes],
  );
  // Earlier versions kept attachments beside the text, where the first letter would lose them.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each version may come from one of those
  useEffect(() => void editing.change(placeAttachments, null), [editing, note]);

  const [formatting, setFormatting] = useState<FormattingState>(DEFAULT_FORMATTING_STATE);
  const [drawing, setDrawing] = useState(FIRST_DRAWING_SETTINGS);
  const [isDrawingSelected, setDrawingSelected] = useState(false);
  const [deselectSignal, setDeselectSignal] = useState(0);
  const dropDrawings = () => {
    setDeselectSignal((signal) => signal + 1);
    setDrawingSelected(false);
  };
  const isDrawing = tool !== null;
  useLayoutEffect(() => {
    const text = editor.current;
    // Who has drawn no longer thinks of the words that were selected before: the next letter would replace them.
    if (isDrawing && text) text.setSelection(caretAt(text.getSelection().end), false, false);
  }, [isDrawing]);
  const content = usePinContent({
    ...host.content,
    note,
    editor,
    paper,
    isHidden: isDrawing || isDrawingSelected || host.isHidden === true,
    onResize: (id, width) => editing.change(setImageWidth(id, width)),
  });

  const goOnAt = (selection: TextSelection | null) => {
    // The note hasn't changed on the screen yet.
    const scrollTop = editor.current?.getScrollTop() ?? 0;
    if (selection && !isDrawing) requestAnimationFrame(() => editor.current?.goOnAt(selection, scrollTop));
  };

  return {
    note,
    editing,
    editor,
    paper,
    content,
    /** Raised when a change was refused: as its key, it has the text editor begin anew without that. */
    refusals,
    formatting,
    drawing,
    setDrawing,
    tool,
    isDrawing,
    isDrawingSelected,
    dropDrawings,
    canUndo: editing.canUndo(undoes),
    undo: () => goOnAt(editing.undo(undoes)),
    redo: () => goOnAt(editing.redo()),
    text: {
      ref: editor,
      text: note.text,
      richText: note.richText,
      attachments: note.attachments,
      keptText,
      onChange(text, richText, attachments, selectionAfter, selectionBefore) {
        const record = { kind: "editing", selectionBefore, selectionAfter } as const;
        editing.change(setText(text, richText, attachments), record);
      },
      onToolbarStateChange: setFormatting,
      onAttachmentActivate(id) {
        host.onSelect();
        dropDrawings();
        content.selectAttachment(id);
      },
      onAttachmentDragChange: content.setAttachmentDragging,
      onFilesInsert: content.insertAttachmentFiles,
    } satisfies Partial<RichTextEditorProps>,
    canvas: {
      active: isDrawing || isDrawingSelected,
      passiveSelectable: true,
      ...canvasSettingsOf(drawing, tool ?? "select"),
      drawings: note.drawings,
      deselectSignal,
      onSelectionChange(hasSelection) {
        setDrawingSelected(hasSelection);
        if (!hasSelection) return;
        host.onSelect();
        content.selectAttachment(null);
      },
      onBeginChange: () => editing.beginDrawing(),
      onChange(drawings, previous) {
        editing.change(setDrawings(drawings, previous), "continued");
      },
    } satisfies Partial<DrawingCanvasProps>,
  };
}
