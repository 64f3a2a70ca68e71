import {
  type Attachment,
  type AutoDeletedNote,
  computeAutoClearDeadline,
  createId,
  createNoteLayout,
  getAutoClearSeconds,
  hasNuvrelNoteContent,
  isSameButForColor,
  type LiveDocument,
  MAX_AUTO_DELETED_NOTES,
  MAX_SYNC_PINS,
  type NuvrelNote,
} from "@vantorel/protocol";
import { CHANGE_TOO_LARGE } from "../../../sync/session/desktopSyncSession.js";
import { changeDeletedNote } from "../../content/changeDeletedNote.js";
import { findPushedOut } from "../../content/findPushedOut.js";
import { joinChange, type LateChange } from "../../content/noteChanges.js";
import type { Continuation } from "../../undo/noteHistory.js";
import { NATURAL_CARD, type PinPosition, UNKNOWN_POSITION } from "../geometry/board.js";
import { estimateLargestCardSize, recordPinContentHeight } from "../geometry/cardSize.js";
import { findFreePinSlot, findNewestPinAnchor } from "../geometry/freeSlot.js";
import { SMALLEST_READABLE_ZOOM } from "../geometry/zoom.js";
import type { Board } from "./Board.js";
import type { BoardLayout } from "./boardRecords.js";
import { type InitialPlace, keepPresent, openPinInPlace } from "./boardState.js";
import { fileEmptied, takeBackEmptied } from "./emptiedPins.js";
import { cardOf, lookAtCard, returnToLeftView } from "./extent.js";
import { type BoardStep, describeStep, forgetDeletion, type NoteChanges, recordStep } from "./undoSteps.js";

/** Board units below an open card for its tools. */
const ROOM_FOR_TOOLS = 88;
/** Board units between a pin and its copy. */
const COPY_SHIFT = 32;

const FULL_BOARD = "The pin board is full. Delete a pin, then try again.";

/** Says why the session took no more pins. */
export function explainRefusal(board: Board, added: number): void {
  const isFull = board.document.pins.length + added > MAX_SYNC_PINS;
  board.change({ error: isFull ? FULL_BOARD : CHANGE_TOO_LARGE });
}

/** Remembers an action that is done: `before` is the layout from its beginning. */
export function pushUndoSnapshot(
  board: Board,
  before: BoardLayout,
  ids: Iterable<string>,
  notes?: NoteChanges,
  deletion?: Pick<BoardStep, "isDeletion" | "pushedOut">,
): void {
  const step = describeStep(before, board.layout, ids, notes, deletion);
  board.history = recordStep(board.history, step);
}

/** A free place near the pin that was changed last. */
export function findPlace(board: Board, note: NuvrelNote): PinPosition {
  const { sizes } = board.getState();
  const others = board.document.pins.filter(({ id }) => id !== note.id);
  const anchor = findNewestPinAnchor(others, board.positions, sizes);
  return findFreePinSlot(anchor, estimateLargestCardSize(note), others, board.positions, sizes);
}

/** Opens a pin where it lies. Where the board is too small to read what one writes, the card comes nearer. */
export function openPin(board: Board, id: string, place?: InitialPlace): void {
  board.change(openPinInPlace(id, place));
  const pin = board.findPin(id);
  if (pin && board.viewport.view.zoom < SMALLEST_READABLE_ZOOM)
    lookAtCard(board, cardOf(board, pin), ROOM_FOR_TOOLS);
}

/** An empty pin, open to write in. */
export function createNewPin(board: Board, now = Date.now()): void {
  const before = board.layout;
  const { view } = board.viewport;
  const note: NuvrelNote = {
    id: createId("note", now),
    text: "",
    color: board.document.defaultColor,
    attachments: [],
    drawings: [],
    richText: { version: 1, ranges: [], paragraphs: [] },
    layout: createNoteLayout(NATURAL_CARD.width, NATURAL_CARD.height),
    createdAt: now,
    updatedAt: now,
  };
  const place = findPlace(board, note);
  if (!board.setDocument((document) => ({ ...document, pins: [note, ...document.pins] }))) {
    explainRefusal(board, 1);
    return;
  }
  board.change({
    positions: new Map(before.positions).set(note.id, place),
    order: [...before.order, note.id],
    isManual: true,
    filter: [],
    panel: null,
    ...openPinInPlace(note.id),
  });
  pushUndoSnapshot(board, before, [], new Map([[note.id, { note: [null, note] }]]));
  lookAtCard(board, cardOf(board, note), ROOM_FOR_TOOLS);
  board.leftView = { view, since: board.viewport.view, arrived: [] };
}

/**
 * A new pin that was closed before anything came into it is gone again, for everybody. Whoever has done nothing else since sees
 * what they saw before.
 */
export function leaveNewPin(board: Board, formerId: string): void {
  board.catchUp();
  const id = board.idOf(formerId);
  const pin = board.findPin(id);
  if (!pin || hasNuvrelNoteContent(pin) || board.getState().editing === id) return;
  fileEmptied(board, [pin]);
  const { done, undone } = board.history;
  const changes = [...done, ...undone].flatMap(({ pins }) => pins.filter((change) => change.id === id));
  // What was written in it, and went again, can still be taken back.
  if (changes.length !== 1 || changes[0]!.note?.[0] !== null) return;
  board.setDocument((document) => removePins(document, new Set([id])));
  forgetPins(board, new Set([id]));
  if (board.leftView?.since === board.viewport.view && board.getState().selection.length === 0)
    returnToLeftView(board);
}

/** Copies beside their originals, selected. Who was writing in the original goes on in its copy. */
export function duplicatePins(board: Board, ids: readonly string[], now = Date.now()): void {
  board.catchUp();
  const originals = ids.flatMap((id) => board.findPin(board.idOf(id)) ?? []);
  if (originals.length === 0) return;
  const before = board.layout;
  const positions = new Map(before.positions);
  const copies = originals.map((pin, index) => {
    const copy: NuvrelNote = {
      ...pin,
      id: createId("note", now),
      attachments: pin.attachments.map(copyAttachment),
      createdAt: now + index,
      updatedAt: now + index,
    };
    const { left, top } = positions.get(pin.id) ?? UNKNOWN_POSITION;
    positions.set(copy.id, { left: left + COPY_SHIFT, top: top + COPY_SHIFT });
    return copy;
  });
  if (!board.setDocument((document) => ({ ...document, pins: [...copies, ...document.pins] }))) {
    explainRefusal(board, copies.length);
    return;
  }
  const copyIds = copies.map(({ id }) => id);
  board.change({
    positions,
    order: [...before.order, ...copyIds],
    isManual: true,
    ...(board.getState().editing === null
      ? { selection: copyIds, anchor: copyIds.at(-1)! }
      : openPinInPlace(copyIds.at(-1)!)),
    // The pointer is over the copy now, which the browser tells only when it moves.
    hovered: null,
  });
  pushUndoSnapshot(board, before, [], new Map(copies.map((copy) => [copy.id, { note: [null, copy] }])));
}

const copyAttachment = (attachment: Attachment): Attachment => ({
  ...attachment,
  id: createId(attachment.kind ?? "file"),
});

/** The document without those pins. Where one of them is open in the other window, the live note takes its place. */
export function removePins(document: LiveDocument, ids: ReadonlySet<string>, now = Date.now()): LiveDocument {
  const { active, live } = document;
  const pins = document.pins.filter(({ id }) => !ids.has(id));
  if (active.id === live.id || !ids.has(active.id)) return { ...document, pins };
  const autoClearDeadline = computeAutoClearDeadline(getAutoClearSeconds(document), live, now);
  return { ...document, pins, active: live, autoClearDeadline };
}

/** Forgets what the board knows of pins that are gone. */
export function forgetPins(board: Board, ids: ReadonlySet<string>): void {
  const state = board.getState();
  const { positions, sizes, order } = state;
  const without = <Value>(values: ReadonlyMap<string, Value>) =>
    new Map([...values].filter(([id]) => !ids.has(id)));
  board.change({
    positions: without(positions),
    sizes: without(sizes),
    order: order.filter((id) => !ids.has(id)),
    ...keepPresent(state, (id) => !ids.has(id)),
  });
}

/**
 * Puts pins into the history. It has the open one already where others have deleted that, unless they didn't know all of it. Null: it
 * can't take them.
 */
export function filePins({ host, deletedPin }: Board, pins: readonly NuvrelNote[]): AutoDeletedNote[] | null {
  const isFiled = (pin: NuvrelNote) =>
    pin.id === deletedPin?.id && host.autoDeletedNotes.some(({ note }) => isSameButForColor(note, pin));
  return host.archiveDeletedNotes(pins.filter((pin) => !isFiled(pin)));
}

/** The pins go to the history, from where an undo brings them back. */
export function deletePins(board: Board, ids: readonly string[]): void {
  board.catchUp();
  const wanted = new Set(ids.map(board.idOf));
  const removed = board.document.pins.filter(({ id }) => wanted.has(id));
  if (removed.length === 0) return;
  const before = board.layout;
  const history = board.host.autoDeletedNotes;
  const entries = filePins(board, removed);
  // What can't be kept in the history isn't deleted.
  if (!entries) return;
  board.setDocument((document) => removePins(document, wanted));
  forgetPins(board, wanted);
  const notes: NoteChanges = new Map(
    removed.map((pin) => {
      const historyId = entries.find(({ note }) => note.id === pin.id)?.id;
      return [pin.id, { note: [pin, null], ...(historyId !== undefined && { historyId }) }];
    }),
  );
  pushUndoSnapshot(board, before, [], notes, {
    isDeletion: true,
    pushedOut: findPushedOut(history, entries),
  });
}

/** Deletes the selected pins, or one. Where the history can't keep them all, the user is asked first. */
export function requestDeletion(board: Board, ids: readonly string[]): void {
  if (ids.length > MAX_AUTO_DELETED_NOTES) board.change({ panel: "delete" });
  else deletePins(board, ids);
}

/** Deletes every pin. An undo is all that brings back more of them than the history keeps, as long as the window is open. */
export function clearPinBoard(board: Board): void {
  board.catchUp();
  deletePins(
    board,
    board.document.pins.map(({ id }) => id),
  );
  // Of pins that others have deleted, the board still knows where they lay.
  if (board.document.pins.length === 0) board.change({ positions: new Map(), sizes: new Map(), order: [] });
}

/** Brings a deleted pin back from the history, open to write in. */
export function restoreHistoryPinToBoard(board: Board, deleted: AutoDeletedNote): void {
  const note = board.host.restoreAutoDeletedNote(deleted.id);
  if (!note) {
    if (board.document.pins.length >= MAX_SYNC_PINS) board.change({ error: FULL_BOARD });
    return;
  }
  board.history = forgetDeletion(board.history, deleted);
  const place = findPlace(board, note);
  const sizes = new Map(board.getState().sizes);
  sizes.delete(note.id);
  board.change({
    positions: new Map(board.positions).set(note.id, place),
    sizes,
    isManual: true,
    filter: [],
    panel: null,
    shownEntry: null,
    ...openPinInPlace(note.id),
  });
  board.showPin(note);
  lookAtCard(board, cardOf(board, note), ROOM_FOR_TOOLS);
}

export function movePinInZOrder(board: Board, id: string, side: "front" | "back"): void {
  const before = board.layout;
  const others = before.order.filter((other) => other !== id);
  board.change({ order: side === "front" ? [...others, id] : [id, ...others] });
  pushUndoSnapshot(board, before, []);
}

/** What was written in the open pin, as an action on the board. The history gets it when others have deleted the pin. */
export function writeInPin(
  board: Board,
  note: NuvrelNote,
  previous: NuvrelNote,
  continuation?: Continuation,
): NuvrelNote | null {
  board.catchUp();
  const id = board.idOf(note.id);
  if (id !== note.id) return writeInPin(board, { ...note, id }, { ...previous, id }, continuation);
  if (id === board.deletedPin?.id) {
    if (board.bringBackDeletedPin()) return writeInPin(board, note, previous, continuation);
    explainRefusal(board, 0);
    return null;
  }
  const before = board.layout;
  // With what others have done since `previous`: that isn't taken back with what was written here.
  const current = board.findPin(id) ?? previous;
  const written = replaceEditedPin(board, note, previous);
  if (!written && !board.findPin(id))
    changeDeletedNote(board.host, id, (deleted) => joinChange(note, previous, { ...deleted, id }));
  if (!written || written === previous) return written;
  const step = describeStep(before, board.layout, [], new Map([[id, { note: [current, written] }]]));
  board.history = recordStep(board.history, step, continuation);
  if (continuation === "redone") takeBackEmptied(board, [written]);
  return written;
}

/**
 * Takes over what was written in the open pin, and returns the pin as it is now. `previous` is the note that the editor
 * changed: what others did to the pin since then is joined with it. Null when the pin is gone, or too large.
 */
export function replaceEditedPin(board: Board, note: NuvrelNote, previous: NuvrelNote): NuvrelNote | null {
  const { id } = note;
  const isDone = board.setDocument((document) => {
    const current = document.pins.find((pin) => pin.id === id);
    if (!current) return document;
    const joined = current === previous ? note : joinChange(note, previous, current);
    if (!joined) return null;
    const replace = (other: NuvrelNote) => (other.id === id ? joined : other);
    return {
      ...document,
      active: replace(document.active),
      live: replace(document.live),
      pins: document.pins.map(replace),
    };
  });
  const written = isDone ? board.findPin(id) : undefined;
  if (!isDone) explainRefusal(board, 0);
  const { editing, sizes } = board.getState();
  // The card keeps its height until its new content is measured, or each letter would draw the board once more.
  const size = sizes.get(id);
  if (written && size)
    board.change({ sizes: recordPinContentHeight(sizes, board.document.pins, id, size.height) });
  if (written && editing === id) board.written = written;
  return written ?? null;
}

/** Changes a pin that may be closed or deleted by now, for what was begun while it was open. False when that was refused. */
export function changeClosedPin(board: Board, formerId: string, change: LateChange): boolean {
  board.catchUp();
  const id = board.idOf(formerId);
  const pin = board.findPin(id);
  if (!pin) return changeDeletedNote(board.host, id, change);
  const changed = change(pin);
  if (changed) return writeInPin(board, { ...changed, updatedAt: Date.now() }, pin) !== null;
  explainRefusal(board, 0);
  return false;
}
