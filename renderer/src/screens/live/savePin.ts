import type { LiveDocument, NoteLayout, NuvrelNote } from "@vantorel/protocol";
import type { DocumentChange } from "../content/noteChanges.js";
import { saveLivePin } from "./note/boardPins.js";

/**
 * Puts the live note on the board and shows it fly there. It is saved when the button is pressed and not when the card
 * arrives: the timer can't clear it any more, and the next note can be written at once. False when nothing was saved.
 */
export function savePin(
  button: Element,
  layout: NoteLayout,
  setDocument: (change: DocumentChange) => LiveDocument,
  showFlight: (pin: NuvrelNote, from: DOMRect) => void,
): boolean {
  const from = button.getBoundingClientRect();
  let saved: NuvrelNote | undefined;
  const next = setDocument((document) => {
    saved = document.active;
    return saveLivePin(document, saved.id, layout);
  });
  if (!saved || next.active.id === saved.id) return false;
  showFlight({ ...saved, color: next.defaultColor }, from);
  return true;
}
