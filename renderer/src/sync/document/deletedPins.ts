import { findNewNoteId, findNote, type LiveDocument } from "@vantorel/protocol";
import type { PendingOutbox } from "../../storage/documentJournal.js";
import type { DocumentState } from "./documentState.js";

/** The pins of one document that the next one lacks. One that is the live note now was not deleted. */
export function findRemovedPinIds(previous: LiveDocument, { live, pins }: LiveDocument): string[] {
  if (previous.pins === pins) return [];
  const kept = new Set([live.id, ...pins.map(({ id }) => id)]);
  return previous.pins.map(({ id }) => id).filter((id) => !kept.has(id));
}

/** What a waiting change has deleted of the document that it began with. Its live note may be back, as somebody wrote there on the board. */
export function findDeletedPinIds({ document, hasDeletedLive }: PendingOutbox, base: LiveDocument): string[] {
  const isLiveDeleted = hasDeletedLive && !findNote(document, base.live.id);
  return [...findRemovedPinIds(base, document), ...(isLiveDeleted ? [base.live.id] : [])];
}

/**
 * The waiting change with the word that its first live note is among the deleted pins. The relay has that as the live note
 * still, and no comparison would tell it from one that was only saved.
 */
export function noteDeletedLive(outbox: PendingOutbox, deletedPinIds: readonly string[]): PendingOutbox {
  const { baseDocument, document } = outbox;
  const id = baseDocument?.live.id;
  if (id === undefined || !deletedPinIds.includes(id)) return outbox;
  return findNote(document, id) ? outbox : { ...outbox, hasDeletedLive: true };
}

/**
 * The id under which a window brings a deleted pin back. It follows from the history's entry: where somebody else brings that
 * back as well, both mean the same pin.
 */
export const findRestoredId = ({ deletedPinIds }: DocumentState, historyId: string): string =>
  findNewNoteId(historyId, (id) => !deletedPinIds.includes(id));
