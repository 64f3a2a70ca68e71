import { DEFAULT_RICH_MARKS } from "../../note/richText.js";
import type { FullRichTextMarks, NuvrelNote, RichText } from "../../note/types.js";
import type { TextPiece, TextVersions } from "../../texts/textPieces.js";
import { cutMarkRuns, type MarkRun, rangesFromMarkRuns, readMarkRuns } from "../richText/markRuns.js";
import {
  type ParagraphSettings,
  readParagraphSettings,
  storeParagraphSettings,
} from "../richText/paragraphSettings.js";
import { findParagraphAt, splitParagraphs } from "../richText/paragraphs.js";

export type FormattedText = Pick<NuvrelNote, "text" | "richText">;

type Sides<T> = Record<keyof TextVersions, T>;

/** What the incoming side changed, else what the current one has. */
const chooseChanged = <T>({ base, current, incoming }: Sides<T>): T =>
  Object.is(incoming, base) ? current : incoming;

/** The formatting of a joined text, each mark and each setting of a line by itself; undefined where there is none. */
export function joinRichText(
  notes: Sides<FormattedText>,
  text: string,
  pieces: readonly TextPiece[],
): RichText | undefined {
  const sides = [notes.base, notes.current, notes.incoming];
  if (pieces.length === 0 || sides.every((note) => note.richText === undefined)) return undefined;
  const readAll = <T>(read: (note: FormattedText) => T): Sides<T> => ({
    base: read(notes.base),
    current: read(notes.current),
    incoming: read(notes.incoming),
  });

  const runs = readAll((note) => readMarkRuns(note.text.length, note.richText));
  let common: TextPiece | undefined;
  const ranges = rangesFromMarkRuns(
    pieces.flatMap((piece) => {
      if (piece.from === "blank") return [];
      if (piece.from !== "base") return readOwnMarks(runs, piece, piece.from, common);
      common = piece;
      return joinMarkRuns(runs, piece);
    }),
  );
  const settings = readAll((note) => readParagraphSettings(note.text, note.richText));
  const paragraphs = storeParagraphSettings(joinParagraphs(settings, text, pieces));
  return ranges.length + paragraphs.length > 0 ? { version: 1, ranges, paragraphs } : undefined;
}

const cutRuns = (runs: Sides<readonly MarkRun[]>, side: keyof TextVersions, piece: TextPiece): MarkRun[] =>
  cutMarkRuns(runs[side], piece[side], piece[side] + piece.length, piece.at - piece[side]);

/**
 * The marks of text that one side has written. Where it goes on with a mark of the common letter before it, and the other
 * side has changed that, it changes too: else a word made plain again would keep a bold ending.
 */
function readOwnMarks(
  runs: Sides<readonly MarkRun[]>,
  piece: TextPiece,
  side: "current" | "incoming",
  previous: TextPiece | undefined,
): MarkRun[] {
  const own = cutRuns(runs, side, piece);
  if (!previous) return own;
  const last = (side: keyof TextVersions) => cutRuns(runs, side, previous).at(-1)!.marks;
  const [before, after] = [last("base"), last(side === "current" ? "incoming" : "current")];
  return own.map((run) => {
    const marks = { ...run.marks };
    const follow = <Key extends keyof FullRichTextMarks>(key: Key) => {
      if (marks[key] === before[key] && before[key] !== DEFAULT_RICH_MARKS[key]) marks[key] = after[key];
    };
    for (const key of ["bold", "italic", "underline", "strike", "scale", "color"] as const) follow(key);
    return { ...run, marks };
  });
}

/** The marks of text that all have; each side may change them at other places. */
function joinMarkRuns(runs: Sides<readonly MarkRun[]>, piece: TextPiece): MarkRun[] {
  const [base, current, incoming] = (["base", "current", "incoming"] as const).map((side) =>
    cutRuns(runs, side, piece),
  ) as [MarkRun[], MarkRun[], MarkRun[]];
  const joined: MarkRun[] = [];
  let [b, c, i] = [0, 0, 0];
  for (let start = piece.at; start < piece.at + piece.length; start = joined.at(-1)!.end) {
    const [before, ours, theirs] = [base[b]!, current[c]!, incoming[i]!];
    const end = Math.min(before.end, ours.end, theirs.end);
    const marks = joinMarks({ base: before.marks, current: ours.marks, incoming: theirs.marks });
    joined.push({ start, end, marks });
    if (before.end === end) b++;
    if (ours.end === end) c++;
    if (theirs.end === end) i++;
  }
  return joined;
}

const joinMarks = ({ base, current, incoming }: Sides<FullRichTextMarks>): FullRichTextMarks => {
  const choose = <Key extends keyof FullRichTextMarks>(key: Key) =>
    chooseChanged({ base: base[key], current: current[key], incoming: incoming[key] });
  return {
    bold: choose("bold"),
    italic: choose("italic"),
    underline: choose("underline"),
    strike: choose("strike"),
    scale: choose("scale"),
    color: choose("color"),
  };
};

/** Each line of the joined text takes the settings of the lines that it comes from. */
function joinParagraphs(
  settings: Sides<readonly ParagraphSettings[]>,
  text: string,
  pieces: readonly TextPiece[],
): ParagraphSettings[] {
  let index = 0;
  return splitParagraphs(text).map(({ start, end }) => {
    while (index < pieces.length - 1 && pieces[index]!.at + pieces[index]!.length <= start) index++;
    const piece = pieces[index]!;
    const find = (side: keyof TextVersions) => {
      const isThere = piece.from === "base" || piece.from === side;
      const offset = piece[side] + (isThere ? start - piece.at : 0);
      return settings[side][findParagraphAt(settings[side], offset)]!;
    };
    const [base, current, incoming] = [find("base"), find("current"), find("incoming")];
    const choose = <Key extends "alignment" | "list">(key: Key) =>
      chooseChanged({ base: base[key], current: current[key], incoming: incoming[key] });
    return { start, end, alignment: choose("alignment"), list: choose("list") };
  });
}
