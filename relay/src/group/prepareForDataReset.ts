import type { RelayState } from "../relayState.js";

/**
 * Makes this desktop leave a shared group before the application's data are erased. A relay that joins no groups has
 * none to leave: its phones find out when they come back. Nor can it leave one that can't be opened, which a reset repairs.
 */
export async function prepareForDataReset({ group, options, rooms }: RelayState): Promise<void> {
  if (!options.groupSync) return;
  // What the room's people do waits meanwhile: they would seem to be removed.
  await group.applicationQueue.run(async () => {
    if (group.bridge) return group.bridge.prepareForDataReset();
    if (group.toldFailure === undefined && [...rooms.values()].some((room) => room.group.members.length > 1))
      throw new Error("Wait for your connected devices to finish loading before resetting.");
  });
}
