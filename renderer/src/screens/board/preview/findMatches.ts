import { type NuvrelNote, rememberEach } from "@vantorel/protocol";

/** A stretch of a text in UTF-16 code units. */
export type TextMatch = readonly [start: number, end: number];

const characters = new Intl.Segmenter();

/** The sigma has a form of its own at the end of words, which would make a word another than its beginning. */
const fold = (text: string): string => text.toLocaleLowerCase().replaceAll("ς", "σ");

/** All pins are searched at each letter. */
const foldNote = rememberEach(({ text }: Pick<NuvrelNote, "text">) => fold(text));

/** Whether the note's text holds what is searched for, in any letter case. Nothing is in every text. */
export const holdsMatch = (note: Pick<NuvrelNote, "text">, query: string): boolean =>
  foldNote(note).includes(fold(query.trim()));

/** Where whole characters of the text hold what is searched for, from left to right. */
export function findMatches(text: string, query: string): TextMatch[] {
  const wanted = fold(query.trim());
  if (wanted === "" || !fold(text).includes(wanted)) return [];
  const { folded, offsets } = foldWithOffsets(text);
  const whole = characters.segment(text);
  const matches: TextMatch[] = [];
  let from = 0;
  for (;;) {
    const found = folded.indexOf(wanted, from);
    if (found < 0) return matches;
    from = found + wanted.length;
    const start = whole.containing(offsets[found])!.index;
    const last = whole.containing(offsets[from - 1])!;
    const end = last.index + last.segment.length;
    const previous = matches.at(-1);
    if (!previous || start >= previous[1]) matches.push([start, end]);
  }
}

/** Some letters are longer in lower case, so each unit of the folded text knows where its letter stands. */
function foldWithOffsets(text: string): { folded: string; offsets: number[] } {
  let folded = "";
  const offsets: number[] = [];
  let offset = 0;
  for (const letter of text) {
    const small = fold(letter);
    for (let unit = 0; unit < small.length; unit++) offsets.push(offset);
    folded += small;
    offset += letter.length;
  }
  return { folded, offsets };
}
