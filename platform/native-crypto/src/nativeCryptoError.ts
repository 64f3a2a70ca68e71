/** A failure as callers see it: a short code, never a text that could carry a secret. */
export class NativeCryptoError extends Error {
  constructor(readonly code: string) {
    super(code);
    this.name = "NativeCryptoError";
  }
}

/** Runs a step of a library whose own error texts must not get out. */
export function failingAs<Result>(code: string, step: () => Result): Result {
  try {
    return step();
  } catch (error) {
    throw error instanceof NativeCryptoError ? error : new NativeCryptoError(code);
  }
}
