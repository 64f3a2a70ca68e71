/*
 * Packs handshake frames and sealed records into wire envelopes and sends each as one socket
 * message on the given route.
 */
import type { SecurePairingFrame } from "../handshakes/pairing/types.js";
import type { SecureReconnectFrame } from "../handshakes/reconnect/types.js";
import type { RawSocket } from "./rawSocket.js";
import { encodeSecureWireEnvelope } from "./wireEnvelope.js";

type Sender = Pick<RawSocket, "send">;

export const sendPairingFrame = (raw: Sender, routeId: string, payload: SecurePairingFrame): void =>
  raw.send(encodeSecureWireEnvelope({ version: 2, kind: "pairing", routeId, payload }));

export const sendReconnectFrame = (raw: Sender, routeId: string, payload: SecureReconnectFrame): void =>
  raw.send(encodeSecureWireEnvelope({ version: 2, kind: "reconnect", routeId, payload }));

/** Sends the records of one message, each in an envelope of its own. */
export function sendSealedRecords(raw: Sender, routeId: string, records: readonly Uint8Array[]): void {
  // Order matters, as the receiver opens records as they arrive. Each is encoded just before it is
  // sent, so when one is refused, those before it have already gone out.
  for (const payload of records)
    raw.send(encodeSecureWireEnvelope({ version: 2, kind: "sealed", routeId, payload }));
}
