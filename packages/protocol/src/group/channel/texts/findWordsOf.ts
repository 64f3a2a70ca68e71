import type { WrittenText } from "../../../editing/threeWayNote/textRuns.js";
import type { NoteContent } from "../../document/notes.js";
import type { ReplicatedNote } from "../../records.js";
import { findShown } from "./keepTexts.js";
import { readLetters } from "./letters.js";

/** A note's text as everybody sees it, with the stretches by some authors. */
export function findWordsOf(
  { content }: ReplicatedNote,
  isAuthor: (name: string) => boolean,
): { value: NoteContent; written: WrittenText } {
  const shown = findShown(content);
  let end = 0;
  const written = readLetters(shown).runs.flatMap(({ author, length }) => {
    end += length;
    return isAuthor(author) ? { start: end - length, end } : [];
  });
  return { value: shown.value, written };
}
