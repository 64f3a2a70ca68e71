/*
 * Turns the lettered runs of the version that `findShown` picks into offsets in that same
 * version's text, keeping those of wanted authors.
 */
import type { WrittenText } from "../../../editing/threeWayNote/textRuns.js";
import { readLetters } from "../../../texts/letters.js";
import type { NoteContent } from "../../document/notes.js";
import type { ReplicatedNote } from "../../records.js";
import { findShown } from "./keepTexts.js";

/** A note's text as everybody sees it, with the stretches by some authors. */
export function findWordsOf(
  { content }: ReplicatedNote,
  isWanted: (author: string) => boolean,
): { value: NoteContent; written: WrittenText } {
  const shown = findShown(content);
  let at = 0;
  const written = [...readLetters(shown).runs].flatMap(({ author, length }) => {
    const start = at;
    // Unwanted runs count too: with lengths 3, 2 and 4 and just the last wanted, it gets 5 to 9.
    at += length;
    return isWanted(author) ? { start, end: at } : [];
  });
  return { value: shown.value, written };
}
