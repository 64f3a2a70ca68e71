import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { MAX_SECURE_WIRE_FRAME_BYTES, ManualPairingApproval } from "@vantorel/protocol/v2";
import { WebSocketServer } from "ws";
import { createAssetTransfers } from "./assets/transfers.js";
import { createAutoDelete } from "./autoDelete/createAutoDelete.js";
import { handleApplicationConnection } from "./connection/applicationConnection.js";
import { createDesktopRestore } from "./consolidation/restoreDesktop.js";
import type { RelayContext, RelayState } from "./context.js";
import { createSecureGateway } from "./gateway/secureGateway.js";
import { announceManualPairing } from "./group/manualApprovalNotice.js";
import { localSandboxPairingRequired, prepareForDataReset, prepareSandboxPairing } from "./group/sandbox.js";
import { advertiseRelay, type LanAdvertisement } from "./http/lanAdvertisement.js";
import { isAllowedRequestOrigin, isAllowedSecureV2RequestOrigin } from "./http/origins.js";
import { createPendingHandshakes } from "./http/pendingHandshakes.js";
import { handleRelayHttpRequest } from "./http/requestHandler.js";
import { handleSecureV2Connection } from "./http/secureConnection.js";
import { handleRelayUpgrade } from "./http/upgrade.js";
import { CLEANUP_PERIOD_MS, cleanUpRelay } from "./lifecycle/cleanup.js";
import { closeWebSocketServer, runAllSteps, trackConnections } from "./lifecycle/close.js";
import { forgetRevokedPeers } from "./lifecycle/forgetRevokedPeers.js";
import { sweepSilentClients } from "./lifecycle/livenessSweep.js";
import { openStoredState } from "./lifecycle/openStoredState.js";
import { followManualPairingCode } from "./messages/pairingInvite.js";
import { type RelayServerOptions, resolveRelayOptions } from "./options.js";
import { createDeviceRemoval } from "./removal/createDeviceRemoval.js";
import { isDesktopDevice } from "./rooms/members.js";
import type { RelayServices } from "./services/relayServices.js";
import { createPersistence } from "./state/persistenceQueue.js";
import {
  INTERNAL_RELAY_TRANSPORT_POLICY,
  resolveAdvertisedUrls,
  shouldAdvertiseLanDiscovery,
  validateRelayTransportPolicy,
} from "./transportPolicy.js";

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
  /** Stops everything and stores the rooms, whatever fails meanwhile; the first failure is thrown afterwards. */
  close(): Promise<void>;
}

/** Starts a relay; resolves when it listens. Throws the first failure, with nothing left running. */
export async function createRelayServer(
  port: number = Number(process.env.PORT || DEFAULT_PORT),
  serverOptions: RelayServerOptions = {},
): Promise<RelayServerHandle> {
  const services = { ...SERVICES, ...serverOptions.services };
  const context = await createContext(port, serverOptions, services);
  const { options, policy, rooms } = context;

  const httpServer = createServer(
    { headersTimeout: HTTP_HEADERS_TIMEOUT_MS, requestTimeout: HTTP_REQUEST_TIMEOUT_MS },
    (request, response) => handleRelayHttpRequest(context, request, response),
  );
  httpServer.keepAliveTimeout = HTTP_KEEP_ALIVE_TIMEOUT_MS;
  httpServer.maxHeadersCount = MAX_HTTP_HEADERS;
  const closeHttpServer = trackConnections(httpServer);
  const { plain, secure, attach } = createEndpoints(context);
  attach(httpServer);

  const timers: NodeJS.Timeout[] = [];
  let advertisement: LanAdvertisement | undefined;
  const stopSteps = [
    () => {
      for (const timer of timers) clearInterval(timer);
    },
    () => context.cancelScheduledPersistence(),
    () => {
      for (const room of rooms.values()) clearTimeout(room.autoClearTimer);
    },
    () => context.assets.close(),
    () => advertisement?.close(),
    () => {
      for (const socket of [...plain.clients, ...secure.clients]) socket.terminate();
    },
    () => context.manualApproval.cancel(),
    () => context.secureGateway?.close(),
    // One that is only being opened finds the relay closing and ends itself.
    () => context.group.bridge?.close() ?? context.group.opening?.catch(() => {}),
    () => Promise.all([closeWebSocketServer(plain), closeWebSocketServer(secure)]),
    closeHttpServer,
  ];

  try {
    for (const room of rooms.values()) context.scheduleAutoDelete(room);
    await startSecureGateway(context, services);
    await new Promise<void>((resolve, reject) => {
      httpServer.once("error", reject).listen(port, options.listenHost, () => {
        httpServer.off("error", reject);
        resolve();
      });
    });
  } catch (error) {
    context.closing = true;
    await runAllSteps(stopSteps).catch(() => {});
    throw error;
  }
  httpServer.on("error", (error) => console.error("Vantorel relay HTTP server error:", error));
  plain.on("error", (error) => console.error("Vantorel relay WebSocket server error:", error));
  secure.on("error", (error) => console.error("Vantorel relay v2 WebSocket server error:", error));
  timers.push(
    setInterval(() => cleanUpRelay(context), CLEANUP_PERIOD_MS).unref(),
    setInterval(() => sweepSilentClients(context), options.peerHeartbeatMs).unref(),
  );

  const boundPort = (httpServer.address() as AddressInfo).port;
  Object.assign(context, resolveAdvertisedUrls(readConfiguredUrls(options), policy, boundPort));
  const isDiscoveryOff = options.disableLanDiscovery === true || process.env.NUVREL_DISABLE_MDNS === "1";
  if (shouldAdvertiseLanDiscovery(policy, port, isDiscoveryOff))
    advertisement = advertiseRelay(boundPort, policy);

  let closed: Promise<void> | undefined;
  return {
    port: boundPort,
    sandboxPairingRequired: (roomCode, deviceId) => localSandboxPairingRequired(context, roomCode, deviceId),
    prepareSandboxPairing: (roomCode, deviceId) => prepareSandboxPairing(context, roomCode, deviceId),
    prepareForDataReset: () => prepareForDataReset(context),
    close() {
      context.closing = true;
      const storeRooms = [() => context.cancelScheduledPersistence(), () => context.persistNow()];
      closed ??= runAllSteps([...stopSteps, ...storeRooms]);
      return closed;
    },
  };
}

const readConfiguredUrls = ({ publicRelayUrl, stableRelayUrl }: RelayServerOptions) => ({
  publicRelayUrl: publicRelayUrl ?? process.env.PUBLIC_RELAY_URL,
  stableRelayUrl: stableRelayUrl ?? process.env.STABLE_RELAY_URL,
});

/** Loads what the relay knew before and joins it to everything that works on it. */
async function createContext(
  port: number,
  serverOptions: RelayServerOptions,
  services: RelayServices,
): Promise<RelayContext> {
  const policy = validateRelayTransportPolicy(
    serverOptions.transportPolicy ?? INTERNAL_RELAY_TRANSPORT_POLICY,
  );
  const options = resolveRelayOptions(serverOptions);
  const { rooms, assetStore } = await openStoredState(options);

  const state: RelayState = {
    options,
    policy,
    rooms,
    assetStore,
    pairingInvites: new Map(),
    roomMutationBarriers: new Map(),
    attempts: { http: new Map(), hello: new Map(), secureUpgrade: new Map() },
    ...resolveAdvertisedUrls(readConfiguredUrls(options), policy, port),
    closing: false,
    manualApproval: new ManualPairingApproval((pending) => announceManualPairing(context, pending)),
    group: {
      service: services.group,
      joinRequests: new Map(),
      runningJoins: new Map(),
      applicationQueue: Promise.resolve(),
    },
  };
  // The operations work on the very record that they become part of.
  const context = state as RelayContext;
  Object.assign(
    context,
    await createPersistence(context),
    createAutoDelete(context),
    createDeviceRemoval(context),
    createDesktopRestore(context),
  );
  Object.assign(context, { assets: services.createAssetTransfers(context) });
  return context;
}

/** The two doors for WebSockets; neither has a port of its own. */
function createEndpoints(context: RelayContext) {
  const { windowOrigin, webSocketMaxPayloadBytes, ...options } = context.options;
  const createEndpoint = (maxPayload: number, isAllowed: typeof isAllowedRequestOrigin) =>
    new WebSocketServer({
      noServer: true,
      maxPayload,
      perMessageDeflate: false,
      verifyClient: ({ req }, answer) => answer(isAllowed(req, windowOrigin), 403, "Forbidden"),
    });
  const plain = createEndpoint(webSocketMaxPayloadBytes, isAllowedRequestOrigin);
  const secure = createEndpoint(MAX_SECURE_WIRE_FRAME_BYTES, isAllowedSecureV2RequestOrigin);
  const endpoints = {
    plain: {
      server: plain,
      onConnection: handleApplicationConnection.bind(null, context),
    },
    secure: { server: secure, onConnection: handleSecureV2Connection.bind(null, context) },
    reservePendingV2Handshake: createPendingHandshakes(
      options.maxPendingV2HandshakesPerIp,
      options.maxPendingV2HandshakesGlobal,
    ),
  };
  const attach = (server: ReturnType<typeof createServer>) =>
    server.on("upgrade", (request, socket, head) =>
      handleRelayUpgrade(context, endpoints, request, socket, head),
    );
  return { plain, secure, attach };
}

/** A relay that was told to be secure never runs without its gateway. */
async function startSecureGateway(context: RelayContext, services: RelayServices): Promise<void> {
  const { secureTransport, environment = "production" } = context.options;
  if (!secureTransport) return;
  const gateway = services.createSecureGateway({
    ...secureTransport,
    manualApproval: context.manualApproval,
    environment,
    isDesktopDevice: (deviceId) => isDesktopDevice(context.rooms, deviceId),
    onApplicationConnection: (socket, request) => handleApplicationConnection(context, socket, request),
    onManualPairingCodeChanged: (...codes) => followManualPairingCode(context, ...codes),
    async onListenerRemovalCommitted(deviceId) {
      await context.onListenerRemovalCommitted(deviceId);
      await secureTransport.onListenerRemovalCommitted?.(deviceId);
    },
  });
  context.secureGateway = gateway;
  await gateway.initialize();
  await forgetRevokedPeers(context, gateway);
}
