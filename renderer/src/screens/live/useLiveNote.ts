/*
 * Connects the text and drawing editors of the open note to the shared document. The handlers
 * returned here report what the user does and inform the caret hooks before they pass a change on
 * to `useOpenNote`. That hook is given `write` and `changeNote`, through which changes reach the
 * document by way of `edits`. The note's layout and the state of its media are worked out from the
 * same document on each render.
 */
import { createNoteLayout } from "@vantorel/protocol";
import { useElementSize } from "../../controls/useElementSize.js";
import type { DrawingCanvasProps, DrawingTool, RichTextEditorProps } from "../../editors/index.js";
import { CHANGE_TOO_LARGE } from "../../sync/session/desktopSyncSession.js";
import { changeDeletedNote } from "../content/changeDeletedNote.js";
import { useOpenNote } from "../note/useOpenNote.js";
import type { LivePinEditorProps } from "./LivePinEditorProps.js";
import { createDocumentEdits } from "./note/createDocumentEdits.js";
import { useEditingReports } from "./useEditingReports.js";
import { endUploads, useNoteMedia } from "./useNoteMedia.js";
import { useRemoteCaret } from "./useRemoteCaret.js";
import { useWaitingCaret } from "./useWaitingCaret.js";

/** Pixels of the note before it is laid out. */
const FIRST_SIZE = { width: 420, height: 354 };

export type LiveNote = ReturnType<typeof useLiveNote>;

/** The open note of the main window: what is done to it goes into the document, and other devices see who writes where. */
export function useLiveNote(
  props: LivePinEditorProps,
  tool: DrawingTool | null,
  showError: (sentence: string) => void,
  onSelect: () => void,
) {
  const { code, clientId, deviceId, document, devices, renamedNotes, deletedNotes } = props;
  const { onDocumentChange: setDocument } = props;
  const note = document.active;
  const isDrawing = tool !== null;
  const access = { clientId, assetToken: props.assetToken };
  const keptText = props.keptTexts?.get(note.id);
  const edits = createDocumentEdits(setDocument, () => showError(CHANGE_TOO_LARGE));
  const open = useOpenNote({
    note,
    keptText,
    renamedNotes,
    tool,
    undoes: isDrawing ? "drawing" : undefined,
    former: props.left.current?.editing,
    // `layout` is declared further down, so this may only be called once the render has got past
    // that line; called by `useOpenNote` while it renders, it would throw.
    write: (next, previous) => edits.write(next, previous, { clientId, isSuspended: isDrawing, layout }),
    deletedNotes,
    onSelect,
    content: {
      kind: "livePin",
      code,
      access,
      uploadingDeviceId: deviceId,
      // A change may come under an id that the note has since given up, so the new one is looked
      // up first. If `edits` returns null or undefined for that id, the change goes to the deleted
      // notes.
      changeNote(formerId, change) {
        const noteId = renamedNotes?.get(formerId) ?? formerId;
        return edits.changeNote(noteId, change) ?? changeDeletedNote(deletedNotes, noteId, change);
      },
      onUploadEnd: (attachment) => setDocument((current) => endUploads(current, deviceId, [attachment])),
      showError,
    },
  });
  const { editor } = open;
  const size = useElementSize(open.paper) ?? FIRST_SIZE;
  // The note's own layout wins over the measured paper. A note without one is laid out for 420 by
  // 354 until the paper has a size.
  const layout = note.layout ?? createNoteLayout(size.width, size.height);
  const reports = useEditingReports(props.onEditingChange);
  const remoteCaret = useRemoteCaret(devices, note);
  const endWaiting = useWaitingCaret(editor, note, keptText);
  const mediaStates = useNoteMedia({ code, access, deviceId, devices, document, setDocument });

  return {
    ...open,
    size,
    /** The note's own, or that of the paper. */
    layout,
    reports,
    text: {
      ...open.text,
      mediaStates,
      remoteSelection: remoteCaret.selection,
      onChange(text, richText, attachments, selectionAfter, selectionBefore) {
        // This comes before the new text is rendered: `useWaitingCaret` would otherwise still
        // count the user as waiting and could move the caret to the end.
        endWaiting();
        reports.writing(selectionAfter, note.id);
        // `useRemoteCaret` compares the next text with this one to tell own letters from those of
        // others, so it has to know it before the change is passed on.
        remoteCaret.noteOwnText(text);
        open.text.onChange(text, richText, attachments, selectionAfter, selectionBefore);
      },
      onSelectionChange(selection, isCarried) {
        // Who only reads would seem to write behind everybody else.
        if (!isCarried && editor.current?.isFocused()) reports.caretMoved(selection, note.id);
      },
      onBlur: () => reports.stop(),
    } satisfies Partial<RichTextEditorProps>,
    canvas: {
      ...open.canvas,
      onChange(drawings, previous) {
        // A drawing has no caret, so neither a selection nor a note id is given.
        reports.writing();
        open.canvas.onChange(drawings, previous);
      },
    } satisfies Partial<DrawingCanvasProps>,
  };
}
