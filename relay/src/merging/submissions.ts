import {
  findNote,
  followWritten,
  type LiveDocument,
  type NuvrelNote,
  type WrittenText,
} from "@vantorel/protocol";
import { type NoteRenames, renameKeys, renameNotes } from "./noteRenames.js";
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

/** The submission with its notes under their new ids. What the client calls them is up to the caller. */
export const renameSubmission = <Renamed extends Submission>(last: Renamed, renames: NoteRenames): Renamed =>
  renames.size === 0
    ? last
    : {
        ...last,
        document: renameNotes(last.document, renames),
        origins: renameKeys(last.origins, renames),
        written: renameKeys(last.written, renames),
      };

/** What is known of the texts that a submission starts from. */
export interface BaseTexts {
  /** The version of the room's document that they come from, but for those with another origin. */
  originVersion?: number;
  originOf(noteId: string): TextOrigin | undefined;
  /** What the client has written of that note. */
  writtenOf(note: NuvrelNote): WrittenText;
  /** Of all other notes, `originOf` has nothing but the version, and `writtenOf` nothing at all. */
  toldNoteIds: ReadonlySet<string>;
}

/** Of a client that goes on from what it submitted last. */
export const followSubmission = ({ originVersion, origins, written }: Submission): BaseTexts => ({
  originVersion,
  originOf: (noteId) => origins.get(noteId) ?? { version: originVersion },
  writtenOf: ({ id }) => written.get(id) ?? [],
  toldNoteIds: new Set([...origins.keys(), ...written.keys()]),
});

/** Of a client that goes on from that version of the room's document. What it wrote before is still there. */
export function followVersion(
  history: TextHistory,
  version: number | undefined,
  last: Submission | undefined,
): BaseTexts {
  if (version === undefined)
    return { originOf: () => undefined, writtenOf: () => [], toldNoteIds: new Set() };
  const earlier = last && followSubmission(last);
  return {
    originVersion: version,
    originOf: () => ({ version }),
    writtenOf(note) {
      const written = last?.written.get(note.id);
      const submitted = written && findNote(last!.document, note.id);
      const kept = submitted && findKept(history, submitted, earlier!.originOf(note.id)!, version);
      return kept ? followWritten(kept, written!) : [];
    },
    toldNoteIds: new Set(last?.written.keys()),
  };
}

/** Whether the client has submitted something newer than that document of the same version. */
export function isOvertaken({ live, pins, version }: LiveDocument, last: Submission | undefined): boolean {
  if (last?.document.version !== version) return false;
  const times = new Map([live, ...pins].map(({ id, updatedAt }) => [id, updatedAt]));
  return [last.document.live, ...last.document.pins].some(
    ({ id, updatedAt }) => updatedAt > (times.get(id) ?? updatedAt),
  );
}
