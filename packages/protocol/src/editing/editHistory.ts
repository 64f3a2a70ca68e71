import type { LiveDocument } from "../document/types.js";
import type { DrawingPath, DrawingPoint, NuvrelNote } from "../note/types.js";
import { canonicalJson } from "../values/canonicalJson.js";
import { deepEqual } from "../values/equality.js";
import { normalizeRichText } from "./richText/normalizeRichText.js";
import { textEditSpan } from "./richText/textEditSpan.js";

/** Changes that can be undone per note. */
export const MAX_EDIT_HISTORY_ENTRIES = 80;

/** One change of a note. Editors add fields of their own, which travel along. */
export interface EditHistoryEntry {
  before: NuvrelNote;
  /** The same note as this window's change left it. */
  localAfter: NuvrelNote;
}

/** Windows may still hold notes from before there were drawings. */
const drawingsOf = (note: Pick<NuvrelNote, "drawings">): DrawingPath[] => note.drawings ?? [];

type EditableContent = Pick<NuvrelNote, "text" | "richText" | "attachments" | "drawings" | "color">;

/** A text that two notes share exactly when a user would call their content the same. */
export const noteEditFingerprint = (note: EditableContent): string =>
  canonicalJson({
    text: note.text,
    richText: normalizeRichText(note.text, note.richText),
    attachments: note.attachments.map(({ uploadingDeviceId: _, ...attachment }) => attachment),
    drawings: drawingsOf(note),
    color: note.color ?? null,
  });

/**
 * Whether two notes have the same fingerprint. This is asked of every note at every change of a document, so notes
 * are compared as they stand and only what differs then is written out: 2000 pins take 10 ms instead of 110.
 */
export function hasSameContent(left: NuvrelNote, right: NuvrelNote): boolean {
  if (left === right) return true;
  const [drawings, otherDrawings] = [drawingsOf(left), drawingsOf(right)];
  if (left.text !== right.text || drawings.length !== otherDrawings.length) return false;
  const isSameDrawing = (drawing: DrawingPath, index: number) =>
    deepEqual(drawing, otherDrawings[index]) ||
    canonicalJson(drawing) === canonicalJson(otherDrawings[index]);
  if (!drawings.every(isSameDrawing)) return false;
  const [rest, otherRest] = [contentBesideDrawings(left), contentBesideDrawings(right)];
  return deepEqual(rest, otherRest) || noteEditFingerprint(rest) === noteEditFingerprint(otherRest);
}

/** The same, whatever colours the notes have: one without gets the colour that it showed when it is deleted. */
export const isSameButForColor = (left: NuvrelNote, right: NuvrelNote): boolean =>
  hasSameContent({ ...left, color: right.color }, right);

const contentBesideDrawings = ({ text, richText, attachments, color }: NuvrelNote): EditableContent => ({
  text,
  richText,
  attachments,
  color,
  drawings: [],
});

/** Whether the next change only draws on at the stroke that the previous one began. */
export function isContinuedStrokeEdit(previous: EditHistoryEntry, next: EditHistoryEntry): boolean {
  if (previous.before.id !== next.before.id) return false;
  const known = new Set(drawingsOf(previous.before).map((drawing) => drawing.id));
  const added = drawingsOf(previous.localAfter).filter((drawing) => !known.has(drawing.id));
  const stroke = added[0];
  if (!stroke || added.length > 1) return false;
  const longer = drawingsOf(next.localAfter).find((drawing) => drawing.id === stroke.id);
  if (!longer || !extendsStroke(stroke, longer)) return false;

  const withoutStroke = (note: NuvrelNote): NuvrelNote => ({
    ...note,
    drawings: drawingsOf(note).filter((drawing) => drawing.id !== stroke.id),
  });
  const rest = withoutStroke(next.before);
  return (
    hasSameContent(withoutStroke(previous.localAfter), rest) &&
    hasSameContent(rest, withoutStroke(next.localAfter))
  );
}

/** The group may differ: a stroke receives it when it ends. */
function extendsStroke(stroke: DrawingPath, longer: DrawingPath): boolean {
  const ignored = { points: [], groupId: undefined };
  return (
    longer.points.length >= stroke.points.length &&
    stroke.points.every((point, index) => isSamePoint(point, longer.points[index]!)) &&
    deepEqual({ ...stroke, ...ignored }, { ...longer, ...ignored })
  );
}

const isSamePoint = (left: DrawingPoint, right: DrawingPoint): boolean =>
  left.x === right.x && left.y === right.y && left.pressure === right.pressure;

/** What changed from one document to the next in the notes that both hold. */
export function collectEditHistoryEntries(previous: LiveDocument, next: LiveDocument): EditHistoryEntry[] {
  const previousNotes = indexNotes(previous);
  return [...indexNotes(next).values()].flatMap((localAfter) => {
    const before = previousNotes.get(localAfter.id);
    return before && !hasSameContent(before, localAfter) ? [{ before, localAfter }] : [];
  });
}

/** The active note is the newest state of the one whose id it bears. */
const indexNotes = ({ live, pins, active }: LiveDocument): Map<string, NuvrelNote> =>
  new Map([live, ...pins, active].map((note) => [note.id, note]));

/**
 * A new journal with the entry in it. A change that brings back an earlier state takes the way there out instead, unless
 * something stood there only meanwhile: the journal may hold its last copy. A stroke stays one entry however many pieces
 * it arrives in.
 */
export function appendEditHistoryEntry<Entry extends EditHistoryEntry>(
  journal: readonly Entry[],
  entry: Entry,
): Entry[] {
  if (hasSameContent(entry.before, entry.localAfter)) return [...journal];
  const returnsTo = journal.findLastIndex(
    ({ before }) => before.id === entry.localAfter.id && hasSameContent(before, entry.localAfter),
  );
  const takenBack = returnsTo === -1 ? [] : [...journal.slice(returnsTo), entry];
  if (takenBack.length > 0 && takenBack.every(({ before }) => holdsAllOf(entry.localAfter, before)))
    return journal.slice(0, returnsTo);
  const last = journal.at(-1);
  if (last && isContinuedStrokeEdit(last, entry))
    return [...journal.slice(0, -1), { ...entry, before: last.before }];
  return [...journal, entry].slice(-MAX_EDIT_HISTORY_ENTRIES);
}

/** Whether nothing was typed or drawn in the other note that this one lacks. */
function holdsAllOf(note: NuvrelNote, other: NuvrelNote): boolean {
  const { prefix, previousEnd } = textEditSpan(other.text, note.text);
  const drawn = new Set(drawingsOf(note).map(({ id }) => id));
  return previousEnd === prefix && drawingsOf(other).every(({ id }) => drawn.has(id));
}
