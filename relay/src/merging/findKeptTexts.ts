import { createNoteFinder, findCommonLetters, type LiveDocument, type TextRun } from "@vantorel/protocol";
import { type BaseLetters, findBaseLetters, type Submission } from "./submissions.js";
import { findPresentLetters, type TextHistory } from "./textHistory.js";

/**
 * What the room's texts have of those that a client shows, by note id: where they differ, and as far as anybody knows. So
 * its window finds the own letters again among equal ones, and takes back nobody else's.
 */
export function findKeptTexts(
  document: LiveDocument,
  textHistory: TextHistory,
  shown: BaseLetters & Pick<Submission, "document">,
): [noteId: string, runs: readonly TextRun[]][] {
  const findShown = createNoteFinder(shown.document);
  const pins = document.pins === shown.document.pins ? [] : document.pins;
  return [document.live, ...pins].flatMap((note, place) => {
    const before = findShown(note.id, place);
    if (!before || before.text === note.text) return [];
    const present = findPresentLetters(textHistory, note);
    const letters = findBaseLetters(shown, textHistory, before, present);
    return letters ? [[note.id, findCommonLetters(letters, present)]] : [];
  });
}
