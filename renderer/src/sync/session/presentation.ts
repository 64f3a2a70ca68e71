/** When the live note is due to be cleared, as the countdown shows it. */
export interface AutoClearPresentation {
  /** As the document says, by the clock of whoever wrote there last. */
  deadline: number | null;
  /** By this computer's clock. */
  localDeadline: number | null;
}

/** `remainingMs`: what the relay says is left; undefined where it hasn't said anything new. */
export function resolveAutoClearPresentation(
  previous: AutoClearPresentation,
  deadline: number | null,
  remainingMs: number | null | undefined,
  now: number,
): AutoClearPresentation {
  if (deadline === null || remainingMs === null) return { deadline, localDeadline: null };
  if (remainingMs !== undefined) return { deadline, localDeadline: now + Math.max(0, remainingMs) };
  return previous.deadline === deadline ? previous : { deadline, localDeadline: deadline };
}
