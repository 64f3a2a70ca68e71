import {
  type AutoDeletedNote,
  addsContent,
  EMPTY_NOTE,
  hasNuvrelNoteContent,
  haveCommonLetters,
  type NuvrelNote,
} from "@vantorel/protocol";
import { findBaseLetters, type Submission } from "../merging/submissions.js";
import { findPresentLetters } from "../merging/textHistory.js";
import type { RelayRoom } from "../model/room.js";
import { submitterOf } from "./members.js";

/**
 * Forgets the notes in what clients submitted last that have left the history since: somebody wants nothing left of them,
 * and they would lie on the disk until their authors write again. Who is away may send them once more, and would double
 * them.
 */
export function forgetDeletedNotes(room: RelayRoom, historyBefore: readonly AutoDeletedNote[]): void {
  const { autoDeletedNotes, clients, document, textHistory } = room;
  if (autoDeletedNotes === historyBefore) return;
  const hasId = (notes: readonly NuvrelNote[], noteId: string) => notes.some(({ id }) => id === noteId);
  const archived = autoDeletedNotes.map(({ note }) => note);
  const left = historyBefore.map(({ note }) => note).filter(({ id }) => !hasId(archived, id));
  if (left.length === 0) return;
  const shown = [document.live, ...document.pins].filter(hasNuvrelNoteContent);
  const holds = (notes: readonly NuvrelNote[], note: NuvrelNote) =>
    notes.some((other) => !addsContent(note, [other]));
  // A restored note may have another id. So have all, also in the history, when groups join or part.
  const gone = left.filter((note) => !holds([...archived, ...shown], note));
  if (gone.length === 0) return;
  const isGone = (note: NuvrelNote) =>
    hasNuvrelNoteContent(note) && (hasId(gone, note.id) || holds(gone, note));
  // Under another id, the board may still have its letters, and their author may be writing there.
  const isShown = (submission: Submission, note: NuvrelNote) => {
    const letters = findBaseLetters(submission, textHistory, note, undefined);
    const hasThem = (other: NuvrelNote) =>
      haveCommonLetters(findPresentLetters(textHistory, other), letters!);
    return hasId(shown, note.id) || (letters && shown.some(hasThem));
  };
  const connected = new Set(Array.from(clients.values(), submitterOf));
  room.submissions = new Map(
    Array.from(room.submissions, ([submitter, submission]) => {
      const { live, pins } = submission.document;
      const notes = connected.has(submitter) ? [live, ...pins].filter(isGone) : [];
      const deleted = notes.filter((note) => !isShown(submission, note));
      return [submitter, deleted.length > 0 ? dropNotes(submission, deleted) : submission];
    }),
  );
}

/** What its client has written elsewhere stays known: the next letters go on from there. */
function dropNotes<Kept extends Submission>(submission: Kept, dropped: readonly NuvrelNote[]): Kept {
  const { document, letters } = submission;
  const ids = new Set(dropped.map(({ id }) => id));
  const empty = EMPTY_NOTE(document.live.createdAt);
  // With its id, it would count as one that the client has emptied.
  const clear = (note: NuvrelNote) => (ids.has(note.id) ? empty : note);
  return {
    ...submission,
    document: {
      ...document,
      active: clear(document.active),
      live: clear(document.live),
      pins: document.pins.filter(({ id }) => !ids.has(id)),
    },
    letters: new Map([...letters].filter(([id]) => !ids.has(id))),
  };
}
