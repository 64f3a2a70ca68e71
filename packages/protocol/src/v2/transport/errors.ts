/** The other end closed the socket with 4403 during a handshake. */
export const SECURE_HANDSHAKE_REJECTED = "secure_handshake_rejected";
/** The peer refused to take this device back. */
export const SECURE_RECONNECT_REJECTED = "secure_reconnect_rejected";

/** Whether the error, or one nested in it at any depth, has the code as its message. */
export function errorTreeContainsCode(error: unknown, code: string): boolean {
  if (error instanceof Error && error.message === code) return true;
  const nested = (error as { errors?: unknown } | null | undefined)?.errors;
  return Array.isArray(nested) && nested.some((inner) => errorTreeContainsCode(inner, code));
}

export const asError = (value: unknown): Error =>
  value instanceof Error ? value : new Error("secure_transport_failed");
