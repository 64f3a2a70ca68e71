/** Time as the windows know it, so that tests can be ahead of it. */
export interface Clock {
  /** Milliseconds since the epoch. */
  now(): number;
  /** Calls once, after at least that many milliseconds; returns what prevents it. */
  after(milliseconds: number, call: () => void): () => void;
}

export const systemClock: Clock = {
  now: Date.now,
  after(milliseconds, call) {
    const timer = setTimeout(call, milliseconds);
    return () => clearTimeout(timer);
  },
};

/** Calls again and again; returns what ends it. */
export function repeat(clock: Clock, milliseconds: number, call: () => void): () => void {
  let cancel = () => {};
  const schedule = () => {
    cancel = clock.after(milliseconds, () => {
      schedule();
      call();
    });
  };
  schedule();
  return () => cancel();
}

/**
 * Calls at once, and what is wanted again within the time after that only once, at its end. Returns how to ask for it, and
 * what ends it.
 */
export function atMostEvery(clock: Clock, milliseconds: number, call: () => void): [() => void, () => void] {
  let cancel: (() => void) | undefined;
  let isWanted = false;
  const want = () => {
    isWanted = cancel !== undefined;
    if (isWanted) return;
    cancel = clock.after(milliseconds, () => {
      cancel = undefined;
      if (isWanted) want();
    });
    call();
  };
  return [want, () => cancel?.()];
}
