import {
  findNote,
  followWritten,
  type LiveDocument,
  type NuvrelNote,
  type WrittenText,
} from "@vantorel/protocol";
import type { NoteRenames } from "./reusedNoteIds.js";
import { findKept, type TextHistory, type TextOrigin } from "./textHistory.js";

/** What a client submitted last: the base of its next document, as long as that has the same version. */
export interface Submission {
  /** As it was merged. */
  document: LiveDocument;
  /** Where its texts come from: by note id, else from that version of the room's document. */
  origins: ReadonlyMap<string, TextOrigin>;
  originVersion: number;
  /** What the client has written of it, by note id. */
  written: ReadonlyMap<string, WrittenText>;
  /** Notes that the client knows by another id until it has the answer. */
  renames?: NoteRenames;
}

export const findOrigin = ({ origins, originVersion }: Submission, noteId: string): TextOrigin =>
  origins.get(noteId) ?? { version: originVersion };

/** What the client has written of a note in a version that it has got since. */
export function findWritten(
  history: TextHistory,
  last: Submission | undefined,
  { id }: NuvrelNote,
  version: number,
): WrittenText {
  const written = last?.written.get(id);
  const submitted = written && findNote(last!.document, id);
  const kept = submitted && findKept(history, submitted, findOrigin(last!, id), version);
  return kept ? followWritten(kept, written!) : [];
}

/** Whether the client has submitted something newer than that document of the same version. */
export function isOvertaken({ live, pins, version }: LiveDocument, last: Submission | undefined): boolean {
  if (last?.document.version !== version) return false;
  const times = new Map([live, ...pins].map(({ id, updatedAt }) => [id, updatedAt]));
  return [last.document.live, ...last.document.pins].some(
    ({ id, updatedAt }) => updatedAt > (times.get(id) ?? updatedAt),
  );
}
