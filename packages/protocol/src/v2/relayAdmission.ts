import { isPeerToken, isSecretToken } from "./identifiers.js";

/** The tokens that admit a socket to the cloud relay; both ends of a conversation share the first two. */
export interface SecureRelayAdmission {
  readonly session: string;
  readonly access: string;
  /** Names the device that opens the socket. */
  readonly peer: string;
}

export function isSecureRelayAdmission(value: unknown): value is SecureRelayAdmission {
  const admission = (value ?? {}) as Partial<SecureRelayAdmission>;
  return isSecretToken(admission.session) && isSecretToken(admission.access) && isPeerToken(admission.peer);
}
