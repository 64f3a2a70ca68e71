/*
 * Hands a note's colours and text, along with the measured place of the board's button, to the
 * flight animation, and holds the latest flight so that the next one or unmounting can cancel it.
 */
import { MEDIA_PLACEHOLDER, NOTE_COLORS, type NuvrelNote } from "@vantorel/protocol";
import { type RefObject, useEffect, useRef } from "react";
import { animatePinTransfer, type PinTransferAnimation } from "./animatePinTransfer.js";

/** Returns what shows a pin on its way to the button of the board, once: it may be seen flying already. */
export function usePinFlight(
  boardButton: RefObject<HTMLElement | null>,
): (pin: NuvrelNote, from: DOMRect) => void {
  // Outlives the flight, so its pin is still skipped after landing. Only the latest id counts:
  // pins A, B, A fly three times.
  const last = useRef<{ pinId: string; flight: PinTransferAnimation } | null>(null);
  useEffect(() => () => last.current?.flight.cancel(), []);
  return ({ id: pinId, color, text }, sourceRect) => {
    const targetElement = boardButton.current;
    // Without a button nothing is remembered, so the same pin can still fly later.
    if (!targetElement || last.current?.pinId === pinId) return;
    last.current?.flight.cancel();
    const flight = animatePinTransfer({
      sourceRect,
      targetRect: targetElement.getBoundingClientRect(),
      targetElement,
      backgroundColor: NOTE_COLORS[color ?? "default"],
      foregroundColor: (color ?? "default") === "default" ? "#fff" : "#09090b",
      text: text.replaceAll(MEDIA_PLACEHOLDER, ""),
    });
    last.current = { pinId, flight };
  };
}
