import { type SecureErrorCode, secureError } from "../errors.js";
import type { PairingEnvelope, ReconnectEnvelope, SecureWireEnvelope } from "../wire/wireEnvelope.js";

export interface HandshakePayloads {
  pairing: PairingEnvelope["payload"];
  reconnect: ReconnectEnvelope["payload"];
}

/** The frame in the envelope. Throws the refusal unless it belongs to this handshake: a wrong one is not skipped. */
export function requireHandshakeFrame<Kind extends keyof HandshakePayloads>(
  envelope: SecureWireEnvelope,
  kind: Kind,
  routeId: string,
  refusal: SecureErrorCode,
): HandshakePayloads[Kind] {
  if (envelope.kind !== kind || envelope.routeId !== routeId) throw secureError(refusal);
  return envelope.payload as HandshakePayloads[Kind];
}
