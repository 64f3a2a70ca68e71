import type {
  GroupPresence,
  GroupSyncNode,
  GroupSyncState,
  GroupSyncView,
  ObservedGroupState,
} from "@vantorel/protocol/group";
import type { GroupMesh, GroupMeshJournal } from "@vantorel/protocol/mesh";
import type { GroupRoom, GroupSyncBridgeCallbacks } from "../model/group.js";
import type { GroupSyncCheckpoint } from "./checkpoint.js";
import type { CheckpointFiles } from "./checkpointFiles.js";
import type { GroupBridgeOptions, GroupBridgeParts } from "./options.js";
import type { GroupPeers, GroupSyncIdentity } from "./peers.js";
import type { PresentIds } from "./roomContent.js";

/** A group as it lies on the disk: what its members share, and the secrets of the links to them. */
export interface StoredGroup {
  readonly checkpoint: GroupSyncCheckpoint;
  readonly journal: GroupMeshJournal;
}

/** One state of the group as the room sees it. */
export interface SharedContent {
  readonly view: GroupSyncView;
  readonly observed: ObservedGroupState;
  readonly ids: PresentIds;
}

/** What a bridge is given. */
export interface BridgeContext {
  readonly options: GroupBridgeOptions;
  readonly parts: GroupBridgeParts;
  readonly room: GroupRoom;
  readonly callbacks: GroupSyncBridgeCallbacks;
  readonly local: GroupSyncIdentity;
  readonly files: CheckpointFiles;
  readonly now: () => number;
}

/** What one bridge knows of its one group. The files of this folder work on it, each on its own fields. */
export interface BridgeState extends BridgeContext {
  /** As it was opened. */
  readonly checkpoint: GroupSyncCheckpoint;
  /** The saved group may not be used in this environment: its mesh doesn't run. */
  readonly isQuarantined: boolean;
  readonly node: GroupSyncNode;
  readonly mesh: GroupMesh;
  readonly presence: GroupPresence;
  readonly peers: GroupPeers;
  isMeshStarted: boolean;
  /** Stores a state that holds what the room has changed: the disk gets both at once. */
  persistRoomChange(state: GroupSyncState): Promise<void>;
  /** For reading only: whoever asks for the same state gets the same object. */
  read(): SharedContent;

  /** What the room shows of the group, or is about to; whatever people change there is judged against it. */
  shown: SharedContent;
  /** Changes on their way from the room into the group, and the start. Meanwhile the room stays as it is. */
  busy: number;
  isClosing: boolean;
}
