import type { LiveDocument } from "@vantorel/protocol";
import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { isWrittenIn } from "../../controls/isWrittenIn.js";

/** Milliseconds without a letter after which somebody may have left. Who comes back then sees what the others write. */
const THOUGHT_MS = 60_000;

/**
 * Opens the live note whenever another one is open. Nobody sees that one: its buttons would lie for a moment where the user
 * presses those of the live note. Only who was writing in a note when others saved it stays while his caret is there: the
 * next sentence would be in the note that all see, however long he has thought about it.
 */
export function useReturnHome(
  { active, live }: Pick<LiveDocument, "active" | "live">,
  isWriting: boolean,
  openLiveNote: () => void,
): void {
  const isAway = active.id !== live.id;
  const hasWritten = useRef(false);
  const goHome = useEffectEvent(openLiveNote);
  useLayoutEffect(() => {
    if (!isAway || isWriting) {
      hasWritten.current = isAway;
      return;
    }
    if (!hasWritten.current) {
      goHome();
      return;
    }
    const timer = window.setInterval(() => {
      if (!document.hasFocus() || !isWrittenIn(document.activeElement)) goHome();
    }, THOUGHT_MS);
    return () => window.clearInterval(timer);
  }, [isAway, isWriting]);
}
