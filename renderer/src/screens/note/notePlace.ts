import type { NuvrelNote, TextSelection } from "@vantorel/protocol";
import { leavingMapping, mapGroupDocumentImportedId } from "@vantorel/protocol/group";
import { useEffect, useEffectEvent } from "react";
import { type RichTextEditorHandle, remapSelectionAcrossEdit } from "../../editors/index.js";
import { keepSessionRecord, readSessionRecord } from "../../storage/sessionRecord.js";
import { OPEN_NOTE_KEY } from "../../storage/storageKeys.js";
import type { OpenNote } from "./useOpenNote.js";

/** Where the user is in the text of a note. */
export interface NotePlace {
  readonly text: string;
  readonly selection: TextSelection;
  readonly scrollTop: number;
}

export const readPlace = (editor: RichTextEditorHandle): NotePlace => ({
  text: editor.getText(),
  selection: editor.getSelection(),
  scrollTop: editor.getScrollTop(),
});

/** Leads there, wherever that is in the text by now. */
export function goToPlace(
  { note, editor }: Pick<OpenNote, "note" | "editor">,
  { text, selection, scrollTop }: NotePlace,
): void {
  editor.current?.setSelection(remapSelectionAcrossEdit(text, note.text, selection), true, false);
  // A note that is only so long because of its drawings isn't yet.
  requestAnimationFrame(() => editor.current?.setScrollTop(scrollTop));
}

interface KeptPlace extends NotePlace {
  /** A desktop that has left its group has the note under another id. */
  readonly noteIds: readonly string[];
}

/** The page is loaded anew when the window moves to another room, and whoever was writing in a note goes on there. */
export function useKeptPlace({ note, editor }: Pick<OpenNote, "note" | "editor">, groupId: string): void {
  const keep = useEffectEvent(() => {
    if (!editor.current) return;
    const noteIds = [note.id, mapGroupDocumentImportedId(leavingMapping(groupId), note.id)];
    const place: KeptPlace = { noteIds, ...readPlace(editor.current) };
    keepSessionRecord(OPEN_NOTE_KEY, JSON.stringify(place));
  });
  useEffect(() => {
    const leave = () => keep();
    window.addEventListener("pagehide", leave);
    return () => window.removeEventListener("pagehide", leave);
  }, []);
}

function readKeptPlace(): KeptPlace | null {
  const record = readSessionRecord(OPEN_NOTE_KEY);
  return record === null ? null : JSON.parse(record);
}

/** The one of these notes that was open before the page was loaded anew. */
export function findKeptNote(notes: readonly NuvrelNote[]): NuvrelNote | undefined {
  const place = readKeptPlace();
  return notes.find(({ id }) => place?.noteIds.includes(id));
}

/** The user's place in this note before the page was loaded anew. It is given once: after that, he has gone on. */
export function takeKeptPlace(noteId: string): NotePlace | null {
  const place = readKeptPlace();
  keepSessionRecord(OPEN_NOTE_KEY, null);
  return place?.noteIds.includes(noteId) ? place : null;
}
