/*
 * Runs the inviting side of a pairing over real loopback sockets, together with a cloud relay and
 * the computers that call in. The desktop's WebSocket server reads the invitation from a caller's
 * offered subprotocols and hands the socket to the current listener, whose callbacks fill plain
 * arrays for tests to inspect. Call `host()` before anyone dials or an invitation is read, since
 * it creates that listener. `startPlace` keeps track of the callers and devices it makes so that
 * one `close()` can release them together with the host and the relay.
 */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import {
  createSecurePairingListener,
  type ListenerPeerConnection,
  ManualPairingApproval,
  type ManualPairingRequest,
  parseGroupPairingLanInvitation,
  type SecureClientSocketOptions,
  type SecureListenerEnrollment,
  type SecurePairingListener,
  type SecurePairingListenerOptions,
  type SecureReconnectProfile,
  type SecureSocketTarget,
} from "@vantorel/protocol/v2";
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import { WebSocketServer } from "ws";
import { Caller, createRawSocket } from "../../support/caller.js";
import { createMessageId } from "../../support/device.js";

/** A desktop that invites others: what it has stored survives each of its listeners. */
export class HostingDesktop {
  /**
   * Passed to each listener as its enrolled peers and changed in place by `persistPeer` and
   * `forgetPeer`, so a second `host()` call starts with the peers that the first one stored.
   */
  readonly enrolled: SecureListenerEnrollment[] = [];
  readonly connections: ListenerPeerConnection[] = [];
  readonly received: unknown[] = [];
  readonly diagnostics: string[] = [];
  readonly codes: string[] = [];
  /** Answers the next questions about a computer; without one they wait. */
  decide: ((request: ManualPairingRequest) => boolean | undefined) | null = () => true;
  /**
   * Unset until the first `host()` call has finished. The connection handler and the join helpers
   * read it unchecked; only `close()` allows for its absence.
   */
  listener!: SecurePairingListener;
  /** Phones ask the user through it as well. */
  readonly manualApproval = new ManualPairingApproval((request) => {
    if (!request) return;
    // A null `decide` and one that returns undefined come to the same thing: no answer is
    // scheduled and the request stays open until the test decides it.
    const answer = this.decide?.(request);
    // The timer lets this callback return before the decision is made, so `decide` is not entered
    // from within the notification about the request.
    if (answer !== undefined) setTimeout(() => this.manualApproval.decide(request.attemptId, answer));
  });
  private readonly server = new WebSocketServer({
    host: "127.0.0.1",
    port: 0,
    perMessageDeflate: false,
    // Confirms the first protocol in the order the client offered them. A client that offers
    // protocols treats a handshake without a chosen one as failed.
    handleProtocols: ([first]) => first ?? false,
  });

  private constructor(
    readonly device: TestDevice,
    readonly relayUrl: string,
  ) {
    this.server.on("connection", (socket, { headers }) => {
      // The socket itself knows just the one chosen protocol, so the full offer has to come from
      // the upgrade request. A header of "a, b" gives ["a", "b"], and a missing one gives an empty
      // list.
      const offered = headers["sec-websocket-protocol"]?.split(",").map((text) => text.trim()) ?? [];
      const invitationId = parseGroupPairingLanInvitation(offered);
      // An offer without an invitation id never reaches the listener; it ends with the same close
      // code as a socket that the listener turns down.
      if (!invitationId || !this.listener.acceptLanSocket(invitationId, socket))
        socket.close(4403, "Secure handshake failed");
    });
  }

  static async start(device: TestDevice, relayUrl: string): Promise<HostingDesktop> {
    const desktop = new HostingDesktop(device, relayUrl);
    // The port is assigned by the system, so `lanUrl` has no address to read before this event.
    // Nothing is awaited between creating the server and this line, so the event can't be missed.
    await once(desktop.server, "listening");
    return desktop;
  }

  get lanUrl(): string {
    return `ws://127.0.0.1:${(this.server.address() as AddressInfo).port}/sync/v2`;
  }

  /**
   * The given options are spread last and replace any default, callbacks included: a test that
   * passes its own `onConnection` gets nothing in `connections` or `received`.
   */
  async host(options: Partial<SecurePairingListenerOptions> = {}): Promise<SecurePairingListener> {
    this.listener = await createSecurePairingListener({
      native: this.device.native,
      localDeviceId: "desktop-host-0000",
      roomCode: "123456",
      relayUrl: this.relayUrl,
      createRawSocket,
      randomBytes,
      createMessageId,
      enrolledPeers: this.enrolled,
      persistPeer: async (enrollment) => void this.enrolled.push(enrollment),
      forgetPeer: async (sessionId) => {
        this.enrolled.splice(
          this.enrolled.findIndex(({ profile }) => profile.sessionId === sessionId),
          1,
        );
      },
      onConnection: (connection) => {
        this.connections.push(connection);
        // Messages of all connections share one list in order of arrival, without a note of which
        // connection brought them.
        connection.onMessage((value) => void this.received.push(value));
      },
      onDiagnostic: (code, reason) => this.diagnostics.push(`${code}: ${reason}`),
      onManualPairingCodeChanged: (code) => this.codes.push(code),
      manualApproval: this.manualApproval,
      ...options,
    });
    return this.listener;
  }

  async close(): Promise<void> {
    // The listener goes first, while its sockets and the device's native module still exist;
    // sockets that remain are then cut off, and the device is closed last.
    await this.listener?.close();
    for (const socket of this.server.clients) socket.terminate();
    this.server.close();
    this.device.close();
  }
}

/** A host, a cloud relay, and as many other computers as a test needs. */
export async function startPlace() {
  const cloud: CloudRelay = await createCloudRelay({ port: 0 });
  const host = await HostingDesktop.start(await startTestDevice(), cloud.url);
  const devices: TestDevice[] = [];
  const callers: Caller[] = [];
  const call = (
    device: TestDevice,
    target: SecureSocketTarget,
    options?: Partial<SecureClientSocketOptions>,
  ) => {
    const caller = new Caller(device, target, options);
    // Remembered here so that `close()` also reaches callers that a test has dropped or never
    // awaited.
    callers.push(caller);
    return caller;
  };
  return {
    cloud,
    host,
    async switchOn(): Promise<TestDevice> {
      const device = await startTestDevice();
      devices.push(device);
      return device;
    },
    /** Follows the link that is on the screen, or a changed one. */
    joinByLink(
      device: TestDevice,
      localDeviceId: string,
      changed: object = {},
      relayUrl = cloud.url,
      options?: Partial<SecureClientSocketOptions>,
    ): Caller {
      // Read at the time of the call, so it follows the listener that is current then. With `{
      // roomCode: "654321" }` only that field differs from the real invitation.
      const invitation = { ...host.listener.invitation, ...changed };
      return call(device, { mode: "pairing", invitation, localDeviceId, relayUrl }, options);
    },
    joinByCode(
      device: TestDevice,
      localDeviceId: string,
      pairingCode = host.listener.pairingCode,
      options?: Partial<SecureClientSocketOptions>,
    ): Caller {
      const relayUrl = cloud.url;
      return call(
        device,
        { mode: "manual-pairing", pairingCode, localDeviceId, relayUrl, deviceName: "Laptop" },
        options,
      );
    },
    comeBack: (device: TestDevice, profile: SecureReconnectProfile): Caller =>
      call(device, { mode: "reconnect", profile }),
    async close() {
      // Callers leave before the host and the relay go down, and devices are closed only after the
      // sockets that use them. The host's own device isn't in `devices`; `host.close()` takes care
      // of it.
      for (const { socket } of callers) socket.close();
      await host.close();
      for (const device of devices) device.close();
      await cloud.close();
    },
  };
}
