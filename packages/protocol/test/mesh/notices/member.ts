/*
 * Sets up the computers that the notice tests work with. The group is one merged state; from it
 * each Member gets a disk of its own, with a journal that holds a route and a mailbox for each
 * other computer. A Member runs a node and a mesh on that disk, and both write back to it, so stop
 * followed by start works like a crash and restart. A change of the group goes from the node to
 * stageControl, which leaves notices in the outbox of the journal; a test flushes them and has the
 * receiver call readNoticesOf.
 */
import { randomBytes } from "node:crypto";
import type { TestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocket } from "ws";
import { GroupSyncNode } from "../../../src/group/channel/groupSyncNode.js";
import {
  activeGroupControlMembers,
  type GroupSyncState,
  prepareGroupSyncMerge,
} from "../../../src/group/index.js";
import { createMeshState } from "../../../src/mesh/createMeshState.js";
import {
  endpointControlReceiveProfile,
  openEndpointControl,
} from "../../../src/mesh/mailbox/endpointControl.js";
import { readGroupMailbox } from "../../../src/mesh/mailbox/mailboxRequests.js";
import type { MeshState } from "../../../src/mesh/mesh.js";
import { closeNotices } from "../../../src/mesh/notices/deliverControlDirectly.js";
import { receiveControlNotice } from "../../../src/mesh/notices/receiveControlNotice.js";
import { stageControl } from "../../../src/mesh/notices/stageControl.js";
import type { MeshFetch } from "../../../src/mesh/options.js";
import type { GroupEndpointMailbox, GroupMeshJournal, GroupMeshRoute } from "../../../src/mesh/records.js";
import { standaloneState } from "../../group/support/computers.js";
import { createMessageId } from "../../v2/support/device.js";
import { journalWith, memberOf, routesBetween, secret } from "../support/records.js";

/** A desktop without links to the others, which hears of them by notices only. */
export class Member {
  /**
   * Both are set by start, which the constructor calls, and replaced by each later start, so a
   * reference taken before a restart belongs to the earlier life.
   */
  node!: GroupSyncNode;
  mesh!: MeshState;
  /**
   * Stands still until a test moves it, and a restart doesn't set it back.
   */
  now = Date.now();
  journalWrites = 0;
  /** Asked before the group is stored: the process dies there, or the disk refuses. */
  beforeStateIsStored = async () => {};
  /**
   * Looked up again at each request, so a test can swap it while the mesh runs.
   */
  fetch: MeshFetch = fetch;

  constructor(
    readonly id: string,
    readonly disk: { state: GroupSyncState; journal: GroupMeshJournal },
    readonly device?: TestDevice,
  ) {
    this.start();
  }

  /** Begins with what is stored, as after a crash. */
  start(): void {
    const { id: localDeviceId, disk } = this;
    const onError = () => {};
    this.node = new GroupSyncNode({
      initialState: disk.state,
      localDeviceId,
      createId: createMessageId,
      persist: async (state) => {
        // Must come before the assignment: when it rejects, the disk keeps the former state.
        await this.beforeStateIsStored();
        disk.state = state;
      },
      onState() {},
      onError,
    });
    this.mesh = createMeshState({
      node: this.node,
      native: this.device?.native as TestDevice["native"],
      localDeviceId,
      roomCode: "123456",
      relayUrl: "wss://relay.example/v2/connect",
      createRawSocket: (url, protocols = []) => new WebSocket(url, protocols, { perMessageDeflate: false }),
      fetch: (url, request) => this.fetch(url, request),
      randomBytes,
      createId: createMessageId,
      journal: disk.journal,
      persist: async (journal) => {
        this.journalWrites++;
        disk.journal = journal;
      },
      now: () => this.now,
      onError,
    });
    // The handler keeps this life's mesh, not whichever one a later start puts in the field.
    const { mesh } = this;
    this.node.setControlCommitHandler((next) => stageControl(mesh, next));
  }

  stop(): void {
    // Set first, so that whatever the two closing calls set off already finds the mesh closed.
    this.mesh.isClosed = true;
    closeNotices(this.mesh);
    this.node.close();
  }

  get names(): string[] {
    // Read from the disk and not from the node, so a change that couldn't be stored doesn't show.
    return activeGroupControlMembers(this.disk.state.control).map(({ deviceName }) => deviceName);
  }

  get waiting() {
    return this.mesh.journal.controlOutbox ?? [];
  }

  routeTo({ id }: Member): GroupMeshRoute {
    return this.mesh.journal.profiles.find(({ profile }) => profile.remoteDeviceId === id)!;
  }

  /** Takes in what the other one has left in this one's mailbox. The number of notices. */
  async readNoticesOf(sender: Member): Promise<number> {
    const { mesh } = this;
    const route = this.routeTo(sender);
    const mailbox = mesh.journal.endpointMailboxes!.find(
      ({ sessionId }) => sessionId === route.profile.sessionId,
    )!;
    const address = endpointControlReceiveProfile(route.profile, mailbox);
    const records = await readGroupMailbox(address, mesh.mailboxClient);
    // One after the other, in the order the mailbox gives them; a refused notice rejects the whole
    // call.
    for (const record of records)
      await receiveControlNotice(mesh, openEndpointControl(record, mailbox), route);
    return records.length;
  }
}

export interface GroupOptions {
  readonly devices?: readonly TestDevice[];
  /** Whether the members have told each other their mailbox keys. */
  readonly hasKeys?: boolean;
}

/** Computers 1, 2 and so on, which are one group and have routes to each other. */
export function createGroup(
  count: number,
  relayUrl: string,
  { devices = [], hasKeys = true }: GroupOptions = {},
): Member[] {
  const states = Array.from({ length: count }, (_, index): GroupSyncState => {
    const state = standaloneState(index + 1);
    // A test device brings its real fingerprint, which has to be in place before the merge; the
    // others keep that of their standalone state.
    const { fingerprintBase64 = memberOf(state).fingerprintBase64 } = devices[index] ?? {};
    const { control } = state;
    return { ...state, control: { ...control, members: [{ ...memberOf(state), fingerprintBase64 }] } };
  });
  // Joins them one by one: for three computers, 1 with 2, then that group with 3. A count of zero
  // throws, as there is nothing to start from.
  const group = states.reduce((left, right) =>
    prepareGroupSyncMerge(left, right, { localMember: memberOf(left), remoteMember: memberOf(right) }),
  );
  const members = activeGroupControlMembers(group.control);
  // Takes each pair once and yields both its ends: three members make three pairs and six ends.
  const ends = members.flatMap((left, at) =>
    members.slice(at + 1).flatMap((right) => {
      const routes = routesBetween(left, right, relayUrl);
      // Crossed over: end 0 receives with the first key and sends with the second, end 1 the other
      // way round.
      const keys = [secret(), secret()] as const;
      return ([0, 1] as const).map((end) => {
        const [local, remote] = end === 0 ? [left, right] : [right, left];
        const route: GroupMeshRoute = routes[end];
        const mailbox: GroupEndpointMailbox = {
          sessionId: route.profile.sessionId,
          local,
          remote,
          receiveKey: keys[end],
          ...(hasKeys && { sendKey: keys[1 - end]! }),
        };
        return { route, mailbox };
      });
    }),
  );
  return members.map((local, index) => {
    // Compared by identity, which works because the mailboxes hold the very objects of this list.
    const own = ends.filter(({ mailbox }) => mailbox.local === local);
    const journal = journalWith({
      profiles: own.map(({ route }) => route),
      endpointMailboxes: own.map(({ mailbox }) => mailbox),
    });
    // All begin with the same state, but each writes to its own disk.
    return new Member(local.deviceId, { state: group, journal }, devices[index]);
  });
}
