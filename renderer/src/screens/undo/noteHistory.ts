import {
  appendEditHistoryEntry,
  caretAt,
  composeRuns,
  deepEqual,
  type EditHistoryEntry,
  findKeptRuns,
  followStretch,
  hasSameContent,
  holdsRuns,
  isSameButForColor,
  keepAll,
  MAX_EDIT_HISTORY_ENTRIES,
  MEDIA_PLACEHOLDER,
  type NuvrelNote,
  type RepeatedNoteChange,
  rememberEach,
  repeatNoteChange,
  setRichTextScale,
  type TextRun,
  type TextSelection,
  textEditSpan,
} from "@vantorel/protocol";

/**
 * Changes of either kind that can be taken back one by one. Of more, some are joined: undoing everything leads to the
 * start.
 */
const MAX_STEPS = 100;

/** What a later text of the note has of one that a change led to. To compare the two wouldn't tell equal letters apart. */
interface LeftText {
  readonly text: string;
  readonly runs: readonly TextRun[];
}

const leaveAll = ({ text }: NuvrelNote): LeftText => ({ text, runs: keepAll(text) });

interface NoteChange extends EditHistoryEntry {
  /** In the note as it is now, else as it was when the next change was made. Others' changes have it once taken back. */
  left?: LeftText;
  /** Where the user was. */
  selectionBefore?: TextSelection;
  selectionAfter?: TextSelection;
}

export interface OwnChange extends NoteChange {
  /** The tools of drawing mode take back nothing else than drawings. */
  kind: "editing" | "drawing";
  /** The last letter that was typed, where the change is nothing but typing; that was deleted, where it's nothing else. */
  letter?: string;
  isDeleted?: boolean;
}

/** How a change is remembered: as a step of its own, or as more of the drawing before it. */
export type ChangeRecord = Pick<OwnChange, "kind" | "selectionBefore" | "selectionAfter"> | "continued";

/** What a change goes on with: it is more of the one before, or the way back from one, or back to it. */
export type Continuation = "continued" | "undone" | "redone";

/** What was taken back, and can be repeated. */
type UndoneChange = OwnChange | (NoteChange & { kind: "others" });

/** What can be taken back in one note, oldest first. Notes are never changed in place, so it holds them as they are. */
export interface NoteHistory {
  readonly own: readonly OwnChange[];
  /** What arrived from other devices. It is taken back only when nothing done here is left. */
  readonly others: readonly NoteChange[];
  readonly undone: readonly UndoneChange[];
}

export const EMPTY_HISTORY: NoteHistory = { own: [], others: [], undone: [] };

export type UndoableChanges = "drawing" | "recorded";

/** What an undo or redo comes to. */
export interface HistoryStep {
  history: NoteHistory;
  /** As it is then: the very same one where nothing is left to do. */
  note: NuvrelNote;
  /** Where the user goes on; null where the text stays as it is. */
  selection: TextSelection | null;
}

/** A change made here. Nothing that was taken back before it can be repeated after it. */
export function recordChange(
  history: NoteHistory,
  change: EditHistoryEntry,
  record: ChangeRecord,
): NoteHistory {
  const next = createOwnChange(change, record);
  const continued = findContinuedStep(history, change, record);
  return {
    ...history,
    own: continued
      ? joinSteps([...history.own, next], continued, next)
      : [...makeRoom(history.own, MAX_STEPS, ({ kind }) => kind === next.kind), next],
    undone: [],
  };
}

function createOwnChange(change: EditHistoryEntry, record: ChangeRecord): OwnChange {
  const made: OwnChange = { ...(record === "continued" ? { kind: "drawing" } : record), ...change };
  return { ...made, left: leaveAll(change.localAfter), ...findKeystroke(made) };
}

/** Nothing where the change is anything else than one letter, typed at the caret or over what was selected, or deleted there. */
function findKeystroke({
  before,
  localAfter,
  selectionBefore,
  selectionAfter,
}: OwnChange): Pick<OwnChange, "letter" | "isDeleted"> {
  if (!selectionBefore || !selectionAfter || before.text === localAfter.text) return {};
  const { start, end } = selectionBefore;
  const growth = localAfter.text.length - before.text.length;
  const isDeleted = start === end && growth < 0;
  const letter = isDeleted
    ? before.text.substr(selectionAfter.end, -growth)
    : localAfter.text.slice(start, selectionAfter.end);
  const isAll = isDeleted || growth === letter.length - (end - start);
  return isAll && [...letter].length === 1 ? { letter, isDeleted } : {};
}

/**
 * The step that the change is more of. A gesture with a drawing tool reports what it has drawn so far, and a word comes and goes
 * letter by letter, up to the blanks behind it. The slider for the text size reports each size that it passes.
 */
export function findContinuedStep(
  { own }: NoteHistory,
  change: EditHistoryEntry,
  record: ChangeRecord,
): OwnChange | undefined {
  if (record === "continued") return own.findLast(({ kind }) => kind === "drawing");
  const newest = own.at(-1);
  const sized = findSizedStretch({ ...record, ...change });
  if (newest && sized) return deepEqual(findSizedStretch(newest), sized) ? newest : undefined;
  const { selectionBefore, letter, isDeleted } = createOwnChange(change, record);
  if (!newest?.letter || !letter || newest.isDeleted !== isDeleted) return undefined;
  if (!isOneWord(newest.letter, letter)) return undefined;
  const caret = findEndOfTyping(newest, change.before);
  return selectionBefore?.start === caret && selectionBefore?.end === caret ? newest : undefined;
}

/** The selected text where the change gives it another size, and does nothing else. */
function findSizedStretch({ before, localAfter, selectionBefore }: OwnChange): TextSelection | undefined {
  if (before.text !== localAfter.text || deepEqual(before.richText, localAfter.richText)) return undefined;
  const [former, sizeless] = [before, localAfter].map(({ text, richText }) =>
    setRichTextScale(text, richText, { start: 0, end: text.length }, 1),
  );
  return deepEqual(former, sizeless) ? selectionBefore : undefined;
}

/**
 * Where the last letter ends that was typed, or stood that was deleted, wherever others have written since. Undefined where they
 * have deleted it: it comes back with an undo of that, and is a word of its own.
 */
function findEndOfTyping(newest: OwnChange, note: NuvrelNote): number | undefined {
  const { left, selectionAfter, letter = "", isDeleted } = newest;
  if (left?.text !== note.text || !selectionAfter) return undefined;
  const { end } = selectionAfter;
  const last = followStretch(left.runs, { start: isDeleted ? end : end - letter.length, end }).at(-1)!;
  return isDeleted || last.start < last.end ? last.end : undefined;
}

/** Whether a letter is more of the word that ends with the last one. The blanks behind a word are, a picture never is. */
const isOneWord = (last: string, next: string): boolean =>
  ![last, next].includes(MEDIA_PLACEHOLDER) && (last.trim() !== "" || next.trim() === "");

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
  const others =
    continueWord(history.others, entry) ??
    appendEditHistoryEntry(makeRoom(history.others, MAX_EDIT_HISTORY_ENTRIES), entry);
  if (before.text === localAfter.text) return { ...history, others };
  const isTrue = known && holdsRuns(known, before.text, localAfter.text);
  const kept = isTrue ? known : findKeptRuns(before, localAfter);
  return {
    own: followNewest(history.own, before, localAfter, kept),
    others,
    undone: followNewest(history.undone, before, localAfter, kept),
  };
}

/** Others' changes where the new one is more of the word that the last one began; null where it isn't. */
function continueWord(others: readonly NoteChange[], entry: EditHistoryEntry): readonly NoteChange[] | null {
  const newest = others.at(-1);
  const { before, localAfter } = entry;
  // Otherwise something was done here in between.
  if (!newest || !hasSameContent(newest.localAfter, before)) return null;
  const begun = textEditSpan(newest.before.text, before.text);
  const added = textEditSpan(before.text, localAfter.text);
  const isNext =
    begun.prefix < begun.nextEnd && begun.nextEnd === added.prefix && added.prefix < added.nextEnd;
  if (!isNext || !isOneWord(before.text.charAt(added.prefix - 1), localAfter.text.charAt(added.prefix)))
    return null;
  const isTyped = [newest, entry].every((change) => measureChange(change).deleted === 0);
  return isTyped ? [...others.slice(0, -1), { before: newest.before, localAfter }] : null;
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

/** What was done here, after others' change was taken back or repeated: what hadn't shown below that may show again. */
const followOwn = ({ own }: NoteHistory, before: NuvrelNote, after: NuvrelNote): readonly OwnChange[] =>
  followNewest(own, before, after, findKeptRuns(before, after));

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
  let isBroughtBack = false;
  for (;;) {
    const change = findNewest(own, others, note, only);
    // Others have brought back what was deleted while the user reached for undo: what was done before that stays.
    if (isBroughtBack && !(change && isDeletion(change)))
      return { history: { ...history, own, others }, note, selection: null };
    if (!change) return null;
    own = own.filter((other) => other !== change);
    others = others.filter((other) => other !== change);
    if ("kind" in change && isTextCleared(change, note)) continue;
    const { note: changed, kept } = repeat(
      change.localAfter,
      change.before,
      note,
      change.left,
      change.selectionAfter,
    );
    own = followNewest(own, change.before, changed, kept);
    // A note gets its colour with the first thing in it. Once others have deleted that, the colour alone is nothing to take back.
    const isColoring = isSameButForColor(change.before, change.localAfter);
    if (isColoring ? hasSameContent(changed, note) : isSameButForColor(changed, note)) {
      isBroughtBack ||= isDeletion(change);
      continue;
    }
    const takenBack: UndoneChange = "kind" in change ? change : { ...change, kind: "others" };
    if (takenBack.kind === "others" && !isBroughtBack) own = followOwn(history, note, changed);
    const undone = [...history.undone, { ...placeChange(takenBack, changed, note), left: leaveAll(changed) }];
    return {
      history: { own, others, undone },
      note: changed,
      selection: findSelection(note, changed, change.before, change.selectionBefore),
    };
  }
}

/** Whether others have deleted all that a change of the text had led to. A word that was deleted before would come back alone. */
const isTextCleared = ({ before, localAfter }: EditHistoryEntry, note: NuvrelNote): boolean =>
  note.text === "" && localAfter.text !== "" && before.text !== localAfter.text;

function isDeletion(change: EditHistoryEntry): boolean {
  const { added, deleted } = measureChange(change);
  return deleted > 0 && added === 0;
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
    const repeated = { ...placeChange(change, note, changed), left: leaveAll(changed) };
    return {
      history:
        repeated.kind === "others"
          ? { own: followOwn(history, note, changed), others: [...history.others, repeated], undone }
          : { ...history, own: [...history.own, repeated], undone },
      note: changed,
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
  repeat(from, to, current).note;

function repeat(
  from: NuvrelNote,
  to: NuvrelNote,
  current: NuvrelNote,
  left?: LeftText,
  selection?: TextSelection,
): RepeatedNoteChange {
  const { updatedAt, drawings } = current;
  // To compare and copy thousands of drawings would take 60 ms for each letter that is typed while others write.
  const textOnly = deepEqual(from.drawings, to.drawings) && { drawings: [] };
  const { note, kept } = repeatNoteChange(
    { ...settle(to, current), ...textOnly },
    { ...settle(from, current), ...textOnly },
    { ...current, ...textOnly },
    { left: left?.text === current.text ? left.runs : undefined, caret: selection?.end },
  );
  return { note: { ...note, ...(textOnly && { drawings }), updatedAt }, kept };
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
export const joinChanges = (first: EditHistoryEntry, second: EditHistoryEntry): EditHistoryEntry => ({
  before: leaveOut(first, second.before).note,
  localAfter: second.localAfter,
});

/** A later note as it would be without the change, and what it has of the one before the change. */
const leaveOut = (change: NoteChange, later: NuvrelNote): RepeatedNoteChange =>
  hasSameContent(change.localAfter, later)
    ? { note: change.before, kept: keepAll(change.before.text) }
    : repeat(change.localAfter, change.before, later, change.left, change.selectionAfter);

function joinSteps<Step extends NoteChange>(all: readonly Step[], first: Step, second: Step): Step[] {
  const { note: before, kept } = leaveOut(first, second.before);
  // Where others have written in between, it would stand elsewhere.
  const selectionBefore = before.text === first.before.text ? first.selectionBefore : undefined;
  const joined = { ...second, before, selectionBefore };
  const index = all.indexOf(first);
  return [
    ...followNewest(all.slice(0, index), first.before, before, kept),
    ...all.slice(index + 1).map((step) => (step === second ? joined : step)),
  ];
}

/**
 * Room for one more of the steps that count, which stays a step of its own. Where there are as many as there may be, joins
 * the two between which the least stood that is lost with that, the oldest first.
 */
function makeRoom<Step extends NoteChange>(
  all: readonly Step[],
  most: number,
  counts: (step: Step) => boolean = () => true,
): readonly Step[] {
  const steps = all.filter(counts);
  if (steps.length < most) return all;
  const losses = steps.slice(1).map((second, index) => countLost(steps[index]!, second));
  const least = losses.indexOf(Math.min(...losses));
  return joinSteps(all, steps[least]!, steps[least + 1]!);
}

/**
 * Letters and drawings between two changes that may be neither before them nor after them. There are none where the second
 * only adds something, or the first only deletes.
 */
export const countLost = (first: EditHistoryEntry, second: EditHistoryEntry): number =>
  Math.min(measureChange(first).added, measureChange(second).deleted);

const measureChange = rememberEach(({ before, localAfter }: EditHistoryEntry) => {
  const { prefix, previousEnd, nextEnd } = textEditSpan(before.text, localAfter.text);
  const countMissing = (from: NuvrelNote, to: NuvrelNote) => {
    const others = new Map(to.drawings.map((drawing) => [drawing.id, drawing]));
    return from.drawings.filter((drawing) => !deepEqual(drawing, others.get(drawing.id))).length;
  };
  return {
    added: nextEnd - prefix + countMissing(localAfter, before),
    deleted: previousEnd - prefix + countMissing(before, localAfter),
  };
});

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
