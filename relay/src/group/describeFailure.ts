/** What the log says of a failure. */
export const messageOf = (error: unknown): string =>
  (error instanceof Error && error.message) || "Unknown failure";

/** The text that a failure of the group has for the user, or the one given when it has none. */
export const describeFailure = (error: unknown, fallback: string): string =>
  (error instanceof Error && error.message) || fallback;
