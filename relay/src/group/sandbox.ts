/*
 * Decides whether a desktop in the sandbox environment must be given a group of its own before its
 * saved room can be used, and carries that step out. The check combines the group service's
 * verdict with the room's list of revoked devices. The preparation repeats this check inside the
 * application queue, then opens the group, stores the local credential and persists. A window's
 * request goes straight to opening the group and gets one reply under its own request id.
 */
import { isSixDigits } from "@vantorel/protocol";
import type { ApplicationConnection } from "../model/connection.js";
import { describeFailure } from "../model/describeFailure.js";
import type { RelayState } from "../relayState.js";
import { send, sendError } from "../rooms/broadcast.js";
import { findOwnConnection, setCredential } from "../rooms/members.js";
import { persistNow } from "../state/persistence.js";
import { ensureOwnGroup } from "./ensureGroupBridge.js";

const REQUEST_ID = /^[A-Za-z0-9_-]{1,128}$/;

/**
 * Callers rely on this before they use `options.groupSync!`: a true result proves that it is
 * defined.
 */
const isSandbox = ({ closing, options }: RelayState, roomCode: string, deviceId: string): boolean =>
  !closing &&
  options.environment === "sandbox" &&
  options.groupSync !== undefined &&
  isSixDigits(roomCode) &&
  deviceId !== "";

/** Whether the saved local connection must be prepared before this environment may use it. */
export async function localSandboxPairingRequired(
  relay: RelayState,
  roomCode: string,
  deviceId: string,
): Promise<boolean> {
  const { group, options, rooms } = relay;
  const room = rooms.get(roomCode);
  if (!isSandbox(relay, roomCode, deviceId) || !room || !group.service) return false;
  const state = await group.service.inspectSandboxState(options.groupSync!, roomCode, deviceId);
  // A standalone state normally needs nothing, but if the room has revoked this very device, it
  // has to be prepared all the same.
  return state === "pairingRequired" || (state === "standalone" && room.revokedDeviceIds.has(deviceId));
}

/** Leaves the saved group behind and lets the local desktop go on alone; fails with a sentence for people. */
export async function prepareSandboxPairing(
  relay: RelayState,
  roomCode: string,
  deviceId: string,
): Promise<void> {
  if (!isSandbox(relay, roomCode, deviceId)) throw new Error("Sandbox pairing is unavailable.");
  // Room and state are read within the queued operation, because either may have changed while it
  // waited its turn.
  await relay.group.applicationQueue.run(async () => {
    const room = relay.rooms.get(roomCode);
    if (!room) throw new Error("The saved local connection is unavailable. Existing data was kept.");
    if (!(await localSandboxPairingRequired(relay, roomCode, deviceId))) {
      // Makes a repeated call harmless: if the open bridge already stands alone for this room and
      // device, there is nothing left to do. Any other mismatch fails.
      const { bridge } = relay.group;
      const isDone =
        bridge?.roomCode === roomCode &&
        bridge.localDeviceId === deviceId &&
        !bridge.sandboxPairingRequired &&
        bridge.isStandalone;
      if (isDone) return;
      throw new Error("This connection does not require sandbox preparation.");
    }
    const bridge = await ensureOwnGroup(relay, room, deviceId);
    if (!bridge) throw new Error("The saved local connection could not be prepared.");
    if (!bridge.isStandalone) throw new Error("The local sandbox enrollment could not be verified.");
    const { localDeviceCredential } = relay.options.groupSync!;
    // Must come before the save, so that the room already holds the credential when the relay is
    // persisted.
    setCredential(room, deviceId, localDeviceCredential);
    await persistNow(relay);
  });
}

/** Answers "sandbox:pairing:prepare", which only this desktop's own main window may send. */
export async function prepareSandboxFromWindow(
  relay: RelayState,
  { socket, room, clientId }: ApplicationConnection,
  message: Record<string, unknown>,
): Promise<void> {
  const client = findOwnConnection(room, clientId, socket);
  const bridge = room?.sharing?.bridge;
  const { requestId } = message;
  // A missing room leaves `bridge` undefined and so fails here, which is what makes `room!` sound
  // further down.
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
    const own = await ensureOwnGroup(relay, room!, bridge.localDeviceId);
    const sandboxPairingRequired = own?.sandboxPairingRequired ?? false;
    send(socket, { type, requestId, accepted: true, sandboxPairingRequired });
  } catch (error) {
    // The failure goes back under the same `requestId`, so the window can match it to its request
    // and still sees preparation as required.
    const message = describeFailure(error, "Connect could not finish. Existing data was kept.");
    send(socket, { type, requestId, accepted: false, sandboxPairingRequired: true, message });
  }
}
