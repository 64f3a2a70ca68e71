import type { GroupService } from "../model/group.js";
import { createGroupSyncBridge } from "./bridge.js";
import { CheckpointFiles } from "./checkpointFiles.js";
import type { GroupBridgeOptions, GroupBridgeParts } from "./options.js";
import { inspectSandboxState } from "./sandboxPairing.js";

/** Joins the room of a desktop to its group. The options that the relay passes on must be `GroupBridgeOptions`. */
export const createGroupService = (parts: GroupBridgeParts): GroupService => ({
  create: (options, room, deviceId, callbacks) =>
    createGroupSyncBridge(parts, options as GroupBridgeOptions, room, deviceId, callbacks),
  inspectSandboxState(options, roomCode, deviceId) {
    const local = { deviceId, fingerprintBase64: options.localFingerprintBase64 };
    const files = new CheckpointFiles(options.stateFile, parts.fileSystem);
    return inspectSandboxState({ files, local, options: options as GroupBridgeOptions }, roomCode);
  },
});
