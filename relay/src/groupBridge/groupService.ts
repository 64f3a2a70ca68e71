import { sandboxRelayPairingRequired } from "@vantorel/protocol/v2";
import type { GroupService } from "../model/group.js";
import { createGroupSyncBridge } from "./bridge.js";
import { CheckpointFiles } from "./checkpointFiles.js";
import type { GroupBridgeOptions, GroupBridgeParts } from "./options.js";
import { inspectSandboxState } from "./sandbox/sandboxPolicy.js";

/** Joins the room of a desktop to its group. The options that the relay passes on must be `GroupBridgeOptions`. */
export const createGroupService = (parts: GroupBridgeParts): GroupService => ({
  create: (options, room, deviceId, callbacks) =>
    createGroupSyncBridge(parts, options as GroupBridgeOptions, room, deviceId, callbacks),
  inspectSandboxState: (options, roomCode, deviceId) =>
    inspectSandboxState(
      new CheckpointFiles(options.stateFile, parts.fileSystem),
      options as GroupBridgeOptions,
      roomCode,
      deviceId,
    ),
  sandboxRelayPairingRequired,
});
