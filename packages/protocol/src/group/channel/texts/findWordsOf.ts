import type { WrittenText } from "../../../editing/threeWayNote/textRuns.js";
import type { NoteContent } from "../../document/notes.js";
import type { ReplicatedNote } from "../../records.js";
import { findShown } from "./keepTexts.js";
import { readLetters } from "./letters.js";

/** A note's text as everybody sees it, with the stretches by some authors: of each the letters up to the one told. */
export function findWordsOf(
  { content }: ReplicatedNote,
  findLast: (author: string) => number,
): { value: NoteContent; written: WrittenText } {
  const shown = findShown(content);
  let at = 0;
  const written = readLetters(shown).runs.flatMap(({ author, first, length }) => {
    const start = at;
    at += length;
    const count = Math.min(length, findLast(author) - first + 1);
    return count > 0 ? { start, end: start + count } : [];
  });
  return { value: shown.value, written };
}
