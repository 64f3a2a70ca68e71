import type { GroupService } from "../services/group.js";
import { createGroupSyncBridge } from "./bridge.js";
import type { GroupBridgeOptions, GroupBridgeParts } from "./options.js";

/** Joins the room of a desktop to its group. The options that the relay passes on must be `GroupBridgeOptions`. */
export const createGroupService = (parts: GroupBridgeParts): GroupService => ({
  create: (options, room, deviceId, callbacks) =>
    createGroupSyncBridge(parts, options as GroupBridgeOptions, room, deviceId, callbacks),
  inspectSandboxState: async () => "none",
  sandboxRelayPairingRequired: () => false,
});
