/*
 * Stands in for a device group, with its shared view held in memory. The relay changes its room
 * between `beginLegacyMutation` and the function that this returns; the difference then goes
 * through `node.updateDocument` into the view, and `onView` hands the view back to the room.
 * Changes of other members take the same way through `change`. While a mutation is open the view
 * is held back, and it is delivered once when the last one ends.
 */
import { deepEqualSameKeys, type RoomPeer } from "@vantorel/protocol";
import type {
  GroupMesh,
  GroupRoom,
  GroupService,
  GroupSyncBridge,
  GroupSyncBridgeCallbacks,
  GroupSyncNode,
  GroupSyncView,
  SandboxState,
} from "../../src/model/group.js";

/**
 * Only the pin ids are copied. Group, document and history are shared with the room, so a later
 * comparison notices a change only if the room replaces them instead of editing them in place.
 */
const viewOf = ({ group, document, autoDeletedNotes, deletedPinIds }: GroupRoom): GroupSyncView => ({
  group,
  document,
  history: autoDeletedNotes,
  deletedPinIds: [...deletedPinIds],
});

/** A bridge whose group lives in memory and follows the contract of the real one. Tests play the other members. */
export class FakeBridge implements GroupSyncBridge {
  readonly roomCode: string;
  view: GroupSyncView;
  autoClearPresentationDeadline: number | null = null;
  onlinePeers: RoomPeer[] = [];
  sandboxPairingRequired = false;
  isStandalone = false;
  readonly isLeftAlone = false;
  readonly sandboxDocumentImport = undefined;
  isClosed = false;
  /** Thrown by the next write into the group. */
  failure: Error | undefined;
  /** Runs inside the next write, as a change of another member that arrives meanwhile. */
  meanwhile: (() => void) | undefined;
  readonly presence: unknown[] = [];
  readonly joined: unknown[] = [];
  join: GroupMesh["join"] = async () => {};
  cancelJoin = () => {};
  /**
   * Counts the mutations that have begun and not ended; above zero, `change` only notes that a
   * mirror is due.
   */
  #busy = 0;
  #needsMirror = false;

  constructor(
    room: GroupRoom,
    readonly localDeviceId: string,
    readonly callbacks: GroupSyncBridgeCallbacks,
  ) {
    this.roomCode = room.code;
    this.view = viewOf(room);
  }

  /**
   * The getters have a `this` of their own, so the bridge is passed in. They also read late:
   * `view` is set only in the constructor's body, after this field.
   */
  readonly node = ((bridge: FakeBridge): GroupSyncNode => ({
    get view() {
      return bridge.view;
    },
    get autoClearPresentationDeadline() {
      return bridge.autoClearPresentationDeadline;
    },
    async rename(deviceId, deviceName) {
      const rename = (member: GroupSyncView["group"]["members"][number]) =>
        member.deviceId === deviceId ? { ...member, deviceName } : member;
      bridge.change({ group: { ...bridge.view.group, members: bridge.view.group.members.map(rename) } });
    },
    async remove(deviceId) {
      bridge.#throwFailure();
      const members = bridge.view.group.members.filter((member) => member.deviceId !== deviceId);
      bridge.change({ group: { ...bridge.view.group, members } });
    },
    async updateDocument(_before, document, history, deletedPinIds) {
      // Gives other code a turn before the write lands, as a real write would.
      await Promise.resolve();
      bridge.#throwFailure();
      bridge.change({ document, history, deletedPinIds });
      // Runs after the write but before the mutation ends, so that one mirror delivers both
      // changes.
      bridge.meanwhile?.();
      bridge.meanwhile = undefined;
    },
  }))(this);

  readonly mesh = ((bridge: FakeBridge): GroupMesh => ({
    async host(pairingCode) {
      bridge.#throwFailure();
      return { pairingCode, pairingUrl: `vantorel://pair/${pairingCode}` } as never;
    },
    // Looked up at each call, so a test may replace `join` or `cancelJoin` on the bridge at any
    // time.
    join: (invitation) => bridge.join(invitation),
    cancelJoin: () => bridge.cancelJoin(),
    decideManualPairing: () => true,
    isDeviceReady: async (deviceId) => deviceId === "device-ready",
    acceptPairingLanSocket: () => false,
    acceptLanSocket: () => true,
  }))(this);

  /**
   * Cleared before it is thrown, so that one failure hits one call and a retry succeeds.
   */
  #throwFailure(): void {
    const { failure } = this;
    this.failure = undefined;
    if (failure) throw failure;
  }

  /** What any member of the group changes; the room follows as soon as it may. */
  change(view: Partial<GroupSyncView>): void {
    this.view = { ...this.view, ...view };
    if (this.#busy > 0) this.#needsMirror = true;
    else this.mirror();
  }
  mirror(): void {
    this.#needsMirror = false;
    this.callbacks.onView(this.view);
  }
  /**
   * The returned function has to be called once for each beginning: without it the count never
   * returns to zero and no change reaches the room by itself.
   */
  beginLegacyMutation(room: GroupRoom, restore: () => void): () => Promise<void> {
    const before = viewOf(room);
    this.#busy++;
    return async () => {
      try {
        const after = viewOf(room);
        // Both groups are set to 0 to leave them out of the comparison; a mutation that touched
        // only the group writes nothing.
        if (deepEqualSameKeys({ ...before, group: 0 }, { ...after, group: 0 })) return;
        await this.node.updateDocument(before.document, after.document, after.history, after.deletedPinIds);
      } catch (error) {
        restore();
        // After the rollback the room still gets the group's current view, even if no one else
        // changed it.
        this.#needsMirror = true;
        throw error;
      } finally {
        this.#busy--;
        // With two mutations open, the first to end brings the count to 1 and delivers nothing;
        // the second brings it to 0 and mirrors.
        if (this.#needsMirror && this.#busy === 0) this.mirror();
      }
    };
  }
  async start() {
    this.mirror();
  }
  async close() {
    this.isClosed = true;
  }
  async shareOwnContent() {}
  findNoteId = (id: string) => id;
  publishPresence(presence: unknown) {
    this.presence.push(presence);
  }
  bootstrapFor = () => null;
  async prepareForDataReset() {}
}

/** The service that makes such bridges, with the last one at hand. */
export function createFakeGroup() {
  const group = {
    bridge: undefined as unknown as FakeBridge,
    sandboxState: "none" as SandboxState,
    /** Thrown by the next opening. */
    openFailure: undefined as Error | undefined,
    service: undefined as unknown as GroupService,
  };
  group.service = {
    async create(options, room, deviceId, callbacks) {
      const { openFailure } = group;
      // Taken back before the throw, so the next opening works.
      group.openFailure = undefined;
      if (openFailure) throw openFailure;
      // Each opening replaces the bridge at hand; before the first there is none, whatever the
      // type says.
      group.bridge = new FakeBridge(room, deviceId, callbacks);
      group.bridge.isStandalone = options.leavesRealGroup === true;
      return group.bridge;
    },
    inspectSandboxState: async () => group.sandboxState,
  };
  return group;
}
