import { useEffect, useRef, useState } from "react";

/** As long as a request waits for its answer. */
const LIMIT_MS = 60_000;
const TICK_MS = 250;

/**
 * Seconds that are left for a pairing by six digits: until `expiresAt` by the wall clock, or, while the other device
 * hasn't answered yet, a minute from the start. It keeps its value when nothing waits.
 */
export function useCountdown(
  attemptId: string | undefined,
  expiresAt: number | undefined,
  isPreparing: boolean,
) {
  const [seconds, setSeconds] = useState(LIMIT_MS / 1000);
  const preparingSince = useRef<number | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt may end at the same moment.
  useEffect(() => {
    // The wall clock may be set meanwhile; it is asked once.
    const start = performance.now();
    preparingSince.current = isPreparing ? (preparingSince.current ?? start) : null;
    if (expiresAt === undefined && !isPreparing) return;
    const remaining =
      expiresAt === undefined
        ? LIMIT_MS - (start - preparingSince.current!)
        : Math.min(expiresAt - Date.now(), LIMIT_MS);
    const tick = () => setSeconds(Math.max(0, Math.ceil((remaining - (performance.now() - start)) / 1000)));
    tick();
    const timer = window.setInterval(tick, TICK_MS);
    return () => window.clearInterval(timer);
  }, [attemptId, expiresAt, isPreparing]);
  return seconds;
}
