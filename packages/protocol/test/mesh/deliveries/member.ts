/*
 * Runs whole group members inside one process, so that tests can follow routes from one to the
 * next. Each `Member` puts a real `GroupSyncNode` and a mesh state on top of one `disk` object:
 * both start from it and both persist into it. `link` joins two members through in-memory
 * connections, where a sent value reaches the handlers of the other end in a microtask and
 * messages about routes go on to `receiveRouteMessage`. Time is a plain number that `tick` moves
 * on before it starts the periodic work.
 */
import { randomBytes } from "node:crypto";
import { WebSocket } from "ws";
import { GroupSyncNode } from "../../../src/group/channel/groupSyncNode.js";
import type { GroupSyncState } from "../../../src/group/index.js";
import { createMeshState } from "../../../src/mesh/createMeshState.js";
import { acceptOwnDeliveriesIn } from "../../../src/mesh/deliveries/acceptOwnDeliveries.js";
import { flushDeliveries } from "../../../src/mesh/deliveries/announceRoutes.js";
import { ensureCompleteMesh } from "../../../src/mesh/deliveries/completeMesh.js";
import { publishIntroductions } from "../../../src/mesh/deliveries/publishIntroductions.js";
import { closeMailboxWatches, pollIntroductions } from "../../../src/mesh/deliveries/readMailboxes.js";
import { receiveRouteMessage } from "../../../src/mesh/deliveries/receiveRoutes.js";
import type { MeshFetch } from "../../../src/mesh/options.js";
import type { commitMerge } from "../../../src/mesh/pairing/commitMerge.js";
import { isMeshLinkMessage } from "../../../src/mesh/protocol.js";
import type {
  GroupControlNotice,
  GroupMeshJournal,
  GroupMeshRoute,
  PendingMerge,
} from "../../../src/mesh/records.js";
import type { GroupPeerConnection } from "../../../src/v2/transport/peerConnection.js";
import { Computer, fingerprint, overTheWire, standaloneState } from "../../group/support/computers.js";
import { createMessageId } from "../../v2/support/device.js";
import { journalWith, profileOf } from "../support/records.js";

/** Ids go into the addresses of routes, where not every character may stand. */
export const createComputer = (index: number) =>
  new Computer(index, JSON.parse(JSON.stringify(standaloneState(index)).replaceAll("/1", "-1")));

/** A desktop of a group whose links are in memory. Its mailboxes are at a real cloud relay. */
export class Member {
  /**
   * The node replaces `state` and the mesh replaces `journal` whenever they persist, so this holds
   * what a further call of `start` would begin with.
   */
  readonly disk: { state: GroupSyncState; journal: GroupMeshJournal };
  /**
   * The node and the mesh both report here, so an empty list at the end of a test speaks for the
   * two of them.
   */
  readonly errors: string[] = [];
  readonly notices: GroupControlNotice[] = [];
  /** The method of each request to a mailbox, and "WATCH" for a socket. */
  requests: string[] = [];
  /**
   * Counts how often the journal is persisted; storing the group state doesn't count. A test can
   * compare two readings to show that a quiet period stored nothing.
   */
  writes = 0;
  now = 1_000_000;
  /** Without a relay there is no internet. */
  fetch: MeshFetch = (...request) =>
    this.relayUrl ? fetch(...request) : Promise.reject(new Error("There is no internet."));
  /**
   * This and `mesh` are assigned in `start`, which the constructor calls, hence the definite
   * assignments.
   */
  node!: GroupSyncNode;
  mesh!: Parameters<typeof pollIntroductions>[0] & Parameters<typeof commitMerge>[0];

  constructor(
    readonly computer: Computer,
    readonly relayUrl?: string,
    journal: Partial<GroupMeshJournal> = {},
  ) {
    // Has to be set before `start`, which reads both the state and the journal from it.
    this.disk = { state: computer.state, journal: journalWith(journal) };
    this.start();
  }

  /** Begins with what is stored, as after a crash. */
  start(): void {
    // Takes the `disk` object and not its fields, so that what the callbacks below store can be
    // seen through `this.disk`.
    const { disk, relayUrl } = this;
    const { deviceId: localDeviceId } = this.computer;
    const onError = ({ message }: Error) => this.errors.push(message);
    this.node = new GroupSyncNode({
      initialState: disk.state,
      localDeviceId,
      createId: createMessageId,
      persist: async (state) => {
        disk.state = state;
      },
      // `mesh` is a constant declared further down. The callback may mention it here, but a call
      // before that declaration has run would throw a ReferenceError.
      onState: () => void ensureCompleteMesh(mesh),
      onError,
    });
    const state = createMeshState({
      node: this.node,
      native: {} as never,
      localDeviceId,
      roomCode: "123456",
      relayUrl: relayUrl ?? "wss://relay.example/v2/connect",
      // The attempt is noted before the check for a relay, so watches that fail offline are
      // counted too.
      createRawSocket: (url, protocols = []) => {
        this.requests.push("WATCH");
        if (!relayUrl) throw new Error("There is no internet.");
        return new WebSocket(url, protocols, { perMessageDeflate: false });
      },
      // Looks up `this.fetch` at each request, so a test can replace that field while the member
      // is running.
      fetch: (url, request) => {
        this.requests.push(request.method);
        return this.fetch(url, request);
      },
      randomBytes,
      createId: createMessageId,
      journal: disk.journal,
      persist: async (journal) => {
        this.writes++;
        disk.journal = journal;
      },
      now: () => this.now,
      onError,
    });
    // `Object.assign` returns `state` itself with `calls` added, so both names mean one object.
    // The calls need the finished mesh as their argument, which is why they are closures that read
    // it later.
    const mesh: Member["mesh"] = Object.assign(state, {
      calls: {
        reconcile: () => void ensureCompleteMesh(mesh),
        // Being async, this turns an exception from a replaced `receiveNotice` into a rejected
        // promise, which is how a test can let a notice fail.
        receiveControlNotice: async (notice: GroupControlNotice) => this.receiveNotice(notice),
        wakeWaitingCloudPeer() {},
        requestPendingMergeState() {},
        publishIntroductions: (merge: PendingMerge) => publishIntroductions(mesh, merge),
        pollIntroductions: () => void pollIntroductions(mesh),
        acceptOwnDeliveriesIn: (journal: GroupMeshJournal) => acceptOwnDeliveriesIn(mesh, journal),
      },
    });
    this.mesh = mesh;
  }

  /**
   * The flag is set first, so that anything set off by closing the watches or the node already
   * finds the mesh closed. `disk` is left as it is.
   */
  stop(): void {
    this.mesh.isClosed = true;
    closeMailboxWatches(this.mesh);
    this.node.close();
  }

  /** Takes notices in, or fails. */
  receiveNotice = (notice: GroupControlNotice): void => void this.notices.push(notice);

  /** What happens every so often. */
  tick(elapsedMs = 15_000): Promise<void> {
    // The clock moves first, so the work below sees the new time. Only the polling is awaited:
    // what `ensureCompleteMesh` began may still be running when the promise resolves, so callers
    // should poll for results.
    this.now += elapsedMs;
    void ensureCompleteMesh(this.mesh);
    for (const connection of this.mesh.links.connections.keys()) flushDeliveries(this.mesh, connection);
    return pollIntroductions(this.mesh);
  }

  /**
   * Reads the journal that the mesh holds in memory, not the copy in `disk`.
   */
  get journal(): GroupMeshJournal {
    return this.mesh.journal;
  }

  /**
   * Gives the first matching profile. During an exchange there can be two for the same computer,
   * so tests that care about this read `journal.profiles` instead.
   */
  routeTo({ computer }: Member): GroupMeshRoute | undefined {
    return this.journal.profiles.find(({ profile }) => profile.remoteDeviceId === computer.deviceId);
  }
}

export interface TestLink {
  /** All messages about routes, in the order in which they were sent. */
  readonly messages: { readonly kind: string; readonly deliveries?: readonly unknown[] }[];
  /** Whether messages arrive. */
  isWorking: boolean;
  close(): void;
}

/** Links two members, as admitted connections do. */
export function link(left: Member, right: Member): TestLink {
  const closing: (() => void)[] = [];
  const state: TestLink = {
    messages: [],
    isWorking: true,
    close() {
      for (const close of closing) close();
    },
  };
  // Keyed by the member that listens: `onMessage` adds to the set of the local end, and `send`
  // goes through the set of the remote end.
  const handlers = new Map<Member, Set<(value: unknown) => void>>(
    [left, right].map((end) => [end, new Set()]),
  );
  const ends = [
    [left, right],
    [right, left],
  ] as const;
  // Each pass builds the connection as `local` sees it, so one link makes two connection objects,
  // one in the mesh of each member.
  for (const [local, remote] of ends) {
    const { computer } = remote;
    const connection: GroupPeerConnection = {
      profile: profileOf(local.computer.state.control.members[0]!, remote.computer.state.control.members[0]!),
      transport: "lan",
      remoteDeviceId: computer.deviceId,
      remoteFingerprintBase64: fingerprint(computer.index),
      isOpen: true,
      async send(value) {
        // Thrown before the message is recorded, so `messages` holds nothing that was lost. The
        // caller sees a rejected promise, not an exception.
        if (!state.isWorking) throw new Error("The link is down.");
        if (isMeshLinkMessage(value)) state.messages.push(value);
        // Converted at once but handled later: `send` never runs the handlers of the other end
        // itself, so an answer can't nest inside the call that caused it.
        const copy = overTheWire(value);
        queueMicrotask(() => {
          for (const handle of handlers.get(remote)!) handle(copy);
        });
      },
      flush: async () => {},
      onMessage(handler) {
        handlers.get(local)!.add(handler);
        return () => void handlers.get(local)!.delete(handler);
      },
      onClose: () => () => {},
      close() {},
    };
    // Registered before the node is attached. A set keeps its insertion order, so route messages
    // are handled here before any handler that `attach` adds gets them.
    connection.onMessage((value) => {
      if (isMeshLinkMessage(value) && (value.kind === "routes" || value.kind === "route-acks"))
        receiveRouteMessage(local.mesh, connection, value);
    });
    const detach = local.node.attach(connection);
    const { connections } = local.mesh.links;
    // `tick` flushes deliveries to the connections in this map, so an end without an entry would
    // never announce its routes.
    connections.set(connection, {
      transport: "lan",
      stop: detach,
      isAdmission: false,
      lastReceived: 0,
      receivedRevision: 0,
      routeAnnouncement: { deliveries: "", deliveredAt: 0, receipts: "", acknowledgedAt: 0 },
      endpointKeyAcks: new Set(),
    });
    closing.push(() => {
      connections.delete(connection);
      detach();
    });
  }
  return state;
}
