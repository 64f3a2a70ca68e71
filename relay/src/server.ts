/*
 * Runs the relay's HTTP server together with its two WebSocket endpoints, from binding the port to
 * the last write of the rooms. The port is bound first and whoever connects meanwhile is held,
 * then the state is created, auto-deletion is scheduled and the secure gateway started; only after
 * that are held requests let through. Timers and the LAN announcement follow. One list of stop
 * steps serves both a start that fails halfway and the handle's `close`, which adds the storing of
 * the rooms.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { spareFileHandles } from "@vantorel/files";
import { MAX_SECURE_WIRE_FRAME_BYTES } from "@vantorel/protocol/v2";
import { WebSocketServer } from "ws";
import { handleApplicationConnection } from "./connection/applicationConnection.js";
import { createSecureGateway } from "./gateway/secureGateway.js";
import { prepareForDataReset } from "./group/prepareForDataReset.js";
import { localSandboxPairingRequired, prepareSandboxPairing } from "./group/sandbox.js";
import { advertiseRelay, type LanAdvertisement } from "./http/lanAdvertisement.js";
import { isAllowedRequestOrigin, isAllowedSecureV2RequestOrigin } from "./http/origins.js";
import { createPendingHandshakes } from "./http/pendingHandshakes.js";
import { handleRelayHttpRequest } from "./http/requestHandler.js";
import { handleSecureV2Connection } from "./http/secureConnection.js";
import { handleRelayUpgrade, type UpgradeEndpoints } from "./http/upgrade.js";
import { CLEANUP_PERIOD_MS, cleanUpRelay } from "./lifecycle/cleanup.js";
import { closeWebSocketServer, runAllSteps, trackConnections } from "./lifecycle/close.js";
import { createRelayState } from "./lifecycle/createRelayState.js";
import { forgetRevokedPeers } from "./lifecycle/forgetRevokedPeers.js";
import { sweepSilentClients } from "./lifecycle/livenessSweep.js";
import { followManualPairingCode } from "./messages/pairingInvite.js";
import type { WindowAttachments } from "./model/assets.js";
import { type RelayServerOptions, resolveRelayOptions } from "./model/options.js";
import { shouldAdvertiseLanDiscovery } from "./model/transportPolicy.js";
import type { RelayServices } from "./relayServices.js";
import type { RelayState } from "./relayState.js";
import { onListenerRemovalCommitted } from "./removal/removeDevice.js";
import { scheduleAutoDelete } from "./rooms/changeRoom.js";
import { isDesktopDevice, isStranger } from "./rooms/members.js";
import { cancelScheduledPersistence, persistNow } from "./state/persistence.js";
import { createAssetTransfers } from "./transfers/transfers.js";

/**
 * Used when the caller passes no port and `PORT` is unset or empty. A `PORT` of "0" is not empty,
 * so it reaches `listen` as 0 and the system picks a free port.
 */
const DEFAULT_PORT = 8787;
const HTTP_HEADERS_TIMEOUT_MS = 10_000;
/** An attachment of any size must get through a slow network. */
const HTTP_REQUEST_TIMEOUT_MS = 30 * 60_000;
const HTTP_KEEP_ALIVE_TIMEOUT_MS = 5000;
const MAX_HTTP_HEADERS = 64;

/** The implementations of the relay's neighbours. */
const SERVICES: RelayServices = {
  createAssetTransfers,
  createSecureGateway,
};

export interface RelayServerHandle {
  /** The port that was bound. */
  readonly port: number;
  /** Whether the saved local connection must be prepared before the sandbox environment may use it. */
  sandboxPairingRequired(roomCode: string, localDeviceId: string): Promise<boolean>;
  prepareSandboxPairing(roomCode: string, localDeviceId: string): Promise<void>;
  /** Makes this desktop leave a shared group before the application's data are erased. */
  prepareForDataReset(): Promise<void>;
  /** The bytes of attachments for this desktop's own windows. */
  readonly attachments: WindowAttachments;
  /** For one who is about to close it: resolves when no other computer loads attachments from here any more. */
  handOver(): Promise<void>;
  /** Stops everything and stores the rooms, whatever fails meanwhile; the first failure is thrown afterwards. */
  close(): Promise<void>;
}

/** Starts a relay; resolves when it answers. Throws the first failure, with nothing left running. */
export async function createRelayServer(
  port: number = Number(process.env.PORT || DEFAULT_PORT),
  serverOptions: RelayServerOptions = {},
  otherServices: Partial<RelayServices> = {},
): Promise<RelayServerHandle> {
  // Spread last, so a caller can replace a single service and keep the other.
  const services = { ...SERVICES, ...otherServices };
  const options = resolveRelayOptions(serverOptions);
  const httpServer = createServer({
    headersTimeout: HTTP_HEADERS_TIMEOUT_MS,
    requestTimeout: HTTP_REQUEST_TIMEOUT_MS,
  });
  httpServer.keepAliveTimeout = HTTP_KEEP_ALIVE_TIMEOUT_MS;
  httpServer.maxHeadersCount = MAX_HTTP_HEADERS;
  spareFileHandles(httpServer);
  const closeHttpServer = trackConnections(httpServer);
  // Must come before `listen`: from the moment the port is open, requests can arrive, while the
  // state they need is still being created.
  const startAnswering = holdRequests(httpServer);

  // A second relay on the same files fails here, before it has touched one.
  const boundPort = await listen(httpServer, port, options.listenHost);
  // Without a relay there are no stop steps yet, so the HTTP server is all that has to be closed
  // here before the error goes on.
  const relay = await createRelayState(options, services, boundPort).catch(async (error) => {
    await closeHttpServer();
    throw error;
  });
  const endpoints = createEndpoints(relay);
  const webSocketServers = [endpoints.plain.server, endpoints.secure.server];

  // Empty until the relay answers. The stop steps read this array and `advertisement` when they
  // run, not when they are listed, so they also fit a start that failed before either was set.
  const timers: NodeJS.Timeout[] = [];
  let advertisement: LanAdvertisement | undefined;
  // The order matters: what could start new work ends first, sockets are terminated before their
  // WebSocket servers close, and the HTTP server that carries them all comes last.
  const stopSteps = [
    () => {
      for (const timer of timers) clearInterval(timer);
    },
    () => cancelScheduledPersistence(relay),
    () => {
      for (const room of relay.rooms.values()) clearTimeout(room.autoClearTimer);
    },
    () => relay.assets.close(),
    () => advertisement?.close(),
    () => {
      // Closing a `ws` server doesn't end the connections it has, so they are cut here, before the
      // step that closes both servers.
      for (const { clients } of webSocketServers) for (const socket of clients) socket.terminate();
    },
    () => relay.manualApproval.cancel(),
    () => relay.secureGateway?.close(),
    () => relay.group.applicationQueue.run(async () => relay.group.bridge?.close()),
    () => Promise.all(webSocketServers.map(closeWebSocketServer)),
    closeHttpServer,
  ];

  // From here on a relay exists, so a failure has to go through all the stop steps.
  try {
    for (const room of relay.rooms.values()) scheduleAutoDelete(relay, room);
    await startSecureGateway(relay, services);
  } catch (error) {
    relay.closing = true;
    // Failures while stopping are swallowed, so that the caller gets the one that prevented the
    // start. Unlike `close`, this doesn't write the rooms.
    await runAllSteps(stopSteps).catch(() => {});
    throw error;
  }
  // Only now, with the gateway ready, do the requests held since `listen` go on.
  startAnswering(relay, endpoints);
  // `unref` keeps these two from holding the process open by themselves.
  timers.push(
    setInterval(() => cleanUpRelay(relay), CLEANUP_PERIOD_MS).unref(),
    setInterval(() => sweepSilentClients(relay), options.peerHeartbeatMs).unref(),
  );
  // Only the exact value "1" counts; "true" or "0" leaves discovery to the options.
  const isDiscoveryOff = options.disableLanDiscovery === true || process.env.NUVREL_DISABLE_MDNS === "1";
  // The policy is asked about the requested port, 0 if the system was to choose; the one announced
  // is the port really bound.
  if (shouldAdvertiseLanDiscovery(options.transportPolicy, port, isDiscoveryOff))
    advertisement = advertiseRelay(boundPort, options.transportPolicy);

  let closed: Promise<void> | undefined;
  return {
    port: boundPort,
    sandboxPairingRequired: (roomCode, deviceId) => localSandboxPairingRequired(relay, roomCode, deviceId),
    prepareSandboxPairing: (roomCode, deviceId) => prepareSandboxPairing(relay, roomCode, deviceId),
    prepareForDataReset: () => prepareForDataReset(relay),
    attachments: relay.assets.windows,
    handOver: () => relay.assets.handOver(),
    close() {
      relay.closing = true;
      const storeRooms = [() => cancelScheduledPersistence(relay), () => persistNow(relay)];
      // Further calls get the first one's promise, so nothing is stopped or stored twice.
      // Scheduled persistence is cancelled once more before the final write, since the steps in
      // between may have scheduled some.
      closed ??= runAllSteps([...stopSteps, ...storeRooms]);
      return closed;
    },
  };
}

async function listen(server: Server, port: number, host: string): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    // A failure to bind, such as a port in use, arrives as an "error" event and rejects. Once
    // bound, this listener gives way to the lasting one below.
    server.once("error", reject).listen(port, host, () => {
      server.off("error", reject);
      resolve();
    });
  });
  // Without a listener, a later "error" event would be thrown and end the process.
  server.on("error", (error) => console.error("Vantorel relay HTTP server error:", error));
  return (server.address() as AddressInfo).port;
}

/** Keeps whoever comes early waiting until the returned function is called. */
function holdRequests(server: Server): (relay: RelayState, endpoints: UpgradeEndpoints) => void {
  // A promise runs its executor at once, so `start` is set before this function returns.
  let start: (started: [RelayState, UpgradeEndpoints]) => void;
  const started = new Promise<[RelayState, UpgradeEndpoints]>((resolve) => {
    start = resolve;
  });
  server.on("request", async (request, response) => {
    const [relay] = await started;
    handleRelayHttpRequest(relay, request, response);
  });
  server.on("upgrade", async (request, socket, head) => {
    // Added before the wait: a client that resets its connection meanwhile would otherwise raise
    // an unhandled "error" event.
    socket.on("error", () => socket.destroy());
    const [relay, endpoints] = await started;
    handleRelayUpgrade(relay, endpoints, request, socket, head);
  });
  return (relay, endpoints) => start([relay, endpoints]);
}

/** The two doors for WebSockets; neither has a port of its own. */
function createEndpoints(relay: RelayState): UpgradeEndpoints {
  const { windowOrigin, webSocketMaxPayloadBytes, ...options } = relay.options;
  const createEndpoint = (maxPayload: number, isAllowed: typeof isAllowedRequestOrigin) =>
    new WebSocketServer({
      noServer: true,
      maxPayload,
      perMessageDeflate: false,
      // With two parameters, `ws` waits for `answer`; the 403 is used only when the origin isn't
      // allowed.
      verifyClient: ({ req }, answer) => answer(isAllowed(req, windowOrigin), 403, "Forbidden"),
    });
  const plain = createEndpoint(webSocketMaxPayloadBytes, isAllowedRequestOrigin);
  const secure = createEndpoint(MAX_SECURE_WIRE_FRAME_BYTES, isAllowedSecureV2RequestOrigin);
  plain.on("error", (error) => console.error("Vantorel relay WebSocket server error:", error));
  secure.on("error", (error) => console.error("Vantorel relay v2 WebSocket server error:", error));
  return {
    plain: { server: plain, onConnection: handleApplicationConnection.bind(null, relay) },
    secure: { server: secure, onConnection: handleSecureV2Connection.bind(null, relay) },
    reservePendingV2Handshake: createPendingHandshakes(
      options.maxPendingV2HandshakesPerIp,
      options.maxPendingV2HandshakesGlobal,
    ),
  };
}

/** A relay that was told to be secure never runs without its gateway. */
async function startSecureGateway(relay: RelayState, services: RelayServices): Promise<void> {
  const { secureTransport, environment = "production" } = relay.options;
  if (!secureTransport) return;
  // The relay's own entries come after the spread and win over any of the same name in
  // `secureTransport`.
  const gateway = services.createSecureGateway({
    ...secureTransport,
    manualApproval: relay.manualApproval,
    environment,
    // The rooms are looked up at each call, so the gateway hears of the current members.
    isDesktopDevice: (deviceId) => isDesktopDevice(relay.rooms, deviceId),
    isStranger: (peer) => isStranger(relay.rooms, peer),
    onApplicationConnection: (socket, request) => handleApplicationConnection(relay, socket, request),
    onManualPairingCodeChanged: (...codes) => followManualPairingCode(relay, ...codes),
    // This replaces the caller's hook of the same name, which is therefore called here, after the
    // relay's own handling.
    async onListenerRemovalCommitted(deviceId) {
      onListenerRemovalCommitted(relay, deviceId);
      await secureTransport.onListenerRemovalCommitted?.(deviceId);
    },
  });
  // Set before `initialize`, so that the stop steps find the gateway and close it if that fails.
  relay.secureGateway = gateway;
  await gateway.initialize();
  await forgetRevokedPeers(relay, gateway);
}
