/*
 * Keeps one `NoteEditing` for as long as the component is mounted, and hands it what the session
 * shows whenever that changes, before the browser paints.
 */
import type { KeptTexts, LiveDocument } from "@vantorel/protocol";
import { useLayoutEffect, useRef, useState } from "react";
import { NoteEditing, type NoteEditingHost } from "./note/NoteEditing.js";

/** The changes of the open note, which outlive every note that is shown. */
export function useNoteEditing(
  document: LiveDocument,
  renamed: ReadonlyMap<string, string> | undefined,
  keptTexts: KeptTexts | undefined,
  host: NoteEditingHost,
): NoteEditing {
  const latest = useRef(host);
  // The editing outlives this render, so it asks for its host through the ref.
  latest.current = host;
  const [editing] = useState(() => new NoteEditing(document, () => latest.current));
  useLayoutEffect(
    () => editing.receive(document, renamed, keptTexts),
    [editing, document, renamed, keptTexts],
  );
  return editing;
}
