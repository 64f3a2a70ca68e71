import {
  type AutoDeletedNote,
  addsContent,
  createId,
  hasNuvrelNoteContent,
  mergeAutoDeletedNotes,
  type NuvrelNote,
} from "@vantorel/protocol";
import { findPushedOut } from "../../content/findPushedOut.js";
import type { Board } from "./Board.js";

/**
 * Pins that undos have left blank, or taken away: the next action ends the way back to what was written in them, so that is in the
 * history from now on. Who goes on in an open pin has no need of that before closing it. The board hears only later what the undo
 * itself has `filed`.
 */
export function fileEmptied(
  board: Board,
  before: readonly NuvrelNote[],
  filed: readonly AutoDeletedNote[] = [],
): void {
  const { undone, emptied, pushedOut } = board.history;
  const lost: NuvrelNote[] = [];
  for (const pin of before) {
    const left = board.findPin(pin.id);
    if (left && hasNuvrelNoteContent(left)) continue;
    const known = [...emptied.map(({ note }) => note), ...(left ? [] : [pin])];
    const changes = undone.flatMap(({ pins }) => pins.filter(({ id }) => id === pin.id));
    for (const version of [...changes.map(({ note }) => note?.[1]), pin])
      if (version && addsContent(version, [...known, ...lost])) lost.push(version);
  }
  if (lost.length === 0) return;
  const history = mergeAutoDeletedNotes(filed, board.host.autoDeletedNotes);
  // The pin itself goes on under its id.
  const entries =
    board.host.archiveDeletedNotes(lost.map((note) => ({ ...note, id: createId("note") }))) ?? [];
  board.history = {
    ...board.history,
    emptied: [...emptied, ...entries],
    pushedOut: [...findPushedOut(history, entries), ...pushedOut],
  };
}

/** What a redo has brought back leaves the history, and others have room there again. */
export function takeBackEmptied(board: Board, pins: readonly NuvrelNote[]): void {
  const { emptied, pushedOut } = board.history;
  const back = emptied.filter(({ note }) => !addsContent(note, pins));
  if (back.length === 0) return;
  const { autoDeletedNotes: history } = board.host;
  // What had to leave the history itself has another id since it returned.
  for (const { id, note } of back)
    board.host.deleteAutoDeletedNote(history.find((entry) => entry.note.id === note.id)?.id ?? id);
  board.host.returnToHistory(pushedOut.slice(0, back.length));
  board.history = {
    ...board.history,
    emptied: emptied.filter((entry) => !back.includes(entry)),
    pushedOut: pushedOut.slice(back.length),
  };
}
