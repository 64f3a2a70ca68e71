import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { localWindowProtocol } from "@vantorel/protocol/v2";
import type { WebSocket, WebSocketServer } from "ws";
import {
  getPairingAttemptKey,
  isPairingAttemptBlocked,
  recordFailedPairingAttempt,
} from "../model/attemptLimiter.js";
import { constantTimeEqual } from "../model/credentials.js";
import type { RelayState } from "../relayState.js";
import { isAllowedSecureV2RequestOrigin, singleHeader } from "./origins.js";
import type { HandshakeReservation } from "./pendingHandshakes.js";
import { retryAfterSeconds, writeContentFreeUpgradeResponse, writeUpgradeRejection } from "./responses.js";

const TARGET_BASE = "http://relay.invalid";

/** One of the two doors: the server that speaks the WebSocket handshake, and who gets its sockets. */
export interface UpgradeEndpoint {
  server: WebSocketServer;
  onConnection(socket: WebSocket, request: IncomingMessage): void;
}

export interface UpgradeEndpoints {
  plain: UpgradeEndpoint;
  secure: UpgradeEndpoint;
  reservePendingV2Handshake(attemptKey: string): HandshakeReservation;
}

/** Lets an upgrade through to the endpoint that its path names, or refuses it before anything else happens. */
export function handleRelayUpgrade(
  relay: RelayState,
  endpoints: UpgradeEndpoints,
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
): void {
  const target = request.url || "/";
  // A socket let in while the relay closes would never be ended by anybody.
  if (relay.closing || !URL.canParse(target, TARGET_BASE)) {
    socket.destroy();
    return;
  }
  const path = /[?#]/.test(target) ? "" : new URL(target, TARGET_BASE).pathname;
  if (path === "/sync") {
    if (!relay.options.transportPolicy.allowLegacyV1)
      writeContentFreeUpgradeResponse(socket, 426, "Upgrade Required");
    else handOver(endpoints.plain, request, socket, head);
  } else if (path === "/sync/v2") {
    const release = admitSecureUpgrade(relay, endpoints, request, socket);
    if (release) handOver(endpoints.secure, request, socket, head, release);
  } else {
    socket.write("HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n");
    socket.destroy();
  }
}

/** Counts the attempt and reserves a place for its handshake; null when the upgrade has been refused. */
function admitSecureUpgrade(
  relay: RelayState,
  endpoints: UpgradeEndpoints,
  request: IncomingMessage,
  socket: Duplex,
): (() => void) | null {
  const { v2HandshakeAttemptLimit: limit, v2HandshakeAttemptWindowMs: windowMs } = relay.options;
  const attempts = relay.attempts.secureUpgrade;
  // The server turns away a stranger's page; that must not use up the attempts of this computer's own windows.
  if (!isAllowedSecureV2RequestOrigin(request, relay.options.windowOrigin)) return () => {};
  if (isOwnWindow(relay, request)) return () => {};
  const now = relay.options.now();
  const key = getPairingAttemptKey(request.socket.remoteAddress);
  if (isPairingAttemptBlocked(attempts, key, limit, windowMs, now)) {
    writeUpgradeRejection(socket, 429, "Too Many Requests", retryAfterSeconds(windowMs));
    return null;
  }
  recordFailedPairingAttempt(attempts, key, windowMs, now);
  const reservation = endpoints.reservePendingV2Handshake(key);
  if ("release" in reservation) {
    socket.once("close", reservation.release);
    return reservation.release;
  }
  if (reservation.refusedFor === "address") writeUpgradeRejection(socket, 429, "Too Many Requests");
  else writeUpgradeRejection(socket, 503, "Service Unavailable");
  return null;
}

/** Only the windows know their session: other accounts of this computer, which have the same address, can't use it up. */
function isOwnWindow({ options }: RelayState, request: IncomingMessage): boolean {
  const sessionId = options.secureTransport?.localBootstrap?.sessionId;
  const offered = singleHeader(request, "sec-websocket-protocol") ?? "";
  return sessionId !== undefined && constantTimeEqual(offered, localWindowProtocol(sessionId));
}

function handOver(
  { server, onConnection }: UpgradeEndpoint,
  request: IncomingMessage,
  socket: Duplex,
  head: Buffer,
  release?: () => void,
): void {
  try {
    server.handleUpgrade(request, socket, head, (webSocket) => {
      if (release) {
        // Whoever speaks has begun the handshake, and the gateway's own limits hold from then on.
        webSocket.once("message", release);
        webSocket.once("close", release);
      }
      onConnection(webSocket, request);
    });
  } catch (error) {
    release?.();
    socket.destroy(error as Error);
  }
}
