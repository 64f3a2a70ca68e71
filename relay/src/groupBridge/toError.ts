/** What was thrown, as something that people can be told. */
export const toError = (thrown: unknown): Error =>
  thrown instanceof Error ? thrown : new Error("Group synchronization failed.");
