/*
 * Checks that a request to prepare sandbox pairing comes from the local device's primary window,
 * hands it to the room's mesh bridge and reports the outcome to that socket. Requests that fail
 * the check get a general error, the others a reply with their request id.
 */
import type { ApplicationConnection } from "../connection/connectionState.js";
import { send, sendError } from "../rooms/broadcast.js";
import { findOwnConnection } from "../rooms/members.js";
import { describeFailure } from "./describeFailure.js";

/**
 * Anchored at both ends: "a_1" passes, while an empty id or "a b" is refused.
 */
const REQUEST_ID = /^[A-Za-z0-9_-]{1,128}$/;

/** Answers "sandbox:pairing:prepare", which only this desktop's own main window may send. */
export async function prepareSandboxFromWindow(
  { socket, room, clientId }: ApplicationConnection,
  message: Record<string, unknown>,
): Promise<void> {
  const client = findOwnConnection(room, clientId, socket);
  const bridge = room?.meshBridge;
  const { requestId } = message;
  const isAllowed =
    bridge !== undefined &&
    client?.clientRole === "primary" &&
    client.deviceId === bridge.localDeviceId &&
    message.code === room?.code &&
    message.clientId === clientId &&
    typeof requestId === "string" &&
    REQUEST_ID.test(requestId);
  if (!isAllowed)
    return sendError(socket, "invalid_message", "Connect is available from the main desktop window.");

  const type = "sandbox:pairing:prepared";
  try {
    await bridge.prepareSandboxPairing();
    // Read only after the preparation has ended, so the reply carries the bridge's value from
    // then.
    const { sandboxPairingRequired } = bridge;
    send(socket, { type, requestId, accepted: true, sandboxPairingRequired });
  } catch (error) {
    const message = describeFailure(error, "Connect could not finish. Existing data was kept.");
    send(socket, { type, requestId, accepted: false, sandboxPairingRequired: true, message });
  }
}
