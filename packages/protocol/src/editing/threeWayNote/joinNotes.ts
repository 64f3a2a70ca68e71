import type { NoteTextBundle } from "../../merge/noteComparison.js";
import { mergeChangedFields, mergeChangedList, mergeChangedValue } from "../../merge/threeWay.js";
import { MEDIA_PLACEHOLDER } from "../../note/attachment.js";
import { isValidNuvrelNoteForSync } from "../../note/note.js";
import type { Attachment, DrawingErasure, DrawingPath, NuvrelNote } from "../../note/types.js";
import {
  findRunsOf,
  readPieces,
  separateWords,
  type TextPiece,
  type TextVersions,
} from "../../texts/textPieces.js";
import type { TextRun } from "../../texts/textRuns.js";
import { isWithinDrawingLimits } from "../drawing/drawingLimits.js";
import { type ComparingBudget, findTypedWords } from "./findTextChanges.js";
import { joinRichText } from "./joinRichText.js";
import { joinTextChanges } from "./joinTextChanges.js";

type Versions<T> = Record<keyof TextVersions, T>;

export interface JoinNoteOptions {
  /** Both sides surely began with the base: so either may have deleted all of it. */
  isSure?: boolean;
  /** The incoming note may repeat what the current one got from the same device already. */
  mayRepeat?: boolean;
  /** Shared by all notes that are joined at once. */
  budget?: ComparingBudget;
}

/** A text with what both sides wrote. */
export interface JoinedNoteText {
  bundle: NoteTextBundle;
  /** What it has of each side's text. */
  kept: { current: TextRun[]; incoming: TextRun[] };
}

/**
 * Text, formatting and attachments of a note that two sides changed since the base, with all that both did. Null
 * where the limits don't allow it, or where one side has no text and nobody knows for sure that it ever had that of the base.
 */
export function joinNoteTexts(
  notes: Versions<NuvrelNote>,
  { isSure, mayRepeat, budget }: JoinNoteOptions = {},
): JoinedNoteText | null {
  const { base, current, incoming } = notes;
  if (!isSure && base.text !== "" && (current.text === "" || incoming.text === "")) return null;
  const [ours, theirs] = [current, incoming].map((note) => findTypedWords(base, note, undefined, budget));
  return joinPieces(notes, joinTextChanges(readTexts(notes), ours!, theirs!, { mayRepeat }));
}

/** The same of a text that is joined already, but for the blanks between its words. */
export function joinPieces(notes: Versions<NuvrelNote>, pieces: readonly TextPiece[]): JoinedNoteText | null {
  const joined = composeNoteTexts(notes, separateWords(readTexts(notes), pieces));
  const { richText: _, ...rest } = notes.current;
  return isValidNuvrelNoteForSync({ ...rest, ...joined.bundle, drawings: [] }) ? joined : null;
}

export const readTexts = ({ base, current, incoming }: Versions<NuvrelNote>): TextVersions => ({
  base: base.text,
  current: current.text,
  incoming: incoming.text,
});

/** The text of the pieces with its formatting and attachments, each mark and attachment by itself. */
export function composeNoteTexts(notes: Versions<NuvrelNote>, joined: readonly TextPiece[]): JoinedNoteText {
  const texts = readTexts(notes);
  const pieces = dropEmptyPlaces(joined, readPieces(texts, joined), joinAttachments(notes, joined));
  const text = readPieces(texts, pieces);
  const bundle: NoteTextBundle = { text, attachments: joinAttachments(notes, pieces) };
  const richText = joinRichText(notes, text, pieces);
  if (richText) bundle.richText = richText;
  return {
    bundle,
    kept: { current: findRunsOf("current", pieces), incoming: findRunsOf("incoming", pieces) },
  };
}

/** Without the placeholders that no attachment stands on: both sides may have moved the same one. */
function dropEmptyPlaces(
  pieces: readonly TextPiece[],
  text: string,
  attachments: readonly Attachment[],
): readonly TextPiece[] {
  const taken = new Set(attachments.map(({ textOffset }) => textOffset));
  const empty: number[] = [];
  for (let at = text.indexOf(MEDIA_PLACEHOLDER); at !== -1; at = text.indexOf(MEDIA_PLACEHOLDER, at + 1))
    if (!taken.has(at)) empty.push(at);
  if (empty.length === 0) return pieces;
  let dropped = 0;
  return pieces.flatMap((piece) => {
    const end = piece.at + piece.length;
    const gaps = empty.filter((at) => at >= piece.at && at < end);
    return [...gaps, end].flatMap((stop, index) => {
      const start = index === 0 ? piece.at : gaps[index - 1]! + 1;
      const by = start - piece.at;
      const part = {
        ...piece,
        at: start - dropped,
        length: stop - start,
        base: piece.base + by,
        current: piece.current + by,
        incoming: piece.incoming + by,
      };
      if (stop < end) dropped++;
      return part.length > 0 ? part : [];
    });
  });
}

/** Each side's attachments, but for those that the other side removed. */
function joinAttachments(notes: Versions<NuvrelNote>, pieces: readonly TextPiece[]): Attachment[] {
  const index = ({ attachments }: NuvrelNote) => new Map(attachments.map((item) => [item.id, item]));
  const [base, current, incoming] = [index(notes.base), index(notes.current), index(notes.incoming)];
  const joined: Attachment[] = [];
  const add = (attachment: Attachment, side: "current" | "incoming", isRemoved: boolean) => {
    const offset = attachment.textOffset;
    const place = offset === undefined ? undefined : findPlace(pieces, side, offset);
    if (place !== undefined) joined.push({ ...attachment, textOffset: place });
    else if (offset === undefined && !isRemoved) joined.push(attachment);
  };
  for (const [id, ours] of current) {
    const [known, theirs] = [base.get(id), incoming.get(id)];
    // Where it stands follows from the text.
    const moveTo = (attachment: Attachment) =>
      ours.textOffset === undefined ? attachment : { ...attachment, textOffset: ours.textOffset };
    const merged = known && theirs ? mergeChangedFields(moveTo(known), ours, moveTo(theirs)) : ours;
    add(merged, "current", known !== undefined && theirs === undefined);
  }
  const ids = new Set(joined.map(({ id }) => id));
  for (const [id, theirs] of incoming) if (!ids.has(id)) add(theirs, "incoming", base.has(id));
  return joined;
}

/** Where a character of one side stands in the joined text. */
function findPlace(
  pieces: readonly TextPiece[],
  side: "current" | "incoming",
  offset: number,
): number | undefined {
  const holds = (piece: TextPiece) =>
    (piece.from === "base" || piece.from === side) &&
    piece[side] <= offset &&
    offset < piece[side] + piece.length;
  const piece = pieces.find(holds);
  return piece && piece.at + offset - piece[side];
}

/** The drawings of both sides; null where one note can't hold them all. */
export function joinDrawings({ base, current, incoming }: Versions<NuvrelNote>): DrawingPath[] | null {
  const joined = mergeChangedList(base.drawings, current.drawings, incoming.drawings, joinDrawing);
  return isWithinDrawingLimits(joined) ? joined : null;
}

/** One stroke, with what both sides erased of it. */
function joinDrawing(
  base: DrawingPath | undefined,
  current: DrawingPath,
  incoming: DrawingPath,
): DrawingPath {
  const joined = joinStroke(base, current, incoming);
  if (!current.erasures || !incoming.erasures) return joined;
  const erasures = mergeChangedList(base?.erasures ?? [], current.erasures, incoming.erasures, joinStroke);
  return { ...joined, erasures };
}

/** A stroke arrives piece by piece, and an older piece of it may come late. */
const joinStroke = <Stroke extends DrawingPath | DrawingErasure>(
  base: Stroke | undefined,
  current: Stroke,
  incoming: Stroke,
): Stroke => {
  const chooseLonger = (ours: Stroke, theirs: Stroke) =>
    ours.points.length > theirs.points.length ? ours : theirs;
  return base ? mergeChangedValue(base, current, incoming, chooseLonger) : chooseLonger(current, incoming);
};
