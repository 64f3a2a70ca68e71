import { createNoteFinder } from "../../document/createNoteFinder.js";
import { findNote } from "../../document/findNote.js";
import type { LiveDocument } from "../../document/types.js";
import type { NuvrelNote } from "../../note/types.js";
import { textEditSpan } from "../richText/textEditSpan.js";

/**
 * Notes as they were on the way from one document to a later one, oldest first. From each to the next, one piece of text came
 * or went. So going through them tells exactly what somebody did, where the first and the last text alone can be read in more
 * than one way.
 */
export type Waypoints = readonly NuvrelNote[];

/** Some minutes of lively writing. Each travels with a whole document. */
const MAX_WAYPOINTS = 40;

/** The notes of both documents whose text differs, as each has them. */
function findRewritten(
  previous: LiveDocument,
  next: LiveDocument,
): { before: NuvrelNote; after: NuvrelNote }[] {
  const findPrevious = createNoteFinder(previous);
  return [next.live, ...(next.pins === previous.pins ? [] : next.pins)].flatMap((after, place) => {
    const before = findPrevious(after.id, place);
    return before && before.text !== after.text ? { before, after } : [];
  });
}

/** The way from `base` after one more change, which made `next` of `previous`. */
export function continueWay(
  waypoints: Waypoints,
  base: LiveDocument,
  previous: LiveDocument,
  next: LiveDocument,
): Waypoints {
  const added = findRewritten(previous, next).flatMap(({ before, after }) => {
    const last = waypoints.findLast(({ id }) => id === before.id) ?? findNote(base, before.id);
    return last && isWaypoint(last.text, before.text, after.text) ? before : [];
  });
  return added.length === 0 ? waypoints : thinOut([...waypoints, ...added]);
}

/** Whether what became of the last waypoint is told better by way of `previous`. */
function isWaypoint(last: string, previous: string, next: string): boolean {
  if (last === previous) return false;
  const shift = findShift(last, next);
  return shift === UNSURE || shift > findShift(last, previous);
}

const UNSURE = Number.POSITIVE_INFINITY;

/**
 * How sure it is what made the later text of the earlier one, when only the two are compared. One piece came or went: then by
 * how many letters it may as well have stood further ahead, as where equal ones meet. Else nobody can be sure.
 */
function findShift(earlier: string, later: string): number {
  const { prefix, previousEnd, nextEnd } = textEditSpan(earlier, later);
  if (prefix < previousEnd && prefix < nextEnd) return UNSURE;
  const [longer, end] = prefix < previousEnd ? [earlier, previousEnd] : [later, nextEnd];
  let shift = 0;
  while (shift < prefix && longer[prefix - 1 - shift] === longer[end - 1 - shift]) shift++;
  return shift;
}

/** Whoever writes on for long loses every second one. What remains still tells more than nothing. */
const thinOut = (waypoints: Waypoints): Waypoints =>
  waypoints.length > MAX_WAYPOINTS ? waypoints.filter((_, index) => index % 2 === 1) : waypoints;

/** What is left of the way when somebody surely has a document of it: it goes on from there. */
export function shortenWay(waypoints: Waypoints, base: LiveDocument, reached: LiveDocument): Waypoints {
  const notes = new Map(findRewritten(base, reached).map(({ after }) => [after.id, after]));
  const left = waypoints.filter(({ id, updatedAt }) => updatedAt > (notes.get(id)?.updatedAt ?? -1));
  return [...notes.values(), ...left];
}

/**
 * The documents by way of which the newest one came about, without itself. Only those that matter to `others`, the document
 * that it is to be joined with: a note in which nobody else has written needs no such care.
 */
export function listWay(
  waypoints: Waypoints,
  base: LiveDocument,
  newest: LiveDocument,
  others: LiveDocument,
): LiveDocument[] {
  const ids = new Set(waypoints.map(({ id }) => id));
  const shared = new Set([...ids].filter((id) => isWrittenByOthers(id, waypoints, [base, newest], others)));
  const way: LiveDocument[] = [];
  let document = newest;
  for (const earlier of waypoints.toReversed()) {
    if (!shared.has(earlier.id)) continue;
    const restore = (note: NuvrelNote) => (note.id === earlier.id ? restoreText(note, earlier) : note);
    const live = restore(document.live);
    const active = document.active === document.live ? live : restore(document.active);
    document = { ...document, active, live, pins: document.pins.map(restore) };
    way.unshift(document);
  }
  return way;
}

/** Whether the others' document has a text of that note that isn't from this way. */
function isWrittenByOthers(
  id: string,
  waypoints: Waypoints,
  [base, newest]: [LiveDocument, LiveDocument],
  others: LiveDocument,
): boolean {
  const [first, last, theirs] = [base, newest, others].map((document) => findNote(document, id));
  if (!first || !last || !theirs) return false;
  // The same text at another time: somebody may have deleted letters of it and typed them anew.
  if (theirs.text === first.text) return theirs.updatedAt !== first.updatedAt;
  const texts = [first, ...waypoints.filter((note) => note.id === id), last].map(({ text }) => text);
  return !texts.some((text, index) => text === theirs.text || isBetween(texts[index - 1], theirs.text, text));
}

/** Whether somebody who made the second text of the first, letter by letter, had that text in between. */
function isBetween(first: string | undefined, text: string, second: string): boolean {
  if (first === undefined) return false;
  const isOnWay = (text.length - first.length) * (second.length - text.length) > 0;
  return isOnWay && findShift(first, text) < UNSURE && findShift(text, second) < UNSURE;
}

function restoreText({ richText: _, ...note }: NuvrelNote, earlier: NuvrelNote): NuvrelNote {
  const { text, attachments, richText, updatedAt } = earlier;
  return { ...note, text, attachments, updatedAt, ...(richText && { richText }) };
}
