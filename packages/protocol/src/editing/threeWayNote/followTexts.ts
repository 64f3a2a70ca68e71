import { createNoteFinder } from "../../document/createNoteFinder.js";
import type { LiveDocument } from "../../document/types.js";
import type { NuvrelNote } from "../../note/types.js";
import { compareWithin } from "./compareWithin.js";
import { findTextChanges, type PlacedText } from "./findTextChanges.js";
import { joinNoteTexts } from "./joinNotes.js";
import {
  addWritten,
  composeRuns,
  findChangesBetween,
  findRunsBetween,
  followWritten,
  keepAll,
  type TextRun,
  type WrittenText,
} from "./textRuns.js";

/** What a client knows of a note's text in the room, beyond what the text itself tells. */
export interface KeptText {
  /** What it has of the client's own text. Absent while both are the same. */
  runs?: readonly TextRun[];
  /** What others have written, in the text as they left it. They go on at its end, whatever equal letters follow. */
  others?: { text: PlacedText; written: WrittenText };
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
 * others have written until then.
 */
export function followTexts(known: KeptTexts, own: DocumentStep, room: DocumentStep): KeptTexts {
  const isSameBoard = own.before.pins === own.after.pins && room.before.pins === room.after.pins;
  const [findBefore, findAfter, findCurrent] = [own.before, own.after, room.before].map((document) =>
    createNoteFinder(isSameBoard ? { ...document, pins: [] } : document),
  );
  const followed = new Map(isSameBoard ? known : []);
  for (const [place, next] of [room.after.live, ...(isSameBoard ? [] : room.after.pins)].entries()) {
    const { id } = next;
    const [before, after, current] = [findBefore, findAfter, findCurrent].map((find) => find!(id, place));
    const text = before && after && current && followText(known.get(id), { before, after, current, next });
    if (text) followed.set(id, text);
    else followed.delete(id);
  }
  return followed.size === 0 ? NO_KEPT_TEXTS : followed;
}

/** What is still known once the client shows the room's document. */
export const adoptTexts = (known: KeptTexts): KeptTexts =>
  known.size === 0 ? known : new Map(Array.from(known, ([id, { runs: _, ...rest }]) => [id, rest]));

/** A text of the client and what it became, and the same of the room. */
type TextSteps = Record<"before" | "after" | "current" | "next", NuvrelNote>;

function followText(
  known: KeptText | undefined,
  { before, after, current, next }: TextSteps,
): KeptText | undefined {
  const stands = before.text === after.text;
  if (stands && current.text === next.text) return known;
  // Nobody else writes here: nearly always.
  if (!known?.runs && before.text === current.text && after.text === next.text) return known;
  const kept = known?.runs ?? findKeptRuns(before, current);
  if (stands) {
    const written = findWritten(known, current);
    // Where somebody has deleted a word, another seldom writes: who is in a sentence goes on there.
    const isEmpty = ({ start, end }: { start: number; end: number }) => start === end;
    const likely = written.toSorted((left, right) => Number(isEmpty(left)) - Number(isEmpty(right)));
    const changes = findTextChanges(current, next, likely);
    return {
      runs: composeRuns(kept, findRunsBetween(changes, current.text.length)),
      others: { text: next, written: addWritten(written, changes, current.text.length) },
    };
  }
  // The room has joined the two, and does it the same way again. Only it knows where the client has written before.
  for (const written of [[], [{ start: 0, end: before.text.length }]]) {
    const joined = joinNoteTexts({ base: before, current, incoming: after }, { kept, written });
    if (joined?.bundle.text === next.text) return { ...known, runs: joined.kept.incoming };
  }
  return { ...known, runs: findRunsByWayOf(kept, { before, after, current, next }) };
}

/**
 * As far as comparing tells, where the room may have had the client's letters before, as after a lost connection. Only what
 * lies between known ones is compared.
 */
function findRunsByWayOf(
  kept: readonly TextRun[],
  { before, after, current, next }: TextSteps,
): readonly TextRun[] {
  const own = findKeptRuns(before, after).map(({ from, to, length }) => ({ from: to, to: from, length }));
  const known = composeRuns(composeRuns(own, kept), findKeptRuns(current, next));
  const changes = findChangesBetween(known, after.text.length, next.text.length);
  return findRunsBetween(
    changes.flatMap((change) => compareWithin(after, next, change)),
    after.text.length,
  );
}

function findWritten(known: KeptText | undefined, current: PlacedText): WrittenText {
  if (!known?.others) return [];
  const { text, written } = known.others;
  return text.text === current.text ? written : followWritten(findKeptRuns(text, current), written);
}

/** What the later text has of the earlier one, as far as comparing tells. */
export const findKeptRuns = (earlier: PlacedText, later: PlacedText): readonly TextRun[] =>
  earlier.text === later.text
    ? keepAll(earlier.text)
    : findRunsBetween(findTextChanges(earlier, later), earlier.text.length);
