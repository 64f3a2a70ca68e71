import { type AutoDeletedNote, mergeAutoDeletedNotes } from "@vantorel/protocol";

/** What leaves a full history when these entries come into it. */
export function findPushedOut(
  history: readonly AutoDeletedNote[],
  entries: readonly AutoDeletedNote[],
): AutoDeletedNote[] {
  const kept = new Set(mergeAutoDeletedNotes(entries, history));
  return history.filter((entry) => !kept.has(entry));
}
