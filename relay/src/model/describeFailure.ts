/** What the log says of a failure. */
export const messageOf = (error: unknown): string =>
  (error instanceof Error && error.message) || "Unknown failure";

/** Codes, and what the system says, as "ENOSPC: no space left on device, write", are no sentences. */
const SENTENCE = /^\p{Lu}.* .*\.$/su;

/** The sentence that a failure has for the user, or the one given when it has none. */
export const describeFailure = (error: unknown, fallback: string): string =>
  error instanceof Error && SENTENCE.test(error.message) ? error.message : fallback;
