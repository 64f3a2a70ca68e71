import { createAutoDeleteEntryId } from "../../../document/autoClear.js";
import { findNote } from "../../../document/findNote.js";
import { MAX_SYNC_PINS } from "../../../document/liveDocument.js";
import type { AutoDeletedNote } from "../../../document/types.js";
import { findTypedWords } from "../../../editing/threeWayNote/findTextChanges.js";
import { addsContent } from "../../../merge/droppedContent.js";
import { hasNuvrelNoteContent } from "../../../note/note.js";
import type { NuvrelNote } from "../../../note/types.js";
import { findNewNoteId, newNoteIds } from "../../../room/newNoteIds.js";
import {
  findCommonLetters,
  findSeen,
  haveCommonLetters,
  joinSeen,
  readLetters,
} from "../../../texts/letters.js";
import { holdsRuns } from "../../../texts/textRuns.js";
import {
  allHistory,
  findNextLiveId,
  noteVariants,
  readView,
  selectedGroupDocumentTimer,
} from "../../document/materialize.js";
import { findLiveIds, isEmptyText, isPinned } from "../../document/notes.js";
import { type CausalClock, entryOf, hasSeen, winner } from "../../document/registers.js";
import { idSet } from "../../document/tombstones.js";
import type { GroupDocumentReplicaState, ReplicatedNote } from "../../records.js";
import type { DocumentWriter } from "./documentWriter.js";
import { joinContent, joinVersions } from "./joinVersions.js";
import type { LetteredText } from "./letteredText.js";

type State = GroupDocumentReplicaState;

/**
 * A timer that hadn't heard of the newest deadline has cleared the live note of somebody who is writing. That clearing is
 * void: the note goes on in the next one, as it does for a letter that was on its way. `cleared` is the side of the timer, and
 * `groupId` the group of who wrote: it may have joined this one since.
 */
export function continueClearedNote(
  writer: DocumentWriter,
  written: State,
  cleared: Pick<State, "clock" | "history" | "deletedHistoryIds">,
  now: number,
  groupId = written.groupId,
): void {
  const { live } = readView(written).document;
  const note = entryOf(written.notes, live.id);
  if (!note || !hasNuvrelNoteContent(live) || Object.hasOwn(writer.document.notes, live.id)) return;
  const timer = selectedGroupDocumentTimer(written);
  const { autoClearDeadline } = timer.value;
  if (hasSeen(cleared.clock, timer) || (autoClearDeadline !== null && autoClearDeadline <= now)) return;
  if (!isClearedByTimer(cleared, live.id)) return;
  const { joined } = joinContent(note);
  goOnWith(writer, live, joined, findSavedId(writer, joined) ?? findNextLiveId(writer.document, groupId));
}

/** Also where somebody has restored the note since, or deleted it from the history. */
function isClearedByTimer(
  { history, deletedHistoryIds }: Pick<State, "history" | "deletedHistoryIds">,
  noteId: string,
): boolean {
  const prefix = createAutoDeleteEntryId(noteId, 0).slice(0, -1);
  const isClearing = ({ note: { id }, deletionReason }: AutoDeletedNote) =>
    id === noteId && deletionReason !== "manual";
  return allHistory(history).some(isClearing) || deletedHistoryIds.some((id) => id.startsWith(prefix));
}

/** A text, to go on in another note. */
export const takeLetters = ({ letters, ...text }: LetteredText): LetteredText => ({
  ...text,
  letters: { ...letters, ground: "", seen: findSeen(letters.runs) },
});

/** A text with what was written in another note that it goes on from. */
const goOnIn = (present: LetteredText, written: LetteredText): LetteredText | null =>
  joinVersions(present, { ...written, letters: { ...written.letters, ground: present.letters.ground } });

/** Goes on with a note that is gone in the one of that id. False where that has no space for both. */
export function goOnWith(
  writer: DocumentWriter,
  former: NuvrelNote,
  written: LetteredText,
  id: string,
): boolean {
  const note = entryOf(writer.document.notes, id);
  const text = note ? goOnIn(joinContent(note).joined, written) : takeLetters(written);
  if (text) writer.continueNote(former, id, text);
  return text !== null;
}

/**
 * A timer that hadn't heard that somebody has saved the live note has cleared it: the pin stays, under the next id that every
 * computer finds for it. On a full board the history has it.
 */
export function keepSavedNotes(
  writer: DocumentWriter,
  saved: State,
  cleared: Pick<State, "clock" | "history" | "deletedHistoryIds">,
): void {
  if (saved.history === cleared.history && saved.deletedHistoryIds === cleared.deletedHistoryIds) return;
  for (const { id: noteId, note: known } of findOthers(saved.notes, writer.document.notes)) {
    if (Object.hasOwn(writer.document.notes, noteId)) continue;
    const isUnseen = known.pinned.some((version) => version.value && !hasSeen(cleared.clock, version));
    if (!isUnseen || !isClearedByTimer(cleared, noteId)) continue;
    const { deletedPinIds, notes } = writer.document;
    const id = newNoteIds(noteId).next().value;
    if (Object.hasOwn(notes, id) || deletedPinIds.includes(id)) continue;
    const pin = findNote(readView(saved).document, noteId);
    const { pins } = readView(writer.document).document;
    if (!pin) continue;
    // Somebody has restored it, with all that it holds.
    const restored = pins.filter(({ createdAt }) => createdAt === pin.createdAt);
    if (restored.length > 0 && !addsContent(pin, restored)) continue;
    if (pins.length >= MAX_SYNC_PINS) writer.addHistory(pin);
    else goOnWith(writer, pin, joinContent(known).joined, id);
  }
}

/**
 * Former live notes that are looked for. A group gets one with each group that joins it, so hardly any has as many. A member may
 * claim that all notes are, and every pin is searched for the letters of each.
 */
const MAX_FORMER_NOTES = 50;

/**
 * A note is known by its letters, whatever id it has got. Several who were writing in a live note when it was cleared may each have
 * gone on with all of it in one of his own, before they heard of each other, and somebody may have saved that. The saved one gets
 * what the others have, else the live one, and they go. Who was writing in one that is gone already writes there, too.
 */
export function joinContinuedNotes(writer: DocumentWriter, sides: readonly State[]): void {
  const { id: currentId } = readView(writer.document).document.live;
  const formerIds = new Set([
    ...findLiveIds(writer.document),
    ...sides.map((side) => readView(side).document.live.id),
    currentId,
  ]);
  const findFormer = (id: string) => {
    const note = [writer.document, ...sides]
      .map((state) => entryOf(state.notes, id))
      .find((known) => known !== undefined);
    return note && !isPinned(note) ? note : undefined;
  };
  for (const formerId of [...formerIds].filter(findFormer).slice(-MAX_FORMER_NOTES)) {
    const { notes } = writer.document;
    const former = findFormer(formerId);
    if (!former) continue;
    const written = joinContent(former).joined;
    const current = formerId === currentId ? undefined : entryOf(notes, currentId);
    const id =
      findSavedId(writer, written) ?? (current && haveSameLetters(written, current) ? currentId : undefined);
    if (id === undefined) continue;
    const present = joinContent(notes[id]!).joined;
    const joined = goOnIn(present, written);
    // Mostly one that is gone has nothing new.
    if (joined && (joined !== present || Object.hasOwn(notes, formerId)))
      writer.continueNote(noteVariants(formerId, former).at(-1)!, id, joined);
  }
}

/** The pin in which somebody has gone on with a text. */
const findSavedId = ({ document: { notes } }: DocumentWriter, text: LetteredText): string | undefined =>
  Object.keys(notes).find((id) => isPinned(notes[id]!) && haveSameLetters(text, notes[id]!));

/** Whether a note still has letters of a text. */
export function haveSameLetters({ value, letters }: LetteredText, note: ReplicatedNote): boolean {
  // Of thousands of notes, hardly any has had one.
  if (!note.content.some((version) => haveCommonLetters(letters, readLetters(version, note.origin))))
    return false;
  const present = joinContent(note).joined;
  const common = findCommonLetters(present.letters, letters);
  // Earlier versions gave letters in two notes the same names where somebody had typed them at once.
  return common.length > 0 && holdsRuns(common, present.value.text, value.text);
}

/**
 * One pin may be there under two ids: two have brought it back from the history without having heard of each other, a phone under an
 * id of its own, or it has stayed in a group that has joined another one since. Where they have letters in common, or are equally old
 * and one has all of the other, that with the first id stays, and has the fuller text: if the text told which one goes, and somebody
 * was writing, computers could each drop another.
 */
export function joinSamePins(writer: DocumentWriter, sides: readonly [State, State]): void {
  for (const [id, otherId] of findPairs(writer.document.notes, sides)) {
    // Either may have gone for a third one by now, or have got the text of that.
    const { notes } = writer.document;
    const [note, other] = [entryOf(notes, id), entryOf(notes, otherId)];
    if (!note || !other) continue;
    const [first, last] = [noteVariants(id, note).at(-1)!, noteVariants(otherId, other).at(-1)!];
    const [present, written] = [joinContent(note).joined, joinContent(other).joined];
    if (haveSameLetters(written, note)) {
      goOnWith(writer, last, written, id);
      continue;
    }
    // Whoever has had both of two notes knows that they are two.
    const haveMet = sides.some((side) => Object.hasOwn(side.notes, id) && Object.hasOwn(side.notes, otherId));
    if (haveMet || first.createdAt !== last.createdAt) continue;
    if (!addsContent(last, [first])) writer.dropNote(otherId);
    else if (!addsContent(first, [last])) {
      // What both have keeps its names: in that moment another computer may give the first one the text of a third.
      const added = findTypedWords(present.value, written.value).map(
        ({ start, end, nextStart, nextEnd }) => ({
          start,
          end,
          runs: written.letters.runs.cut(nextStart, nextEnd),
        }),
      );
      const { ground, runs } = present.letters;
      const letters = { ground, runs: runs.change(added), seen: joinSeen(present.letters, written.letters) };
      writer.continueNote(last, id, { ...written, letters });
    }
  }
}

/** More than come about where two boards are joined. Somebody may claim that all pins are equally old. */
const MAX_PAIRS = 2 * MAX_SYNC_PINS;

/** Pins that are equally old or have had a letter in common, in the order of their ids. A side lacks one of each two. */
function findPairs(
  notes: State["notes"],
  sides: readonly State[],
): (readonly [id: string, otherId: string])[] {
  const added = new Set(
    sides.flatMap((side) =>
      findOthers(notes, side.notes).flatMap(({ id }) => (Object.hasOwn(side.notes, id) ? [] : id)),
    ),
  );
  if (added.size === 0) return [];
  const byMark = new Map<string, string[]>();
  for (const [id, note] of Object.entries(notes)) {
    if (!isPinned(note)) continue;
    const authors = note.content.flatMap((version) => [...readLetters(version, note.origin).seen]);
    const typed = authors.flatMap(([name, last]) => (last < 0 ? [] : name));
    for (const mark of new Set([...typed, `${winner(note.metadata).createdAt}`])) {
      const ids = byMark.get(mark);
      if (ids) ids.push(id);
      else byMark.set(mark, [id]);
    }
  }
  byMark.delete("0");
  const pairs = new Map<string, readonly [string, string]>();
  // What few pins have in common tells most.
  for (const ids of [...byMark.values()].sort((left, right) => left.length - right.length)) {
    // Mostly one is new among thousands.
    const laterAdded = ids.filter((id) => added.has(id));
    for (const [index, id] of ids.entries()) {
      const isAdded = id === laterAdded[0];
      if (isAdded) laterAdded.shift();
      for (const other of isAdded ? ids.slice(index + 1) : laterAdded) {
        if (pairs.size === MAX_PAIRS) return [...pairs.values()];
        pairs.set(`${id} ${other}`, [id, other]);
      }
    }
  }
  return [...pairs.values()];
}

/**
 * Keeps what was written in notes that one side has deleted without having seen it, or has replaced by another live note: then they
 * are still there, but nobody sees them. They stay as pins, unless the timer has cleared them: that puts them into the history.
 */
export function keepUnseenNotes(writer: DocumentWriter, sides: readonly [State, State]): void {
  keepUnseenEntries(writer, sides);
  const { notes } = writer.document;
  const formerLive = new Set(findLiveIds(writer.document));
  const isShown = (id: string) => {
    const note = entryOf(notes, id);
    return note !== undefined && (isPinned(note) || formerLive.has(id));
  };
  const lost = sides.flatMap((side, index) =>
    findOthers(side.notes, sides[1 - index]!.notes).filter(
      ({ id, note }) => !isShown(id) && hasUnseen(note, sides[1 - index]!.clock),
    ),
  );
  if (lost.length === 0) return;
  const { live, pins } = readView(writer.document).document;
  const formerLiveIds = sides.map((side) => readView(side).document.live.id);
  // It may have another id by now, but is still as old. A live note may also go on in one that was there already.
  const isContinued = (note: NuvrelNote) => {
    const isNext = ({ createdAt }: NuvrelNote) =>
      createdAt === note.createdAt || formerLiveIds.includes(note.id);
    return !addsContent(note, [live, ...pins].filter(isNext));
  };
  const origins = new Set(Object.entries(notes).flatMap(([id, { origin }]) => (isShown(id) ? [origin] : [])));
  for (const { id, note } of lost) {
    // It has another id in this group.
    if (origins.has(note.origin)) continue;
    const { joined, apart } = joinContent(note);
    const isCleared = sides.some((side) => isClearedByTimer(side, id));
    for (const written of [joined, ...apart]) {
      const { text, attachments, richText } = written.value;
      const { richText: _, ...rest } = noteVariants(id, note).at(-1)!;
      const lostNote = { ...rest, text, attachments: [...attachments], ...(richText && { richText }) };
      if (isContinued(lostNote)) continue;
      if (isCleared) writer.addHistory(lostNote);
      else keepPin(writer, lostNote, written);
    }
  }
}

/**
 * Whoever has deleted the pin hadn't seen all of it, so it stays: where another computer has kept it already, or under the next id,
 * which every computer finds. On a full board there is room made for it.
 */
export function keepPin(writer: DocumentWriter, pin: NuvrelNote, written: LetteredText): void {
  const { deletedPinIds, history } = writer.document;
  const archived = allHistory(history).flatMap(({ note }) => (note.id === pin.id ? note : []));
  // He has heard of it from another computer.
  if (!addsContent(pin, archived)) return;
  const deleted = idSet(deletedPinIds);
  const id = findSavedId(writer, written) ?? findNewNoteId(pin.id, (other) => !deleted.has(other));
  if (!goOnWith(writer, pin, written, id)) writer.addHistory(pin);
}

/**
 * Two computers that clear a note at the same moment write the same entry, and one may restore it before hearing of the other.
 * What he hadn't seen of it stays in the history. Who has deleted it for good has the note nowhere, and wants nothing of it
 * left.
 */
function keepUnseenEntries(writer: DocumentWriter, sides: readonly [State, State]): void {
  const { history } = writer.document;
  const lost = sides.flatMap((side, index) =>
    Object.keys(side.history === history ? {} : side.history)
      .filter((id) => !Object.hasOwn(history, id))
      .flatMap((id) => side.history[id]!.filter((version) => !hasSeen(sides[1 - index]!.clock, version))),
  );
  if (lost.length === 0) return;
  const { live, pins } = readView(writer.document).document;
  const notes = [live, ...pins, ...allHistory(history).map((entry) => entry.note)];
  const isPartlyRestored = (note: NuvrelNote) => {
    // It may have another id by now, but is still as old.
    const restored = notes.filter(({ createdAt }) => createdAt === note.createdAt);
    return restored.length > 0 && addsContent(note, restored);
  };
  writer.addHistory(...lost.map(({ value }) => value.note).filter(isPartlyRestored));
}

interface IdentifiedNote {
  readonly id: string;
  readonly note: ReplicatedNote;
}

/** The notes that the other side has differently, or not at all. What both have, both have seen. */
export const findOthers = (notes: State["notes"], known: State["notes"]): IdentifiedNote[] =>
  notes === known
    ? []
    : Object.keys(notes).flatMap((id) => {
        const note = notes[id]!;
        return known[id] === note ? [] : { id, note };
      });

const hasUnseen = ({ content, drawings }: ReplicatedNote, clock: CausalClock): boolean =>
  content.some((version) => !isEmptyText(version.value) && !hasSeen(clock, version)) ||
  Object.values(drawings).some((register) =>
    register.some((version) => version.value !== null && !hasSeen(clock, version)),
  );
