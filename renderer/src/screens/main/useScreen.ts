import { useEffect } from "react";
import { useBriefly } from "../../controls/useBriefly.js";
import { chooseScreen } from "./chooseScreen.js";
import type { PairingCourse } from "./pairingCourse.js";
import type { SessionFacts } from "./sessionFacts.js";

/** Milliseconds after a press in the note in which the next one may follow, as long as after a letter. */
const STILL_PRESSING_MS = 5000;

/**
 * The screen of the main window. A press that is meant for the note must not answer a device that asks to come, so
 * whoever uses the pointer there is as busy as who writes.
 */
export function useScreen(
  course: PairingCourse,
  facts: SessionFacts,
  showPairing: boolean,
  isWriting: boolean,
): ReturnType<typeof chooseScreen> {
  const [isPressing, setPressing] = useBriefly<true>(STILL_PRESSING_MS);
  const isBusy = isWriting || (isPressing !== null && facts.request !== null);
  const screen = chooseScreen(course, facts, showPairing, isBusy);
  useEffect(() => {
    if (screen !== "editor") return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    addEventListener("pointerdown", () => setPressing(true), options);
    // A line may take longer to draw.
    addEventListener("pointermove", ({ buttons }) => buttons !== 0 && setPressing(true), options);
    return () => {
      listening.abort();
      setPressing(null);
    };
  }, [screen, setPressing]);
  return screen;
}
