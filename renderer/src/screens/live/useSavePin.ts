import { MEDIA_PLACEHOLDER, NOTE_COLORS, type NoteLayout } from "@vantorel/protocol";
import { type RefObject, useEffect, useRef } from "react";
import { animatePinTransfer, type PinTransferAnimation } from "./flight/animatePinTransfer.js";
import { saveLivePin } from "./note/boardPins.js";
import type { NoteEditing } from "./note/NoteEditing.js";

/**
 * Puts the live note on the board and shows it fly there. It is saved when the button is pressed and not when the card
 * arrives: the timer can't clear it any more, and the next note can be written at once. False when nothing was saved.
 */
export function useSavePin(
  editing: NoteEditing,
  layout: NoteLayout,
  boardButton: RefObject<HTMLElement | null>,
): (button: Element) => boolean {
  const flight = useRef<PinTransferAnimation | null>(null);
  useEffect(() => () => flight.current?.cancel(), []);
  return (button) => {
    const sourceRect = button.getBoundingClientRect();
    const { active } = editing.document;
    let noteId = active.id;
    const next = editing.setDocument((document, renamed) => {
      noteId = renamed.get(active.id) ?? active.id;
      return saveLivePin(document, noteId, layout);
    });
    if (next.active.id === noteId) return false;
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
      text: active.text.replaceAll(MEDIA_PLACEHOLDER, ""),
    });
    return true;
  };
}
