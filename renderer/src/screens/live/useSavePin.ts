import { type LiveDocument, MEDIA_PLACEHOLDER, NOTE_COLORS, type NoteLayout } from "@vantorel/protocol";
import { type RefObject, useEffect, useRef } from "react";
import type { DocumentChange } from "../content/noteChanges.js";
import { animatePinTransfer, type PinTransferAnimation } from "./flight/animatePinTransfer.js";
import { saveLivePin } from "./note/boardPins.js";

/**
 * Puts the live note on the board and shows it fly there. It is saved when the button is pressed and not when the card
 * arrives: the timer can't clear it any more, and the next note can be written at once. False when nothing was saved.
 */
export function useSavePin(
  setDocument: (change: DocumentChange) => LiveDocument,
  layout: NoteLayout,
  boardButton: RefObject<HTMLElement | null>,
): (button: Element) => boolean {
  const flight = useRef<PinTransferAnimation | null>(null);
  useEffect(() => () => flight.current?.cancel(), []);
  return (button) => {
    const sourceRect = button.getBoundingClientRect();
    let saved: LiveDocument["active"] | undefined;
    const next = setDocument((document) => {
      saved = document.active;
      return saveLivePin(document, saved.id, layout);
    });
    if (!saved || next.active.id === saved.id) return false;
    const targetElement = boardButton.current;
    if (!targetElement) return true;
    const color = next.defaultColor;
    flight.current?.cancel();
    flight.current = animatePinTransfer({
      sourceRect,
      targetRect: targetElement.getBoundingClientRect(),
      targetElement,
      backgroundColor: NOTE_COLORS[color],
      foregroundColor: color === "default" ? "#fff" : "#09090b",
      text: saved.text.replaceAll(MEDIA_PLACEHOLDER, ""),
    });
    return true;
  };
}
