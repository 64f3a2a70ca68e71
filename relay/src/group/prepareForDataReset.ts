import type { RelayState } from "../relayState.js";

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
