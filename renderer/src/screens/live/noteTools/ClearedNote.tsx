import { type AutoDeletedNote, hasNuvrelNoteContent, type NuvrelNote } from "@vantorel/protocol";
import { useState } from "react";
import { describeDeletion } from "../../notices/describeDeletion.js";
import styles from "./NoteTools.module.css";

export interface ClearedNoteProps {
  live: NuvrelNote;
  history: readonly AutoDeletedNote[];
}

/** Tells where the live note has gone that the timer has cleared: until one writes the next one, or restores it. */
export function ClearedNote({ live, history }: ClearedNoteProps) {
  const [writtenId, setWrittenId] = useState<string | null>(null);
  const isWritten = hasNuvrelNoteContent(live);
  if (isWritten && live.id !== writtenId) setWrittenId(live.id);
  const entry = history.find(
    ({ note, deletionReason }) => note.id === writtenId && deletionReason === "timer",
  );
  return (
    <p role="status" className={styles.cleared}>
      {!isWritten && entry && `${describeDeletion(entry)}. It’s in the pin board’s History.`}
    </p>
  );
}
