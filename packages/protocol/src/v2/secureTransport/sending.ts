/*
 * Puts pairing frames, reconnect frames and sealed records into version 2 wire envelopes, marked
 * with their kind and route, and sends each over a raw socket.
 */
import type { RawSocket } from "../rawSocket.js";
import type { SecurePairingFrame } from "../securePairing/types.js";
import type { SecureReconnectFrame } from "../secureReconnect/types.js";
import { encodeSecureWireEnvelope } from "../wireEnvelope.js";

export const sendPairingFrame = (raw: RawSocket, routeId: string, payload: SecurePairingFrame): void =>
  raw.send(encodeSecureWireEnvelope({ version: 2, kind: "pairing", routeId, payload }));

export const sendReconnectFrame = (raw: RawSocket, routeId: string, payload: SecureReconnectFrame): void =>
  raw.send(encodeSecureWireEnvelope({ version: 2, kind: "reconnect", routeId, payload }));

/** Sends the records of one message, each in an envelope of its own. */
export function sendSealedRecords(raw: RawSocket, routeId: string, records: readonly Uint8Array[]): void {
  // Array order is sending order: the channel numbers records as it seals them, so they must leave
  // in that sequence. If one send throws, the records before it have already gone out.
  for (const payload of records)
    raw.send(encodeSecureWireEnvelope({ version: 2, kind: "sealed", routeId, payload }));
}
