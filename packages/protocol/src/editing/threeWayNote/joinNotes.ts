import type { NoteTextBundle } from "../../merge/noteComparison.js";
import { mergeChangedList, mergeChangedValue } from "../../merge/threeWay.js";
import { isValidNuvrelNoteForSync } from "../../note/note.js";
import type { Attachment, DrawingPath, NuvrelNote } from "../../note/types.js";
import { isWithinDrawingLimits } from "../drawing/drawingLimits.js";
import type { TextEditSpan } from "../richText/textEditSpan.js";
import {
  type Characters,
  findTextChanges,
  readCharacters,
  type TextAnchor,
  type TextChange,
} from "./findTextChanges.js";
import { joinRichText } from "./joinRichText.js";
import { joinTextChanges, type TextPiece, type TextVersions } from "./joinTextChanges.js";

/** Of two equal letters side by side, nobody can tell which one was typed first. */
const PLACE_TOLERANCE = 1;

type Versions<T> = Record<keyof TextVersions, T>;

export interface JoinNoteOptions {
  /** Where the incoming side writes in the base and in the current text, as far as that is known. */
  anchor?: TextAnchor;
  /** The incoming note may repeat what the current one got from the same device already. */
  mayRepeat?: boolean;
}

/** A text with what both sides wrote, and where the incoming side wrote. */
export interface JoinedNoteText {
  bundle: NoteTextBundle;
  /** The incoming side's change as it was made in the current text; null where it brought nothing new. */
  change: TextEditSpan | null;
  /** Offset in the incoming text behind its last change. */
  writtenTo: number;
}

/**
 * Text, formatting and attachments of a note that two sides changed since the base, with all that both did. Null
 * where that can't be: they changed the same stretch, one emptied the note, or the limits don't allow it.
 */
export function joinNoteTexts(
  notes: Versions<NuvrelNote>,
  { anchor, mayRepeat }: JoinNoteOptions = {},
): JoinedNoteText | null {
  const { base, current, incoming } = notes;
  if (base.text !== "" && (current.text === "" || incoming.text === "")) return null;
  const attachmentIds: string[] = [];
  const before = readCharacters(base, attachmentIds);
  const written = findWrittenChanges(before, readCharacters(incoming, attachmentIds), notes, anchor);
  const place = anchor && written[0] && findPlaceOf(written[0], anchor, base.text, current.text);
  const made = findTextChanges(before, readCharacters(current, attachmentIds), place);
  const texts: TextVersions = { base: base.text, current: current.text, incoming: incoming.text };
  const pieces = joinTextChanges(texts, made, written, mayRepeat);
  if (!pieces?.length) return null;

  const text = pieces.map((piece) => texts[piece.from].substr(piece[piece.from], piece.length)).join("");
  const bundle: NoteTextBundle = { text, attachments: joinAttachments(notes, pieces) };
  const richText = joinRichText(notes, text, pieces);
  if (richText) bundle.richText = richText;
  const { richText: _, ...rest } = current;
  if (!isValidNuvrelNoteForSync({ ...rest, ...bundle, drawings: [] })) return null;
  const change = findChange(pieces, current.text.length, text.length);
  return { bundle, change, writtenTo: written.at(-1)?.nextEnd ?? 0 };
}

/** The incoming side's changes: at the place where it writes, if the texts can be read so. */
function findWrittenChanges(
  before: Characters,
  after: Characters,
  { base, incoming }: Versions<NuvrelNote>,
  anchor: TextAnchor | undefined,
): TextChange[] {
  if (!anchor) return findTextChanges(before, after).before;
  const { previous } = anchor;
  const isTyped = incoming.text.startsWith(base.text.slice(0, previous));
  // After a backspace, what stood behind the place is the same.
  const next = isTyped ? previous : incoming.text.length - (base.text.length - previous);
  const changes = findTextChanges(before, after, { previous, next });
  return [...changes.before, ...changes.after];
}

/** The known place, moved to a change that was made there; undefined for a change elsewhere. */
function findPlaceOf(
  { start, end }: TextChange,
  { previous, next }: TextAnchor,
  base: string,
  current: string,
): TextAnchor | undefined {
  if (Math.max(start - previous, previous - end) > PLACE_TOLERANCE) return undefined;
  const moved = { previous: start, next: next + start - previous };
  const read = (text: string, from: number, to: number) => text.slice(Math.min(from, to), Math.max(from, to));
  const isSame = read(base, start, previous) === read(current, moved.next, next);
  return moved.next >= 0 && isSame ? moved : undefined;
}

/** What the incoming side changed in the current text. */
function findChange(pieces: readonly TextPiece[], length: number, joinedLength: number): TextEditSpan | null {
  const stands = (piece: TextPiece | undefined, offset: number) =>
    piece !== undefined && piece.from !== "incoming" && piece.current === offset;
  let [first, prefix] = [0, 0];
  while (stands(pieces[first], prefix)) prefix += pieces[first++]!.length;
  let [last, previousEnd] = [pieces.length - 1, length];
  while (last >= first && stands(pieces[last], previousEnd - pieces[last]!.length))
    previousEnd -= pieces[last--]!.length;
  const nextEnd = joinedLength - (length - previousEnd);
  return prefix === previousEnd && prefix === nextEnd ? null : { prefix, previousEnd, nextEnd };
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
    const merged =
      known && theirs
        ? mergeChangedValue(moveTo(known), ours, moveTo(theirs), (_, changed) => changed)
        : ours;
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
export function joinDrawings(notes: Versions<NuvrelNote>): DrawingPath[] | null {
  const { base, current, incoming } = notes;
  const joined = mergeChangedList(
    base.drawings,
    current.drawings,
    incoming.drawings,
    (known, ours, theirs) =>
      known ? mergeChangedValue(known, ours, theirs, chooseLonger) : chooseLonger(ours, theirs),
  );
  return isWithinDrawingLimits(joined) ? joined : null;
}

/** A stroke arrives piece by piece, and an older piece of it may come late. */
const chooseLonger = (ours: DrawingPath, theirs: DrawingPath): DrawingPath =>
  ours.points.length > theirs.points.length ? ours : theirs;
