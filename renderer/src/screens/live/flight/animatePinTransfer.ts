import { drawPinTransferCard } from "./drawPinTransferCard.js";
import {
  buildPinTransferKeyframes,
  PIN_TRANSFER_ORIGIN_X,
  PIN_TRANSFER_ORIGIN_Y,
} from "./pinTransferKeyframes.js";

export interface PinTransfer {
  /** Where the pin was saved, and the button that it flies to. */
  sourceRect: DOMRect;
  targetRect: DOMRect;
  /** Gets a bump when the pin arrives. */
  targetElement: HTMLElement | null;
  backgroundColor: string;
  foregroundColor: string;
  text: string;
}

export interface PinTransferAnimation {
  /** Resolves when the flight is over, also when it was cancelled. */
  finished: Promise<void>;
  cancel(): void;
}

/** Milliseconds. Who wants less motion sees where the pin went, and nothing else. */
const DURATIONS = { flight: 770, bump: 240 };
const REDUCED_DURATIONS = { flight: 140, bump: 0 };

/** Shows a saved pin on its way to the board. The pin itself has nothing to do with it. */
export function animatePinTransfer(transfer: PinTransfer): PinTransferAnimation {
  const { sourceRect, targetRect, targetElement } = transfer;
  const durations = matchMedia("(prefers-reduced-motion: reduce)").matches ? REDUCED_DURATIONS : DURATIONS;
  const canvas = document.createElement("canvas");
  drawPinTransferCard(canvas, transfer.backgroundColor, transfer.foregroundColor, transfer.text);
  const keyframes = buildPinTransferKeyframes(placeOn(sourceRect), placeOn(targetRect));
  canvas.setAttribute("aria-hidden", "true");
  Object.assign(canvas.style, {
    position: "fixed",
    inset: "0 auto auto 0",
    zIndex: "var(--z-flight)",
    pointerEvents: "none",
    transformOrigin: `${PIN_TRANSFER_ORIGIN_X}px ${PIN_TRANSFER_ORIGIN_Y}px`,
  });
  document.body.append(canvas);
  const flight = canvas.animate(keyframes, { duration: durations.flight, fill: "both" });
  const finished = flight.finished
    .then(() => {
      targetElement?.animate(
        [{ transform: "scale(1)" }, { transform: "scale(1.16)", offset: 0.42 }, { transform: "scale(1)" }],
        { duration: durations.bump, easing: "cubic-bezier(0.22, 1, 0.36, 1)" },
      );
    })
    .catch(() => {}) // cancelled
    .finally(() => canvas.remove());
  return {
    finished,
    cancel() {
      canvas.remove();
      flight.cancel();
    },
  };
}

/** Where the canvas lies when its card is in the middle of the rectangle. */
const placeOn = ({ left, top, width, height }: DOMRect) => ({
  x: left + width / 2 - PIN_TRANSFER_ORIGIN_X,
  y: top + height / 2 - PIN_TRANSFER_ORIGIN_Y,
});
