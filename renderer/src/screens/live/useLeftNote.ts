import type { TextSelection } from "@vantorel/protocol";
import { type RefObject, useEffectEvent, useLayoutEffect } from "react";
import { remapSelectionAcrossEdit } from "../../editors/index.js";
import type { NoteEditing } from "../note/NoteEditing.js";
import type { OpenNote } from "../note/useOpenNote.js";

/** What the user had of the note when another screen took its place. */
export interface LeftNote {
  readonly noteId: string;
  /** With what can be taken back. */
  readonly editing: NoteEditing;
  readonly text: string;
  readonly selection: TextSelection;
  readonly scrollTop: number;
}

/**
 * Keeps the user's place in the note for when its screen comes back. Returns what leads there, wherever that is in the text
 * by now; it says false when there is no such place, or another note is open.
 */
export function useLeftNote(
  left: RefObject<LeftNote | null>,
  { note, editing, editor }: Pick<OpenNote, "note" | "editing" | "editor">,
  renamedNotes: ReadonlyMap<string, string> | undefined,
): () => boolean {
  const leave = useEffectEvent(() => {
    const text = editor.current;
    left.current = text && {
      noteId: note.id,
      editing,
      text: text.getText(),
      selection: text.getSelection(),
      scrollTop: text.getScrollTop(),
    };
  });
  useLayoutEffect(() => () => leave(), []);
  return () => {
    const place = left.current;
    left.current = null;
    if (!place || (renamedNotes?.get(place.noteId) ?? place.noteId) !== note.id) return false;
    editor.current?.setSelection(
      remapSelectionAcrossEdit(place.text, note.text, place.selection),
      true,
      false,
    );
    // A note that is only so long because of its drawings isn't yet.
    requestAnimationFrame(() => editor.current?.setScrollTop(place.scrollTop));
    return true;
  };
}
