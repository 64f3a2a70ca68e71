import { randomBytes } from "node:crypto";
import type { TestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocket } from "ws";
import { GroupSyncNode } from "../../../src/group/channel/groupSyncNode.js";
import {
  createGroupControlReplica,
  createGroupDocumentReplica,
  type GroupSyncState,
} from "../../../src/group/index.js";
import { createMeshState } from "../../../src/mesh/createMeshState.js";
import type { GroupMeshJournal } from "../../../src/mesh/index.js";
import { stopHosting, stopJoining } from "../../../src/mesh/pairing/closePairing.js";
import { finishPending } from "../../../src/mesh/pairing/commitMerge.js";
import { hostPairing } from "../../../src/mesh/pairing/hostPairing.js";
import { joinPairing } from "../../../src/mesh/pairing/joinPairing.js";
import type { PairingMesh } from "../../../src/mesh/pairing/negotiation.js";
import { isCommittedIn } from "../../../src/mesh/pairing/pendingMerges.js";
import {
  forgetFormerAdmissions,
  hostPendingMerges,
  resumePending,
} from "../../../src/mesh/pairing/resumePairing.js";
import type { GroupPeerConnection } from "../../../src/v2/transport/peerConnection.js";
import { documentOf, emptyNote, standaloneState } from "../../group/support/computers.js";
import { createMessageId } from "../../v2/support/device.js";
import { memberOf } from "./records.js";

/** Longer than a merge waits between two tries. */
const TICK_MS = 16_000;

/** One life of the program, from its start until it is stopped or killed. */
interface Run {
  readonly node: GroupSyncNode;
  readonly mesh: PairingMesh;
  readonly sockets: Set<WebSocket>;
}

/** A desktop that pairs over a real relay, whose process can be killed right after anything that it has stored. */
export class Desktop {
  readonly errors: string[] = [];
  readonly disk: { state: GroupSyncState; journal?: GroupMeshJournal };
  readonly #id: string;
  #run: Run | undefined;
  #clock = 0;
  #writesToLive = Number.POSITIVE_INFINITY;
  #onKilled = () => {};

  constructor(
    readonly index: number,
    readonly device: TestDevice,
    readonly relayUrl: string,
    text: string,
  ) {
    this.#id = `desktop-number-${index}`;
    const groupId = `local:${this.#id}`;
    const member = {
      ...memberOf(standaloneState(index)),
      deviceId: this.#id,
      enrollmentId: `${this.#id}/1`,
      fingerprintBase64: device.fingerprintBase64,
    };
    const state: GroupSyncState = {
      version: 1,
      control: createGroupControlReplica({ groupId, incarnationId: `first ${groupId}`, members: [member] }),
      document: createGroupDocumentReplica(groupId, documentOf(emptyNote("live", { text }))),
      merges: [],
      documentMappings: [],
    };
    this.disk = { state };
  }

  async start(): Promise<void> {
    const sockets = new Set<WebSocket>();
    const onError = ({ message }: Error) => this.errors.push(message);
    const node = new GroupSyncNode({
      initialState: this.disk.state,
      localDeviceId: this.#id,
      createId: createMessageId,
      persist: (state) =>
        this.#write(node, () => {
          this.disk.state = state;
        }),
      onState() {},
      onError,
    });
    const state = createMeshState({
      node,
      native: this.device.native,
      localDeviceId: this.#id,
      roomCode: `12345${this.index}`,
      relayUrl: this.relayUrl,
      createRawSocket(url, protocols = []) {
        const socket = new WebSocket(url, protocols, { perMessageDeflate: false });
        sockets.add(socket);
        return socket;
      },
      fetch: () => Promise.reject(new Error("Pairing asks no mailbox.")),
      randomBytes,
      createId: createMessageId,
      journal: this.disk.journal,
      persist: (journal) =>
        this.#write(node, () => {
          this.disk.journal = journal;
        }),
      now: () => Date.now() + this.#clock,
      onError,
    });
    const mesh: PairingMesh = Object.assign(state, {
      calls: {
        reconcile: () => resumePending(mesh),
        redialMember() {},
        requestPendingMergeState() {},
        admitPairing(connection: GroupPeerConnection) {
          connection.onClose(node.attach(connection));
        },
        createMergeDeliveries: () => [],
        publishIntroductions: async () => {},
        pollIntroductions() {},
        acceptOwnDeliveriesIn: (journal: GroupMeshJournal) => journal,
      },
    });
    this.#run = { node, mesh, sockets };
    await forgetFormerAdmissions(mesh);
    await hostPendingMerges(mesh);
    resumePending(mesh);
  }

  /** Resolves when this desktop has been killed right after its next writes, so many of them. */
  killAfter(writes: number): Promise<void> {
    this.#writesToLive = writes;
    return new Promise((resolve) => {
      this.#onKilled = resolve;
    });
  }

  async invite() {
    return (await hostPairing(this.#running.mesh)).invitation;
  }

  join(invitation: Awaited<ReturnType<Desktop["invite"]>>): Promise<void> {
    return joinPairing(this.#running.mesh, { invitation });
  }

  /** Time goes by, and a linked member shows what it has. */
  async tick(other: Desktop): Promise<void> {
    const { mesh } = this.#running;
    this.#clock += TICK_MS;
    resumePending(mesh);
    for (const merge of mesh.journal.pendingMerges)
      if (merge.phase === "committed" && isCommittedIn(other.disk.state.control, merge))
        await finishPending(mesh, merge.id);
  }

  /** Ends the process; what is stored stays. */
  async stop(): Promise<void> {
    const { mesh, node, sockets } = this.#running;
    this.#run = undefined;
    this.#writesToLive = Number.POSITIVE_INFINITY;
    mesh.isClosed = true;
    for (const socket of sockets) socket.terminate();
    node.close();
    stopJoining(mesh);
    await stopHosting(mesh);
  }

  get #running(): Run {
    if (!this.#run) throw new Error(`${this.#id} doesn't run.`);
    return this.#run;
  }

  async #write(writer: GroupSyncNode, put: () => void): Promise<void> {
    // Whoever is dead writes nothing and hears of nothing.
    const death = new Promise<never>(() => {});
    if (this.#run?.node !== writer) return death;
    put();
    this.#writesToLive--;
    if (this.#writesToLive > 0) return;
    void this.stop().then(() => this.#onKilled());
    return death;
  }
}
