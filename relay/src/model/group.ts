import type {
  AutoDeletedNote,
  Letters,
  LiveDocument,
  PairingGroupState,
  PendingManualPairing,
  RoomDocumentState,
  RoomPeer,
  TextSelection,
} from "@vantorel/protocol";
import type { GroupDocumentImportMapping, GroupDocumentView } from "@vantorel/protocol/group";
import type { GroupBootstrap, GroupMesh as WholeGroupMesh } from "@vantorel/protocol/mesh";
import type {
  DeploymentEnvironment,
  GroupPeerConnection,
  ManualPairingApproval,
} from "@vantorel/protocol/v2";

/** What the group reads of a room. */
export interface GroupRoom extends Readonly<RoomDocumentState> {
  readonly code: string;
  readonly group: PairingGroupState;
  /** Of the texts as they are now, by note id. */
  readonly textHistory: { readonly letters: ReadonlyMap<string, Letters> };
  readonly groupBase?: GroupDocumentView | null;
}

/** What the group's replicated state says now. */
export interface GroupSyncView {
  group: PairingGroupState;
  document: LiveDocument;
  history: AutoDeletedNote[];
  deletedPinIds: string[];
  /** By note id, those of the texts that may have changed since the last view. */
  letters?: ReadonlyMap<string, Letters>;
}

export interface GroupSyncNode {
  readonly view: GroupSyncView;
  /** The auto-clear deadline in this machine's clock; null while the timer is off. */
  readonly autoClearPresentationDeadline: number | null;
  rename(deviceId: string, name: string): Promise<void>;
  remove(deviceId: string): Promise<void>;
  updateDocument(
    before: LiveDocument,
    after: LiveDocument,
    history: AutoDeletedNote[],
    deletedPinIds: string[],
  ): Promise<void>;
}

/** What the relay asks of the computers' links. Refusals are texts for the user. */
export type GroupMesh = Pick<
  WholeGroupMesh,
  | "host"
  | "join"
  | "cancelJoin"
  | "decideManualPairing"
  | "isDeviceReady"
  | "acceptPairingLanSocket"
  | "acceptLanSocket"
>;

/** Joins one room to the group's replicated state, its mesh and its presence. */
export interface GroupSyncBridge {
  readonly roomCode: string;
  readonly localDeviceId: string;
  readonly node: GroupSyncNode;
  readonly mesh: GroupMesh;
  readonly onlinePeers: readonly RoomPeer[];
  /** The saved group may not be used in this environment until it has been prepared. */
  readonly sandboxPairingRequired: boolean;
  /** The group holds this desktop alone, under its own fingerprint. */
  readonly isStandalone: boolean;
  /** All others have left the group. The next opening gives this desktop one of its own. */
  readonly isLeftAlone: boolean;
  /** How the notes' ids changed when this desktop left a group of the real users; absent when it hasn't. */
  readonly sandboxDocumentImport: GroupDocumentImportMapping | undefined;
  /** Until then the room doesn't follow the group, and nobody is called. */
  start(): Promise<void>;
  close(): Promise<void>;
  /**
   * Marks the bridge busy; the finisher writes what changed in the room. What the group has no space for stays in the room,
   * whose people are told. For any other refusal it fails, and `restore` must give the room back what it had.
   */
  beginLegacyMutation(room: GroupRoom, restore: () => void): () => Promise<void>;
  /** Writes what only the room has, if anything. Never fails; only while no change is being made. */
  shareOwnContent(): Promise<void>;
  /** The id by which the room shows a note now: when groups join or part, notes get others. */
  findNoteId(id: string): string;
  publishPresence(presence: { isEditing: boolean; selection?: TextSelection; activeNoteId?: string }): void;
  /** Null for a device that is no member. */
  bootstrapFor(deviceId: string): GroupBootstrap | null;
  prepareForDataReset(): Promise<void>;
}

/** The room's log, which tells the group's changes as well: so the disk never has one without the other. */
export interface GroupLog {
  /** What has changed since the group's own file was written, oldest first, as JSON that only the group reads. */
  readonly changes: readonly string[];
  /**
   * Notes one more; with `isFromRoom` it holds what the room has changed, and both are noted in one line. On a disk that takes
   * nothing, people go on with what is in memory.
   */
  add(change: string, isFromRoom: boolean): void;
  /** The group's own file has that many of the oldest. */
  forget(count: number): void;
  /** Resolves when a power cut can't take what was to be noted by now: on a disk that fails, when it works again. */
  whenSafe(): Promise<void>;
  /** Resolves when that is so, or the disk has refused it. */
  settle(): Promise<void>;
}

/** What the relay does when the group changes. */
export interface GroupSyncBridgeCallbacks {
  /** Absent where the relay stores nothing: then the group's own file tells each change. */
  readonly log: GroupLog | undefined;
  /** `findNoteId` is the bridge's, as it will answer when the room shows the view. */
  onView(view: GroupSyncView, findNoteId?: GroupSyncBridge["findNoteId"]): void;
  /** The room's `groupBase` is another one from now on. */
  onBase(base: GroupDocumentView | null | undefined): void;
  onPresentationChange(): void;
  onPeers(): void;
  onError(error: unknown): void;
  /** The group doesn't take what the room has, until both have the same again. Why, in a sentence for people. */
  onUnshared(reason: string): void;
  onPairingStarted(attemptId: string): void;
  onPairingEnded(attemptId: string): void;
  onManualPairingWaiting(pending: PendingManualPairing | null): void;
  onManualPairingCodeChanged(pairingCode: string): void;
  onPaired(): void;
  onConnection(connection: GroupPeerConnection, online: boolean): void;
}

/** Options of the main process for the group; the relay reads the named members and passes all on. */
export interface GroupSyncOptions {
  localDeviceCredential: string;
  localFingerprintBase64: string;
  stateFile: string;
  [option: string]: unknown;
}

/** What the group's saved state says of a desktop in a room, in the "sandbox" environment. */
export type SandboxState = "none" | "pairingRequired" | "standalone";

/** How the relay gets its one bridge. A relay without it works alone. */
export interface GroupService {
  create(
    options: GroupSyncOptions & { manualApproval: ManualPairingApproval; environment: DeploymentEnvironment },
    room: GroupRoom,
    deviceId: string,
    callbacks: GroupSyncBridgeCallbacks,
  ): Promise<GroupSyncBridge>;
  /** Reads the saved state without opening it; fails when it can't be read. */
  inspectSandboxState(options: GroupSyncOptions, roomCode: string, deviceId: string): Promise<SandboxState>;
}
