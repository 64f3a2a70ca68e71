import { isSixDigits } from "@vantorel/protocol";
import type { RelayState } from "../relayState.js";
import { hashDeviceCredential } from "../rooms/credentials.js";
import { persistNow } from "../state/persistence.js";
import { ensureGroupBridge } from "./ensureGroupBridge.js";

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
  return state === "pairingRequired" || (state === "standalone" && room.revokedDeviceIds.has(deviceId));
}

/** Leaves the saved group behind and lets the local desktop go on alone; fails with a sentence for people. */
export async function prepareSandboxPairing(
  relay: RelayState,
  roomCode: string,
  deviceId: string,
): Promise<void> {
  if (!isSandbox(relay, roomCode, deviceId)) throw new Error("Sandbox pairing is unavailable.");
  await relay.group.applicationQueue.run(async () => {
    const room = relay.rooms.get(roomCode);
    if (!room) throw new Error("The saved local connection is unavailable. Existing data was kept.");
    if (!(await localSandboxPairingRequired(relay, roomCode, deviceId))) {
      const { bridge } = relay.group;
      const isDone =
        bridge?.roomCode === roomCode &&
        bridge.localDeviceId === deviceId &&
        !bridge.sandboxPairingRequired &&
        bridge.isStandalone;
      if (isDone) return;
      throw new Error("This connection does not require sandbox preparation.");
    }
    const bridge = await ensureGroupBridge(relay, room, deviceId);
    if (!bridge) throw new Error("The saved local connection could not be prepared.");
    if (bridge.sandboxPairingRequired) await bridge.prepareSandboxPairing();
    else if (!bridge.isStandalone) throw new Error("The local sandbox enrollment could not be verified.");
    const { localDeviceCredential } = relay.options.groupSync!;
    room.deviceCredentials.set(deviceId, hashDeviceCredential(localDeviceCredential));
    await persistNow(relay);
  });
}

/**
 * Makes this desktop leave a shared group before the application's data are erased. A relay that joins no groups has
 * none to leave: its phones find out when they come back.
 */
export async function prepareForDataReset({ group, options, rooms }: RelayState): Promise<void> {
  if (!options.groupSync) return;
  await group.opening;
  if (group.bridge) return group.bridge.prepareForDataReset();
  if ([...rooms.values()].some((room) => room.group.members.length > 1))
    throw new Error("Wait for your connected devices to finish loading before resetting.");
}
