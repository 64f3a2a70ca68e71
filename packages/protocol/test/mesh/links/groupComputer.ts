/*
 * Builds a computer for the link tests from a real group node and a real mesh state. A change in
 * the node goes through onState to reconcileNodeChange, and what the links need from other parts
 * goes through mesh.calls, where reconcile and introduce are real and the rest only record or do
 * nothing. Tests read the counters and lists afterwards. membersOf and groupOf supply the member
 * and the group state that the constructor takes.
 */
import { randomBytes } from "node:crypto";
import type { TestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocket } from "ws";
import { GroupSyncNode } from "../../../src/group/channel/groupSyncNode.js";
import {
  createGroupControlReplica,
  type GroupControlMember,
  type GroupSyncState,
} from "../../../src/group/index.js";
import { createMeshState } from "../../../src/mesh/createMeshState.js";
import { introduce } from "../../../src/mesh/deliveries/receiveRoutes.js";
import { closeLinks } from "../../../src/mesh/links/closeLinks.js";
import { redialMember, wakeWaitingCloudPeer } from "../../../src/mesh/links/cloud/callNow.js";
import { admit } from "../../../src/mesh/links/connections/admit.js";
import { admitPairing } from "../../../src/mesh/links/connections/admitPairing.js";
import { type ReconcilingMesh, reconcile, reconcileNodeChange } from "../../../src/mesh/links/reconcile.js";
import type { GroupMeshJournal } from "../../../src/mesh/records.js";
import type { RawSocket, SecureReconnectProfile } from "../../../src/v2/index.js";
import { standaloneState } from "../../group/support/computers.js";
import { createMessageId } from "../../v2/support/device.js";
import type { MemoryLink } from "../support/memoryLink.js";
import { journalWith, memberOf } from "../support/records.js";

interface GroupComputerOptions {
  readonly relayUrl?: string;
  readonly device?: Pick<TestDevice, "native">;
  readonly journal?: Partial<GroupMeshJournal>;
}

/** A desktop whose group and links are real. What the links ask of the rest is counted. */
export class GroupComputer {
  /**
   * This clock stands still until a test moves it. The mesh reads it through its now option,
   * whereas calls below are stamped with Date.now(), which fake timers move.
   */
  now = 1_000_000;
  writes = 0;
  reconciles = 0;
  polls = 0;
  /** When each call over the cloud relay began. */
  readonly calls: number[] = [];
  readonly finished: string[] = [];
  readonly errors: string[] = [];
  /** Links that came into use, and that went out of it. */
  readonly online: boolean[] = [];
  /** What was told of links that don't answer. */
  readonly silent: boolean[] = [];
  isActive = true;
  readonly node: GroupSyncNode;
  readonly mesh: ReconcilingMesh;
  readonly #sockets = new Set<WebSocket>();

  constructor(
    readonly member: GroupControlMember,
    state: GroupSyncState,
    { relayUrl = "wss://relay.example/v2/connect", device, journal = {} }: GroupComputerOptions = {},
  ) {
    const onError = ({ message }: Error) => this.errors.push(message);
    this.node = new GroupSyncNode({
      initialState: state,
      localDeviceId: member.deviceId,
      createId: createMessageId,
      persist: async () => {},
      // mesh is declared further down, so this may run only after the constructor has got there; a
      // call from inside the node's constructor would throw a ReferenceError.
      onState: () => reconcileNodeChange(mesh),
      onError,
    });
    const base = createMeshState({
      node: this.node,
      native: device?.native ?? ({ status: async () => ({ available: false }) } as never),
      localDeviceId: member.deviceId,
      roomCode: "123456",
      relayUrl,
      // Each socket is kept so that close can end it, whether or not a link ever came of it.
      createRawSocket: (url, protocols = []): RawSocket => {
        const socket = new WebSocket(url, protocols, { perMessageDeflate: false });
        this.#sockets.add(socket);
        return socket;
      },
      fetch: () => Promise.reject(new Error("Links ask no mailbox.")),
      randomBytes,
      createId: createMessageId,
      journal: journalWith(journal),
      // The journal isn't put anywhere; only the number of writes is kept. void makes the promise
      // resolve to undefined instead of the old count.
      persist: async () => void this.writes++,
      now: () => this.now,
      isApplicationActive: () => this.isActive,
      onConnection: (_connection, isOnline) => void this.online.push(isOnline),
      onSilence: (_connection, isSilent) => void this.silent.push(isSilent),
      lanDiagnostics: {
        record() {},
        // Nothing else adds to calls, so a call counts from its start, even when it fails later.
        begin: () => {
          this.calls.push(Date.now());
          return undefined;
        },
      },
      onError,
    });
    const nothing = () => {};
    // Object.assign adds calls to base itself and returns it, so code that holds base sees the
    // same state.
    const mesh: ReconcilingMesh = Object.assign(base, {
      calls: {
        reconcile: () => {
          this.reconciles++;
          reconcile(mesh);
        },
        introduce: (deliveries: Parameters<typeof introduce>[1]) => introduce(mesh, deliveries),
        // The merge is only noted here, not finished, so it stays pending in the journal.
        finishPending: async (mergeId: string) => void this.finished.push(mergeId),
        pollIntroductions: () => void this.polls++,
        receiveControlNotice: async () => {},
        receiveLanMessage: nothing,
        sendLanEndpoints: nothing,
        flushDeliveries: nothing,
        receiveRouteMessage: nothing,
        flushControls: nothing,
        ensureCompleteMesh: nothing,
        resumePending: nothing,
      },
    });
    this.mesh = mesh;
  }

  get connections() {
    return [...this.mesh.links.connections.keys()];
  }

  admit = (link: MemoryLink) => admit(this.mesh, link);
  admitPairing = (link: MemoryLink) => admitPairing(this.mesh, link);
  wake = (profile: SecureReconnectProfile) => wakeWaitingCloudPeer(this.mesh, profile);
  redial = (member: GroupControlMember) => redialMember(this.mesh, member);

  close(): void {
    // Set before the links end, so that whatever runs when one ends finds the mesh closed.
    // terminate then cuts off the sockets without waiting for a closing handshake.
    this.mesh.isClosed = true;
    closeLinks(this.mesh);
    this.node.close();
    for (const socket of this.#sockets) socket.terminate();
  }
}

/** Desktops that could belong to one group, with the identities of these devices. */
export const membersOf = (count: number, devices: readonly Pick<TestDevice, "fingerprintBase64">[] = []) =>
  Array.from({ length: count }, (_, index) => {
    const member = memberOf(standaloneState(index + 1));
    // Without a device at this position the member keeps its own fingerprint.
    const { fingerprintBase64 } = devices[index] ?? member;
    return { ...member, enrollmentId: `pc${index + 1}-1`, fingerprintBase64 };
  });

/** One group that all of them belong to; the first one's unless told otherwise. */
export function groupOf(members: readonly GroupControlMember[], index = 1): GroupSyncState {
  // The group id and everything besides control come from the standalone state with this index.
  // The incarnation is derived from the group id, so states built for the same group id share it.
  const own = standaloneState(index);
  const { groupId } = own.control;
  const control = createGroupControlReplica({ groupId, incarnationId: `first ${groupId}`, members });
  return { ...own, control };
}
