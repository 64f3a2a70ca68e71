import { randomBytes } from "node:crypto";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import type { TestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocket, WebSocketServer } from "ws";
import { GroupSyncNode } from "../../../src/group/channel/groupSyncNode.js";
import { activeMembers } from "../../../src/group/control/replica.js";
import {
  createGroupControlReplica,
  createGroupDocumentReplica,
  type GroupSyncState,
  materializeGroupDocumentReplica,
} from "../../../src/group/index.js";
import { createGroupMesh, type GroupMesh, type GroupMeshJournal } from "../../../src/mesh/index.js";
import type { GroupJoinTarget } from "../../../src/mesh/pairing/joinPairing.js";
import { parseGroupLanSession, parseGroupPairingLanInvitation } from "../../../src/v2/transport/groupLan.js";
import { documentOf, emptyNote, standaloneState } from "../../group/support/computers.js";
import { createMessageId } from "../../v2/support/device.js";
import { memberOf } from "./records.js";

const TICK_MS = 20;
/** Longer than anything but a silent link waits for its next try. */
const LATER_MS = 31_000;
/** Nobody listens there. */
const NOWHERE = "ws://127.0.0.1:9/";

type Network = "cloud" | "lan";

/** One life of the program, from its start until it is stopped or killed. */
interface Run {
  readonly node: GroupSyncNode;
  readonly mesh: GroupMesh;
}

/**
 * A whole desktop but for its windows. Its networks can be unplugged, and its process can be killed right after anything
 * that it has stored.
 */
export class Desktop {
  readonly errors: string[] = [];
  readonly disk: { state: GroupSyncState; journal?: GroupMeshJournal };
  readonly id: string;
  /** How often a mailbox was asked. */
  requests = 0;
  /** How often its window was told that a pairing has worked. */
  pairings = 0;
  readonly #plugged = new Set<Network>(["cloud", "lan"]);
  readonly #sockets = new Map<WebSocket, Network>();
  #door: WebSocketServer | undefined;
  #run: Run | undefined;
  #clock = 0;
  #writesToLive = Number.POSITIVE_INFINITY;
  #onKilled = () => {};

  constructor(
    readonly index: number,
    readonly device: TestDevice,
    readonly relayUrl: string,
    /** On its live note. */
    readonly text: string,
  ) {
    this.id = `desktop-number-${index}`;
    const groupId = `local:${this.id}`;
    const member = {
      ...memberOf(standaloneState(index)),
      deviceId: this.id,
      enrollmentId: `${this.id}-1`,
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

  /** From the next start on others reach it in the local network. */
  async openDoor(): Promise<void> {
    const door = new WebSocketServer({ port: 0, host: "127.0.0.1", perMessageDeflate: false });
    await once(door, "listening");
    door.on("connection", (socket, { headers }) => {
      this.#hold(socket, "lan");
      const offered = headers["sec-websocket-protocol"]?.split(",").map((name) => name.trim()) ?? [];
      const [sessionId, invitationId] = [
        parseGroupLanSession(offered),
        parseGroupPairingLanInvitation(offered),
      ];
      const mesh = this.#plugged.has("lan") ? this.#run?.mesh : undefined;
      const isTaken =
        (sessionId && mesh?.acceptLanSocket(sessionId, socket)) ||
        (invitationId && mesh?.acceptPairingLanSocket(invitationId, socket));
      if (!isTaken) socket.close(4403, "Secure handshake failed");
    });
    this.#door = door;
  }

  async start(): Promise<void> {
    const onError = ({ message }: Error) => this.errors.push(message);
    const node = new GroupSyncNode({
      initialState: this.disk.state,
      localDeviceId: this.id,
      createId: createMessageId,
      persist: (state) =>
        this.#write(node, () => {
          this.disk.state = state;
        }),
      onState: () => mesh.reconcileNodeChange(),
      onError,
    });
    const isRunning = () => this.#run?.node === node;
    const mesh = createGroupMesh({
      node,
      native: this.device.native,
      localDeviceId: this.id,
      roomCode: `12345${this.index}`,
      relayUrl: this.relayUrl,
      lanUrls: this.#door && [`ws://127.0.0.1:${(this.#door.address() as AddressInfo).port}/sync/v2`],
      createRawSocket: (url, protocols = []) => {
        const network = new URL(url).host === new URL(this.relayUrl).host ? "cloud" : "lan";
        const isReached = isRunning() && this.#plugged.has(network);
        const options = { perMessageDeflate: false };
        return this.#hold(new WebSocket(isReached ? url : NOWHERE, protocols, options), network);
      },
      fetch: (url, request) => {
        this.requests++;
        return isRunning() && this.#plugged.has("cloud")
          ? fetch(url, request)
          : Promise.reject(new Error("There is no network."));
      },
      randomBytes,
      createId: createMessageId,
      journal: this.disk.journal,
      persist: (journal) =>
        this.#write(node, () => {
          this.disk.journal = journal;
        }),
      now: () => Date.now() + this.#clock,
      tickMs: TICK_MS,
      onManualPairingRequest: (request) => {
        // Its user says yes to everybody, as soon as the question is on the screen.
        if (request) setImmediate(() => mesh.decideManualPairing(request.attemptId, true));
      },
      onPaired: () => {
        this.pairings++;
      },
      onError,
    });
    this.#run = { node, mesh };
    await mesh.start();
  }

  get node(): GroupSyncNode {
    return this.#running.node;
  }

  get mesh(): GroupMesh {
    return this.#running.mesh;
  }

  /** Resolves when this desktop has been killed right after its next writes, so many of them. */
  killAfter(writes: number): Promise<void> {
    this.#writesToLive = writes;
    return new Promise((resolve) => {
      this.#onKilled = resolve;
    });
  }

  async invite(): Promise<GroupJoinTarget> {
    const { invitation } = await this.mesh.host();
    return { invitation };
  }

  /** Unplugs a network, without a word to whoever is linked over it, or plugs it in again. */
  plug(network: Network, isPlugged: boolean): void {
    if (isPlugged) this.#plugged.add(network);
    else this.#plugged.delete(network);
    for (const [socket, of] of this.#sockets) if (!isPlugged && of === network) socket.terminate();
  }

  /** Half a minute goes by. */
  passTime(): void {
    this.#clock += LATER_MS;
  }

  /** Writes on the live note. */
  async type(text: string): Promise<void> {
    const { document, history } = materializeGroupDocumentReplica(this.node.shared.document);
    const live = { ...document.live, text, updatedAt: document.live.updatedAt + 1 };
    const after = { ...document, live, active: live, version: document.version + 1 };
    await this.node.updateDocument(document, after, history, []);
  }

  /** Whether a text is on any of its notes. */
  shows(text: string): boolean {
    return JSON.stringify(materializeGroupDocumentReplica(this.disk.state.document)).includes(text);
  }

  /** How many notes it has, the live one included. */
  get notes(): number {
    return 1 + materializeGroupDocumentReplica(this.disk.state.document).document.pins.length;
  }

  /** Whom it takes for the members of its group, by number. */
  get members(): number[] {
    return activeMembers(this.disk.state.control)
      .map(({ deviceId }) => Number(deviceId.split("-").at(-1)))
      .sort();
  }

  /** What its journal holds for pairings that aren't done. */
  get placesTaken(): number {
    const { pendingMerges = [], enrollments = [], outboundAdmissions = [] } = this.disk.journal ?? {};
    return pendingMerges.length + enrollments.length + outboundAdmissions.length;
  }

  /** Closes the program as its user does. */
  async close(): Promise<void> {
    const { node, mesh } = this.#running;
    await node.drain();
    await mesh.close();
    node.close();
    this.#run = undefined;
  }

  /** Ends the process at once; what is stored stays. */
  kill(): void {
    const { mesh, node } = this.#running;
    this.#run = undefined;
    this.#writesToLive = Number.POSITIVE_INFINITY;
    for (const socket of this.#sockets.keys()) socket.terminate();
    // What a dead process was about to write never ends, and neither does this.
    void mesh.close();
    node.close();
  }

  /** Leaves nothing behind. */
  destroy(): void {
    if (this.#run) this.kill();
    this.#door?.close();
  }

  get #running(): Run {
    if (!this.#run) throw new Error(`${this.id} doesn't run.`);
    return this.#run;
  }

  #hold(socket: WebSocket, network: Network): WebSocket {
    this.#sockets.set(socket, network);
    socket.on("error", () => {});
    socket.on("close", () => this.#sockets.delete(socket));
    return socket;
  }

  async #write(writer: GroupSyncNode, put: () => void): Promise<void> {
    // Whoever is dead writes nothing and hears of nothing.
    const death = new Promise<never>(() => {});
    if (this.#run?.node !== writer) return death;
    put();
    this.#writesToLive--;
    if (this.#writesToLive > 0) return;
    this.kill();
    this.#onKilled();
    return death;
  }
}
