/** A timer that doesn't keep the process alive. */
export function startDetachedTimer(run: () => void, delayMs: number): ReturnType<typeof setTimeout> {
  const timer = setTimeout(run, delayMs);
  timer.unref?.();
  return timer;
}
