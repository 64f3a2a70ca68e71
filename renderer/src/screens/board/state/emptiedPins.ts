import {
  type AutoDeletedNote,
  addsContent,
  createId,
  hasNuvrelNoteContent,
  type NuvrelNote,
} from "@vantorel/protocol";
import type { Board } from "./Board.js";

/**
 * Pins that undos have left blank, or taken away: the next action ends the way back to what was written in them, so that is in the
 * history from now on. Who goes on in an open pin has no need of that before closing it.
 */
export function fileEmptied(board: Board, before: readonly NuvrelNote[]): void {
  const { undone, emptied } = board.history;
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
  // The pin itself goes on under its id.
  const entries = board.host.archiveDeletedNotes(lost.map((note) => ({ ...note, id: createId("note") })));
  board.history = { ...board.history, emptied: [...emptied, ...(entries ?? [])] };
}

/** What a redo has brought back leaves the history. */
export function takeBackEmptied(board: Board, pins: readonly NuvrelNote[]): void {
  const isBack = ({ note }: AutoDeletedNote) => !addsContent(note, pins);
  const { emptied } = board.history;
  for (const { id } of emptied.filter(isBack)) board.host.deleteAutoDeletedNote(id);
  board.history = { ...board.history, emptied: emptied.filter((entry) => !isBack(entry)) };
}
