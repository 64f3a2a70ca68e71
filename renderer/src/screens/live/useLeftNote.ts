import { type RefObject, useEffectEvent, useLayoutEffect } from "react";
import type { NoteEditing } from "../note/NoteEditing.js";
import { goToPlace, type NotePlace, readPlace, takeKeptPlace, useKeptPlace } from "../note/notePlace.js";
import type { OpenNote } from "../note/useOpenNote.js";

/** What the user had of the note when another screen took its place. */
export interface LeftNote extends NotePlace {
  readonly noteId: string;
  /** With what can be taken back. */
  readonly editing: NoteEditing;
}

/**
 * Keeps the user's place in the note for when its screen comes back, also after the page was loaded anew. Returns what leads
 * there; it says false when there is no such place, or another note is open.
 */
export function useLeftNote(
  left: RefObject<LeftNote | null>,
  { note, editing, editor }: Pick<OpenNote, "note" | "editing" | "editor">,
  renamedNotes: ReadonlyMap<string, string> | undefined,
  groupId: string,
): () => boolean {
  const leave = useEffectEvent(() => {
    left.current = editor.current && { noteId: note.id, editing, ...readPlace(editor.current) };
  });
  useLayoutEffect(() => () => leave(), []);
  useKeptPlace({ note, editor }, groupId);
  return () => {
    const { current: former } = left;
    left.current = null;
    const isOpen = former && (renamedNotes?.get(former.noteId) ?? former.noteId) === note.id;
    const place = isOpen ? former : takeKeptPlace(note.id);
    if (place) goToPlace({ note, editor }, place);
    return place !== null;
  };
}
