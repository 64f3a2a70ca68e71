import type { LiveDocument } from "@vantorel/protocol";
import { useEffectEvent, useLayoutEffect, useRef } from "react";

/** Milliseconds without a letter. Whoever only thinks for a moment writes on; who has left sees what the others write. */
const THOUGHT_MS = 60_000;

/**
 * Opens the live note whenever another one is open. Nobody sees that one: its buttons would lie for a moment where the user
 * presses those of the live note. Only who was writing in a note when others saved it stays, until he has long stopped.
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
    const timer = window.setTimeout(() => goHome(), THOUGHT_MS);
    return () => window.clearTimeout(timer);
  }, [isAway, isWriting]);
}
