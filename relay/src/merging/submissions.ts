import {
  type DocumentUpdateMessage,
  type Letters,
  type LiveDocument,
  type NoteRenames,
  type NuvrelNote,
  type RoomDocumentState,
  renameKeys,
  renameNotes,
} from "@vantorel/protocol";
import { followNote, type TextHistory } from "./textHistory.js";

/** The part of a room that a submission is merged into. */
export interface MergingRoom extends Readonly<RoomDocumentState> {
  readonly textHistory: TextHistory;
}

/** What a client submitted last: the base of its next document, as long as that has the same version. */
export interface Submission {
  /** With the pins that count as deleted: the client still has them, and somebody may bring one back. */
  document: LiveDocument;
  /** By note id, null where nobody knows them. All others are those of the room's `originVersion`. */
  letters: ReadonlyMap<string, Letters | null>;
  /** Before all versions where nobody knows it. */
  originVersion: number;
  /** Notes that the client knows by another id until it has the answer. */
  renames: NoteRenames;
}

/** A submitted document, and what it will be merged with. */
export interface MergingInput {
  room: MergingRoom;
  message: DocumentUpdateMessage;
  /** What the client submitted before. */
  last?: Submission | undefined;
  /** The ids that notes have got since the client heard of them. All else has them already, but for the deletions of the message. */
  moved?: NoteRenames;
  /** Those of them that nobody would find again. */
  joined?: NoteRenames;
}

/** The submission with its notes under their new ids. */
export function renameSubmission(last: Submission, renames: NoteRenames): Submission {
  const present = (id: string) => renames.get(id) ?? id;
  return renames.size === 0
    ? last
    : {
        ...last,
        document: renameNotes(last.document, renames),
        letters: renameKeys(last.letters, renames),
        renames: new Map(Array.from(last.renames, ([from, to]) => [present(from), present(to)])),
      };
}

/** What is known of the texts that a submission starts from. */
export type BaseLetters = Pick<Submission, "letters" | "originVersion">;

/** The letters of one of those texts; `present` are the room's. Nothing where nobody knows them any more. */
export const findBaseLetters = (
  { letters, originVersion }: BaseLetters,
  textHistory: TextHistory,
  note: NuvrelNote,
  present: Letters | undefined,
): Letters | null | undefined => {
  const own = letters.get(note.id);
  if (own !== undefined) return own;
  const known = followNote(textHistory, note.id, originVersion).letters;
  return known === undefined ? present : known;
};

/** Whether the client has submitted something newer than that document of the same version. */
export function isOvertaken({ live, pins, version }: LiveDocument, last: Submission | undefined): boolean {
  if (last?.document.version !== version) return false;
  const times = new Map([live, ...pins].map(({ id, updatedAt }) => [id, updatedAt]));
  return [last.document.live, ...last.document.pins].some(
    ({ id, updatedAt }) => updatedAt > (times.get(id) ?? updatedAt),
  );
}
