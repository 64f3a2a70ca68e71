/*
 * Gives the LAN link tests a group member that runs the link code over real loopback WebSockets,
 * with the node, the mailbox and the rest of the mesh stubbed. createPair builds two such members
 * from one group state, and linkOverCloud admits the two ends of an in-memory link, over which
 * they can tell each other their LAN addresses. Incoming sockets go to acceptLanSocket and
 * outgoing ones come from createRawSocket; both kinds land in one set, so that cut can end them
 * together.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import type { TestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocket, WebSocketServer } from "ws";
import { createGroupControlReplica, type GroupSyncState } from "../../../../src/group/index.js";
import { createMeshState } from "../../../../src/mesh/createMeshState.js";
import { admit } from "../../../../src/mesh/links/connections/admit.js";
import {
  acceptLanSocket,
  type LanMesh,
  receiveLanMessage,
  sendLanEndpoints,
} from "../../../../src/mesh/links/lan/index.js";
import type { Mesh } from "../../../../src/mesh/mesh.js";
import type { MeshNode } from "../../../../src/mesh/options.js";
import type { GroupMeshRoute } from "../../../../src/mesh/records.js";
import { parseGroupLanSession } from "../../../../src/v2/transport/groupLan.js";
import type { GroupPeerConnection } from "../../../../src/v2/transport/peerConnection.js";
import { standaloneState } from "../../../group/support/computers.js";
import { createMessageId } from "../../../v2/support/device.js";
import { createLink, type MemoryLink } from "../../support/memoryLink.js";
import { journalWith, memberOf, routesBetween } from "../../support/records.js";

const RELAY = "wss://relay.example/v2/connect";

/** Resolves when the condition holds; the test's own time limit ends the wait. */
export async function until(condition: () => unknown): Promise<void> {
  // setImmediate lets socket traffic run between two checks, and it keeps working in tests that
  // fake only setTimeout and clearTimeout.
  while (!condition()) await new Promise((resolve) => setImmediate(resolve));
}

/** A member of a group with its links alone: what they ask of the rest of the program is counted. */
export class LanComputer {
  /**
   * The mesh reads its clock here. It stands still unless a test moves it, so retry times can be
   * compared as exact numbers.
   */
  now = 1_000_000;
  reconciles = 0;
  /** How many sockets were refused. */
  refused = 0;
  /**
   * Filled before the socket connects, so calls that fail are listed too.
   */
  readonly dialled: string[] = [];
  /** Told of what comes about the local network, and may keep it from the mesh. */
  onLanMessage: (kind: string) => boolean = () => true;
  readonly mesh: LanMesh & Mesh<"pollIntroductions">;
  /**
   * Sockets of both directions. None is taken out when it closes, as terminating a closed one does
   * nothing.
   */
  readonly #sockets = new Set<WebSocket>();

  constructor(
    readonly id: string,
    public state: GroupSyncState,
    readonly route: GroupMeshRoute,
    device: Pick<TestDevice, "native">,
    readonly server?: WebSocketServer,
  ) {
    // Inside the getters below, "this" is the node, so the computer needs a name of its own.
    const computer = this;
    const node: MeshNode = {
      get safe() {
        return this.shared;
      },
      // Read afresh on every access, so a test that assigns a new state to the computer changes
      // what the mesh sees at once.
      get shared() {
        return computer.state;
      },
      setControlCommitHandler() {},
      attach: () => () => {},
      refresh() {},
      drain: async () => {},
      waitForOutbound: async () => {},
      commitPairing: async () => {},
      acceptControlNotice: async () => {},
    };
    // With a server given, its port is read here, so it must be listening before the constructor
    // runs.
    const base = createMeshState({
      node,
      native: device.native,
      localDeviceId: id,
      roomCode: "123456",
      relayUrl: RELAY,
      lanUrls: server ? [this.url] : [],
      createRawSocket: (url, protocols = []) => {
        this.dialled.push(url);
        const socket = new WebSocket(url, protocols, { perMessageDeflate: false });
        this.#sockets.add(socket);
        return socket;
      },
      fetch: () => Promise.reject(new Error("Links ask no mailbox.")),
      randomBytes,
      createId: createMessageId,
      journal: journalWith({ profiles: [route] }),
      persist: async () => {},
      now: () => this.now,
      onError(error) {
        throw error;
      },
    });
    const nothing = () => {};
    // Object.assign extends the base itself, so the calls below and the link code work on one and
    // the same mesh.
    const mesh: LanComputer["mesh"] = Object.assign(base, {
      calls: {
        reconcile: () => void this.reconciles++,
        sendLanEndpoints: (connection: GroupPeerConnection) => sendLanEndpoints(mesh, connection),
        receiveLanMessage: (
          connection: GroupPeerConnection,
          message: Parameters<typeof receiveLanMessage>[2],
        ) => {
          // On false the message ends here as if the line had lost it, though the test has seen
          // its kind.
          if (this.onLanMessage(message.kind)) receiveLanMessage(mesh, connection, message);
        },
        flushDeliveries: nothing,
        receiveRouteMessage: nothing,
        receiveControlNotice: async () => {},
        flushControls: nothing,
        finishPending: async () => {},
        pollIntroductions: nothing,
      },
    });
    this.mesh = mesh;
    server?.on("connection", (socket, { headers }) => {
      this.#sockets.add(socket);
      // Without a listener, an error event on a socket would be thrown and end the test run.
      socket.on("error", nothing);
      // The header is one string, so "a, b" becomes ["a", "b"] before the session is parsed from
      // it.
      const offered = headers["sec-websocket-protocol"]!.split(",").map((text) => text.trim());
      if (acceptLanSocket(mesh, parseGroupLanSession(offered)!, socket)) return;
      this.refused++;
      socket.close(4403, "Secure handshake failed");
    });
  }

  /**
   * Port 0 was asked for, so the real port is known only once the server listens. Throws on a
   * computer without a server.
   */
  get url(): string {
    return `ws://127.0.0.1:${(this.server!.address() as AddressInfo).port}/sync/v2`;
  }

  get sessionId(): string {
    return this.route.profile.sessionId;
  }

  get lanPeer() {
    return this.mesh.links.lanPeers.get(this.sessionId);
  }

  /** The kinds of links in use. */
  get transports(): string[] {
    return [...this.mesh.links.connections.values()].map(({ transport }) => transport);
  }

  /** Cuts every line without a word. */
  cut(): void {
    // terminate skips the closing handshake, so the other end gets no code and no reason.
    for (const socket of this.#sockets) socket.terminate();
  }

  /**
   * The mesh is marked closed first, so that whatever the closing sets off already finds it so.
   * The maps are copied before the walk, since closing an entry may remove it.
   */
  close(): void {
    this.mesh.isClosed = true;
    const { lanPeers, lanReplacements, connections } = this.mesh.links;
    for (const peer of [...lanPeers.values(), ...lanReplacements.values()]) peer.socket.close();
    for (const connection of [...connections.keys()]) connection.close();
    this.cut();
    this.server?.close();
  }
}

/** Two desktops of one group; each is told whether it can be called. The second one's id is the greater one. */
export async function createPair(
  devices: readonly Pick<TestDevice, "native" | "fingerprintBase64">[],
  canBeCalled: readonly [boolean, boolean] = [true, true],
): Promise<[LanComputer, LanComputer]> {
  // The fingerprints come from the given devices and replace those of the standalone states, so
  // each member matches the device its computer works with.
  const members = devices.map(({ fingerprintBase64 }, index) => ({
    ...memberOf(standaloneState(index + 1)),
    fingerprintBase64,
  }));
  // Both computers start from this one object; giving one of them a new state leaves the other's
  // alone.
  const state: GroupSyncState = {
    ...standaloneState(1),
    control: createGroupControlReplica({ groupId: "local:pc1", incarnationId: "first local:pc1", members }),
  };
  const routes = routesBetween(members[0]!, members[1]!);
  const create = async (index: 0 | 1) => {
    const server = canBeCalled[index]
      ? new WebSocketServer({ port: 0, host: "127.0.0.1", perMessageDeflate: false })
      : undefined;
    // The constructor reads the port for its LAN address, so it has to wait for this event.
    if (server) await once(server, "listening");
    return new LanComputer(members[index]!.deviceId, state, routes[index], devices[index]!, server);
  };
  return [await create(0), await create(1)];
}

/** Links both as over the cloud relay. */
export function linkOverCloud(left: LanComputer, right: LanComputer): [MemoryLink, MemoryLink] {
  // The first end belongs to the left computer and the second to the right one; each is admitted
  // to its own mesh.
  const links = createLink([left.route, right.route]);
  admit(left.mesh, links[0]);
  admit(right.mesh, links[1]);
  return links;
}
