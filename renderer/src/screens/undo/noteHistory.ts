import {
  addsContent,
  appendEditHistoryEntry,
  caretAt,
  composeRuns,
  type EditHistoryEntry,
  findChangesBetween,
  findKeptRuns,
  followWritten,
  hasSameContent,
  holdsRuns,
  keepAll,
  type NuvrelNote,
  type RepeatedNoteChange,
  remapInlineAttachmentOffsets,
  remapRichTextAfterEdit,
  repeatNoteChange,
  type TextRun,
  type TextSelection,
  textEditSpan,
} from "@vantorel/protocol";

/**
 * Changes of either kind that can be taken back one by one. Older ones are joined: undoing everything leads to the start.
 */
const MAX_STEPS = 100;

/** Letters that others may have typed anew by chance; more of them have come back. */
const MAX_CHANCE_MATCH = 2;

/** What a later text of the note has of one that a change led to. To compare the two wouldn't tell equal letters apart. */
interface LeftText {
  readonly text: string;
  readonly runs: readonly TextRun[];
}

const leaveAll = ({ text }: NuvrelNote): LeftText => ({ text, runs: keepAll(text) });

/** A place in a text, as that was when somebody wrote there. */
interface TextPlace {
  readonly text: string;
  readonly offset: number;
}

interface NoteChange extends EditHistoryEntry {
  /** In the note as it is now, else as it was when the next change was made. Others' changes have it once taken back. */
  left?: LeftText;
  /** Where others were writing when it was made. */
  othersAt?: TextPlace | undefined;
  /** Where the user was. */
  selectionBefore?: TextSelection;
  selectionAfter?: TextSelection;
}

export interface OwnChange extends NoteChange {
  /** The tools of drawing mode take back nothing else than drawings. */
  kind: "editing" | "drawing";
}

/** How a change is remembered: as a step of its own, or as more of the drawing before it. */
export type ChangeRecord = Omit<OwnChange, keyof EditHistoryEntry | "left" | "othersAt"> | "continued";

/** What was taken back, and can be repeated. */
type UndoneChange = OwnChange | (NoteChange & { kind: "others" });

/** What can be taken back in one note, oldest first. Notes are never changed in place, so it holds them as they are. */
export interface NoteHistory {
  readonly own: readonly OwnChange[];
  /** What arrived from other devices. It is taken back only when nothing done here is left. */
  readonly others: readonly NoteChange[];
  readonly undone: readonly UndoneChange[];
  /** Where others have written last. */
  readonly othersAt?: TextPlace | undefined;
}

export const EMPTY_HISTORY: NoteHistory = { own: [], others: [], undone: [] };

export type UndoableChanges = "drawing" | "recorded";

/** What an undo or redo comes to. */
export interface HistoryStep {
  history: NoteHistory;
  /**
   * The note after it, behind those by way of which it comes about; none where it stays as it is. From each to the next one piece of text comes, so whoever
   * compares them finds others' words where they are.
   */
  notes: readonly NuvrelNote[];
  /** Where the user goes on; null where the text stays as it is. */
  selection: TextSelection | null;
}

/** A change made here. Nothing that was taken back before it can be repeated after it. */
export function recordChange(
  history: NoteHistory,
  change: EditHistoryEntry,
  record: ChangeRecord,
): NoteHistory {
  if (record === "continued") return continueDrawing(history, change);
  const { othersAt } = history;
  const own = [...history.own, { ...record, ...change, left: leaveAll(change.localAfter), othersAt }];
  return { ...history, own: joinOldest(own, record.kind), undone: [] };
}

/** Whether the gesture that was announced last has drawn something. */
export function isDrawnFurther({ own }: NoteHistory): boolean {
  const newest = own.findLast(({ kind }) => kind === "drawing");
  return newest !== undefined && newest.before !== newest.localAfter;
}

/** The newest drawing goes on: a gesture reports what it has drawn so far. */
function continueDrawing(history: NoteHistory, next: EditHistoryEntry): NoteHistory {
  const newest = history.own.findLast(({ kind }) => kind === "drawing");
  if (!newest) return recordChange(history, next, { kind: "drawing" });
  const own = history.own.map((change) =>
    change === newest ? { ...joinChanges(newest, next), left: leaveAll(next.localAfter) } : change,
  );
  return { ...history, own };
}

/**
 * A change from elsewhere. What was taken back here can still be repeated: it would be lost otherwise. `known`: what the
 * later text has of the earlier one, should somebody know that.
 */
export function recordOthersChange(
  history: NoteHistory,
  entry: EditHistoryEntry,
  known?: readonly TextRun[],
): NoteHistory {
  const { before, localAfter } = entry;
  const others = appendEditHistoryEntry(history.others, entry);
  if (before.text === localAfter.text) return { ...history, others };
  const isTrue = known && holdsRuns(known, before.text, localAfter.text);
  const kept = isTrue ? known : findKeptRuns(before, localAfter);
  const written = findChangesBetween(kept, before.text.length, localAfter.text.length).findLast(
    ({ nextStart, nextEnd }) => nextStart < nextEnd,
  );
  return {
    othersAt: written ? { text: localAfter.text, offset: written.nextEnd } : history.othersAt,
    own: followNewest(history.own, before, localAfter, kept),
    others,
    undone: followNewest(history.undone, before, localAfter, kept),
  };
}

/** The changes after the note's text has changed otherwise. The newest one is the next to be taken back or repeated. */
function followNewest<Change extends NoteChange>(
  changes: readonly Change[],
  before: NuvrelNote,
  after: NuvrelNote,
  kept: readonly TextRun[],
): readonly Change[] {
  const newest = changes.at(-1);
  if (newest?.left?.text !== before.text) return changes;
  const left = { text: after.text, runs: composeRuns(newest.left.runs, kept) };
  return [...changes.slice(0, -1), { ...newest, left }];
}

/**
 * Takes back the newest change that still shows; null when there is none. Everything else stays as it is. Drawings from
 * before the history began count too, unless only what is "recorded" does.
 */
export function undoChange(
  history: NoteHistory,
  note: NuvrelNote,
  only?: UndoableChanges,
): HistoryStep | null {
  let { own, others } = history;
  for (;;) {
    const change = findNewest(own, others, note, only);
    if (!change) return null;
    own = own.filter((other) => other !== change);
    others = others.filter((other) => other !== change);
    const steps = takeBack(change, note);
    const { note: changed, kept } = steps.at(-1)!;
    own = followNewest(own, change.before, changed, kept);
    if (hasSameContent(changed, note)) {
      if (!isTextBack(change, note)) continue;
      // The user has what he wants. To take back the change before it would be one too many.
      return { history: { ...history, own, others }, notes: [], selection: null };
    }
    const takenBack: UndoneChange = "kind" in change ? change : { ...change, kind: "others" };
    const undone = [...history.undone, { ...placeChange(takenBack, changed, note), left: leaveAll(changed) }];
    return {
      history: { ...history, own, others, undone },
      notes: steps.map((step) => step.note),
      selection: findSelection(note, changed, change.before, change.selectionBefore),
    };
  }
}

/**
 * The current note without the change. Text that comes back may be one in which others were writing when it went: they have
 * gone on in what was left, and those words stand in their place again, not beside it all.
 */
function takeBack(
  { before, localAfter, left, selectionAfter, othersAt }: NoteChange,
  current: NuvrelNote,
): RepeatedNoteChange[] {
  const { prefix, nextEnd } = textEditSpan(localAfter.text, before.text);
  if (isTextBack({ before, localAfter }, current))
    return [repeat({ ...before, drawings: localAfter.drawings, color: localAfter.color }, before, current)];
  const place = othersAt && localAfter.text !== current.text ? findPlace(othersAt, before) : 0;
  if (place <= prefix || nextEnd < place) return [repeat(localAfter, before, current, left, selectionAfter)];
  const start = leaveOut(before, place, nextEnd);
  const first = repeat(localAfter, start, current, left, selectionAfter, true);
  if (place === nextEnd) return [first];
  return [first, repeat(start, before, first.note, { text: first.note.text, runs: first.kept })];
}

/** Whether others have brought back what was deleted: a group leaves a note whole that one clears while another writes in it. */
function isTextBack({ before, localAfter }: EditHistoryEntry, current: NuvrelNote): boolean {
  const { prefix, nextEnd } = textEditSpan(localAfter.text, before.text);
  return nextEnd - prefix > MAX_CHANCE_MATCH && !addsContent({ ...before, drawings: [] }, [current]);
}

const findPlace = ({ text, offset }: TextPlace, note: NuvrelNote): number =>
  followWritten(findKeptRuns({ text, attachments: [] }, note), [{ start: offset, end: offset }])[0]!.end;

function leaveOut(note: NuvrelNote, start: number, end: number): NuvrelNote {
  const text = note.text.slice(0, start) + note.text.slice(end);
  const { richText: known, ...rest } = note;
  const richText = remapRichTextAfterEdit(note.text, text, known);
  const { attachments } = remapInlineAttachmentOffsets(note.text, text, note.attachments);
  return { ...rest, text, attachments, ...(richText && { richText }) };
}

/** Repeats what was taken back last; null when nothing is left that would show. */
export function redoChange(history: NoteHistory, note: NuvrelNote): HistoryStep | null {
  let { undone } = history;
  for (let change = undone.at(-1); change; change = undone.at(-1)) {
    const { note: changed, kept } = repeat(
      change.before,
      change.localAfter,
      note,
      change.left,
      change.selectionBefore,
    );
    undone = followNewest(undone.slice(0, -1), change.localAfter, changed, kept);
    if (hasSameContent(changed, note)) continue;
    const { othersAt } = history;
    const repeated = { ...placeChange(change, note, changed), left: leaveAll(changed), othersAt };
    return {
      history:
        repeated.kind === "others"
          ? { ...history, others: [...history.others, repeated], undone }
          : { ...history, own: [...history.own, repeated], undone },
      notes: [changed],
      selection: findSelection(note, changed, change.localAfter, change.selectionAfter),
    };
  }
  return null;
}

/**
 * The change between the notes as they are now, with what others have written around it: only so it finds its way back
 * between their words. Selections of the former texts would stand elsewhere in these.
 */
function placeChange(change: UndoneChange, before: NuvrelNote, localAfter: NuvrelNote): UndoneChange {
  if (change.kind === "others") return { ...change, before, localAfter };
  const { selectionBefore, selectionAfter, kind } = change;
  return {
    kind,
    before,
    localAfter,
    ...(selectionBefore && change.before.text === before.text && { selectionBefore }),
    ...(selectionAfter && change.localAfter.text === localAfter.text && { selectionAfter }),
  };
}

export const canUndo = ({ own, others }: NoteHistory, note: NuvrelNote, only?: UndoableChanges): boolean =>
  findNewest(own, others, note, only) !== undefined;

function findNewest(
  own: readonly OwnChange[],
  others: readonly NoteChange[],
  note: NuvrelNote,
  only: UndoableChanges | undefined,
): OwnChange | NoteChange | undefined {
  if (only === "recorded") return own.at(-1) ?? others.at(-1);
  if (only) return own.findLast(({ kind }) => kind === only) ?? findLastDrawing(note);
  return own.at(-1) ?? others.at(-1) ?? findLastDrawing(note);
}

/** Drawings that were there before the window was opened can be taken back as well, the newest first. */
function findLastDrawing(note: NuvrelNote): OwnChange | undefined {
  if (note.drawings.length === 0) return undefined;
  return { kind: "drawing", before: { ...note, drawings: note.drawings.slice(0, -1) }, localAfter: note };
}

/** The current note with what led from one state to another done in it, whatever else has changed since. */
export const repeatChange = (from: NuvrelNote, to: NuvrelNote, current: NuvrelNote): NuvrelNote =>
  takeBack({ before: to, localAfter: from }, current).at(-1)!.note;

function repeat(
  from: NuvrelNote,
  to: NuvrelNote,
  current: NuvrelNote,
  left?: LeftText,
  selection?: TextSelection,
  isInFront = false,
): RepeatedNoteChange {
  const { note, kept } = repeatNoteChange(settle(to, current), settle(from, current), current, {
    left: left?.text === current.text ? left.runs : undefined,
    caret: selection?.end,
    isInFront,
  });
  return { note: { ...note, updatedAt: current.updatedAt }, kept };
}

/**
 * The state as if nothing but its content had ever differed from the current note. Its times, its layout and the
 * progress of its uploads are no changes that anybody would take back.
 */
function settle(state: NuvrelNote, current: NuvrelNote): NuvrelNote {
  const uploads = new Map(current.attachments.map(({ id, uploadingDeviceId }) => [id, uploadingDeviceId]));
  const attachments = state.attachments.map(({ uploadingDeviceId: _, ...attachment }) => {
    const uploadingDeviceId = uploads.get(attachment.id);
    return uploadingDeviceId ? { ...attachment, uploadingDeviceId } : attachment;
  }) as NuvrelNote["attachments"];
  const { richText: _, ...rest } = current;
  const { text, richText, drawings, color } = state;
  return { ...rest, text, attachments, drawings, color, ...(richText && { richText }) };
}

/** Two changes as one, without what others did between them. */
const joinChanges = <Change extends EditHistoryEntry>(first: Change, second: EditHistoryEntry): Change => ({
  ...first,
  ...second,
  before: hasSameContent(first.localAfter, second.before)
    ? first.before
    : repeatChange(first.localAfter, first.before, second.before),
});

function joinOldest(own: OwnChange[], kind: OwnChange["kind"]): OwnChange[] {
  const same = own.filter((change) => change.kind === kind);
  if (same.length <= MAX_STEPS) return own;
  const [first, second] = same as [OwnChange, OwnChange];
  const { selectionBefore } = first;
  const joined = { ...joinChanges(first, second), ...(selectionBefore && { selectionBefore }) };
  return own.filter((change) => change !== first).map((change) => (change === second ? joined : change));
}

/** The selection of that time where the text is the same again, else the caret behind what has changed. */
function findSelection(
  before: NuvrelNote,
  after: NuvrelNote,
  state: NuvrelNote,
  selection: TextSelection | undefined,
): TextSelection | null {
  if (before.text === after.text) return null;
  if (selection && after.text === state.text) return selection;
  return caretAt(textEditSpan(before.text, after.text).nextEnd);
}
