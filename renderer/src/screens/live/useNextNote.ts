import { useEffect, useEffectEvent, useRef } from "react";

/**
 * Calls `begin` for the first note and whenever another one is open, with the id of the one before. One that has only got
 * another id goes on.
 */
export function useNextNote(
  noteId: string,
  renamedNotes: ReadonlyMap<string, string> | undefined,
  begin: (formerId: string) => void,
): void {
  const openId = useRef("");
  const beginNote = useEffectEvent(begin);
  useEffect(() => {
    const formerId = openId.current;
    openId.current = noteId;
    if (formerId !== noteId && renamedNotes?.get(formerId) !== noteId) beginNote(formerId);
  }, [noteId, renamedNotes]);
}
