import { randomFillSync } from "node:crypto";
import {
  type EnvelopeInbox,
  HANDSHAKE_TIMEOUT_MS,
  type HandshakePayloads,
  requireHandshakeFrame,
} from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import type { ApplicationRequest } from "../model/secureGateway.js";

/** A socket on which somebody has begun to talk who hasn't proved anything yet. */
export interface GatewayHandshake {
  readonly socket: WebSocket;
  readonly request: ApplicationRequest;
  readonly inbox: EnvelopeInbox;
  /** Takes the time limit off: from now on something else ends the wait. */
  readonly stopTimer: () => void;
}

/** The next frame of the handshake. */
export async function waitForGatewayEnvelope<Kind extends keyof HandshakePayloads>(
  { inbox }: GatewayHandshake,
  kind: Kind,
  routeId: string,
): Promise<HandshakePayloads[Kind]> {
  return requireHandshakeFrame(
    await inbox.next(HANDSHAKE_TIMEOUT_MS),
    kind,
    routeId,
    "invalid_secure_handshake",
  );
}

/** All that the other end ever learns of a failure. */
export const refuseSocket = (socket: WebSocket): void => socket.close(4403, "Secure handshake failed");

const ID_BYTES = 18;
/** For many ids at a time: asking the system for each would take longer than sealing a letter. */
const randomness = Buffer.alloc(128 * ID_BYTES);
let used = randomness.length;

/** Names sealed messages and the questions to the user. */
export function createMessageId(): string {
  if (used === randomness.length) {
    randomFillSync(randomness);
    used = 0;
  }
  const start = used;
  used += ID_BYTES;
  return randomness.toString("base64url", start, used);
}
