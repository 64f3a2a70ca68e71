import { createNoteFinder } from "../../document/createNoteFinder.js";
import type { LiveDocument } from "../../document/types.js";
import type { NuvrelNote } from "../../note/types.js";
import { findTextChanges } from "./findTextChanges.js";
import { joinNoteTexts } from "./joinNotes.js";
import { composeRuns, findRunsBetween, keepAll, type TextRun } from "./textRuns.js";

/** By note id, what later texts have of earlier ones. Of a note that isn't in it, only the texts themselves tell. */
export type KeptTexts = ReadonlyMap<string, readonly TextRun[]>;

export const NO_KEPT_TEXTS: KeptTexts = new Map();

/** One step of a document: a client's own, or the room's. */
export interface DocumentStep {
  before: LiveDocument;
  after: LiveDocument;
}

/**
 * What the room's texts have of a client's own, one step later. `kept` is that from before; at first, both have the same
 * texts. `own` leads to what the room answers; it stands still while others write. So a client that has something under way
 * knows each letter that comes back to it, and needn't compare its text with all that the others have written until then.
 */
export function followTexts(kept: KeptTexts, own: DocumentStep, room: DocumentStep): KeptTexts {
  const isSameBoard = own.before.pins === own.after.pins && room.before.pins === room.after.pins;
  const [findBefore, findAfter, findCurrent] = [own.before, own.after, room.before].map((document) =>
    createNoteFinder(isSameBoard ? { ...document, pins: [] } : document),
  );
  const followed = new Map(isSameBoard ? kept : []);
  for (const [place, next] of [room.after.live, ...(isSameBoard ? [] : room.after.pins)].entries()) {
    const { id } = next;
    const [before, after, current] = [findBefore, findAfter, findCurrent].map((find) => find!(id, place));
    const runs = before && after && current && followText(kept.get(id), { before, after, current, next });
    if (runs) followed.set(id, runs);
    else followed.delete(id);
  }
  return followed.size === 0 ? NO_KEPT_TEXTS : followed;
}

/** A text of the client and what it became, and the same of the room. */
type TextSteps = Record<"before" | "after" | "current" | "next", NuvrelNote>;

function followText(
  known: readonly TextRun[] | undefined,
  { before, after, current, next }: TextSteps,
): readonly TextRun[] | undefined {
  const stands = before.text === after.text;
  if (stands && current.text === next.text) return known;
  // Nobody else writes here: nearly always.
  if (!known && before.text === current.text && after.text === next.text) return undefined;
  const kept = known ?? findKeptRuns(before, current);
  if (stands) return composeRuns(kept, findKeptRuns(current, next));
  // The room has joined the two, and does it the same way again. Only it knows where the client has written before.
  for (const written of [[], [{ start: 0, end: before.text.length }]]) {
    const joined = joinNoteTexts({ base: before, current, incoming: after }, { kept, written });
    if (joined?.bundle.text === next.text) return joined.kept.incoming;
  }
  return findKeptRuns(after, next);
}

/** What the later text has of the earlier one, as far as comparing tells. */
export const findKeptRuns = (earlier: NuvrelNote, later: NuvrelNote): readonly TextRun[] =>
  earlier.text === later.text
    ? keepAll(earlier.text)
    : findRunsBetween(findTextChanges(earlier, later), earlier.text.length);
