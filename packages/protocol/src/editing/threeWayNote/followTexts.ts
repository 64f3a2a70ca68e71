import { createNoteFinder } from "../../document/createNoteFinder.js";
import type { LiveDocument } from "../../document/types.js";
import type { NuvrelNote } from "../../note/types.js";
import { compareBetween } from "./compareBetween.js";
import {
  type ComparingBudget,
  createComparingBudget,
  findTextChanges,
  findTypedChanges,
  type PlacedText,
} from "./findTextChanges.js";
import { joinNoteTexts } from "./joinNotes.js";
import {
  addWritten,
  composeRuns,
  findChangesBetween,
  findRunsBetween,
  followWritten,
  keepAll,
  type TextChange,
  type TextRun,
  type WrittenText,
} from "./textRuns.js";

/** What a client knows of a note's text in the room, beyond what the text itself tells. */
export interface KeptText {
  /** What it has of the client's own text. Absent while both are the same. */
  runs?: readonly TextRun[];
  /** What others have written, in the text as they left it. They go on at its end, whatever equal letters follow. */
  others?: { text: PlacedText; written: WrittenText };
  /** What the client itself has written, in its own text. */
  own?: WrittenText;
}

/** By note id; of a note that isn't in it, nothing is known. */
export type KeptTexts = ReadonlyMap<string, KeptText>;

export const NO_KEPT_TEXTS: KeptTexts = new Map();

/** One step of a document: a client's own, or the room's. */
export interface DocumentStep {
  before: LiveDocument;
  after: LiveDocument;
}

/**
 * What is known one step later. `own` leads to what the room answers; it stands still while others write. So a client that
 * has something under way recognises each letter that comes back to it, and needn't compare its text with all that the
 * others have written until then. `isUnsure`: after a lost connection, the room may also have what the client has sent.
 */
export function followTexts(
  known: KeptTexts,
  own: DocumentStep,
  room: DocumentStep,
  isUnsure = false,
): KeptTexts {
  const isSameBoard = own.before.pins === own.after.pins && room.before.pins === room.after.pins;
  const [findBefore, findAfter, findCurrent] = [own.before, own.after, room.before].map((document) =>
    createNoteFinder(isSameBoard ? { ...document, pins: [] } : document),
  );
  const followed = new Map(isSameBoard ? known : []);
  const budget = createComparingBudget();
  for (const [place, next] of [room.after.live, ...(isSameBoard ? [] : room.after.pins)].entries()) {
    const { id } = next;
    const [before, after, current] = [findBefore, findAfter, findCurrent].map((find) => find!(id, place));
    const texts = before && after && current && { before, after, current, next, isUnsure, budget };
    const text = texts && followText(known.get(id), texts);
    if (text) followed.set(id, text);
    else followed.delete(id);
  }
  return followed.size === 0 ? NO_KEPT_TEXTS : followed;
}

/** What is still known once the client shows the room's document, which is its own from then on. */
export const adoptTexts = (known: KeptTexts): KeptTexts =>
  known.size === 0 ? known : new Map(Array.from(known, ([id, text]) => [id, adoptText(text)]));

function adoptText({ runs, own, ...others }: KeptText): KeptText {
  return own ? { ...others, own: runs ? followWritten(runs, own) : own } : others;
}

/** A text of the client and what it became, and the same of the room. */
interface TextSteps extends Record<"before" | "after" | "current" | "next", NuvrelNote> {
  isUnsure: boolean;
  budget: ComparingBudget;
}

function followText(
  known: KeptText | undefined,
  { before, after, current, next, isUnsure, budget }: TextSteps,
): KeptText | undefined {
  const stands = before.text === after.text;
  if (stands && current.text === next.text) return known;
  if (stands) return followOthers(known, { before, current, next, isUnsure, budget });
  const { own = [] } = known ?? {};
  const addOwn = (changes: readonly TextChange[]) => addWritten(own, changes, before.text.length);
  const findOwn = () => findTypedChanges(before, after, { findWritten: () => own }, budget);
  // Nobody else writes here: nearly always.
  if (!known?.runs && before.text === current.text && after.text === next.text)
    return { ...known, own: addOwn(findOwn()) };
  const kept = known?.runs ?? findKeptRuns(before, current, budget);
  // The room has joined the two, and does it the same way again.
  const joined = joinNoteTexts(
    { base: before, current, incoming: after },
    { kept, findWritten: () => own, budget },
  );
  if (joined?.bundle.text === next.text)
    return { ...known, runs: joined.kept.incoming, own: addOwn(joined.changes) };
  const changes = findOwn();
  const left = findRunsBetween(changes, before.text.length);
  return {
    ...known,
    runs: findRunsByWayOf(kept, left, { after, current, next, budget }),
    own: addOwn(changes),
  };
}

function followOthers(
  known: KeptText | undefined,
  { before, current, next, isUnsure, budget }: Omit<TextSteps, "after">,
): KeptText {
  const kept = known?.runs ?? findKeptRuns(before, current, budget);
  const written = findWritten(known, current, budget);
  const own = isUnsure ? followWritten(kept, known?.own ?? []) : [];
  const places = [...written, ...own];
  const changes = findTypedChanges(current, next, { findWritten: () => places }, budget);
  return {
    ...known,
    runs: composeRuns(kept, findRunsBetween(changes, current.text.length)),
    others: { text: next, written: addWritten(written, changes, current.text.length) },
  };
}

/**
 * As far as comparing tells, where the room may have had the client's letters before, as after a lost connection. `left`:
 * what the client's own text has of its former one. Only what lies between known letters is compared.
 */
function findRunsByWayOf(
  kept: readonly TextRun[],
  left: readonly TextRun[],
  { after, current, next, budget }: Omit<TextSteps, "before" | "isUnsure">,
): readonly TextRun[] {
  const back = left.map(({ from, to, length }) => ({ from: to, to: from, length }));
  const common = composeRuns(back, kept);
  // The client goes on where the room has what may be its letters.
  const places = findChangesBetween(common, after.text.length, current.text.length)
    .filter(({ start, end }) => start < end)
    .map(({ nextStart, nextEnd }) => ({ start: nextStart, end: nextEnd }));
  const made = findTextChanges(current, next, { findWritten: () => places }, budget);
  const known = composeRuns(common, findRunsBetween(made, current.text.length));
  return findRunsBetween(compareBetween(known, after, next, budget), after.text.length);
}

function findWritten(known: KeptText | undefined, current: PlacedText, budget: ComparingBudget): WrittenText {
  if (!known?.others) return [];
  const { text, written } = known.others;
  return text.text === current.text ? written : followWritten(findKeptRuns(text, current, budget), written);
}

/** What the later text has of the earlier one, as far as comparing tells. */
export const findKeptRuns = (
  earlier: PlacedText,
  later: PlacedText,
  budget?: ComparingBudget,
): readonly TextRun[] =>
  earlier.text === later.text
    ? keepAll(earlier.text)
    : findRunsBetween(findTextChanges(earlier, later, undefined, budget), earlier.text.length);
