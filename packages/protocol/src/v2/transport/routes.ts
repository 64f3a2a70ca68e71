import { asError, secureError } from "../errors.js";
import { MAX_LAN_ENDPOINTS } from "../invitation/pairingInvitation.js";
import { bufferAcceptedGroupSocket } from "../wire/groupSocketBuffer.js";
import { closeRawSocket, guardRawSocketErrors, type RawSocket } from "../wire/rawSocket.js";
import {
  isGroupLanEndpoint,
  isPrivateV2Endpoint,
  isSecureSocketEndpoint,
  wantsRelayAdmission,
} from "./addresses.js";
import { groupLanProtocols, groupPairingLanProtocols, isGroupPairingLanInvitation } from "./groupLan.js";
import { relayAdmissionProtocols, type SecureRelayAdmission } from "./relayAdmission.js";
import type { SecureTransportCandidate } from "./transportPlanner.js";
import { type RacedSecureConnection, raceSecureTransportCandidates } from "./transportRace.js";
import type {
  ConnectingSocket,
  EstablishedSecureConnection,
  SecureClientSocketOptions,
  SecureRouteDiagnostic,
  SecureSocketTarget,
} from "./types.js";
import { waitForRawOpen } from "./waits.js";

/** The peer's addresses in the local network and the cloud relay. */
const MAX_ENDPOINTS = MAX_LAN_ENDPOINTS + 1;
export const HANDSHAKE_TIMEOUT_MS = 12_000;
const SUPERSEDED = [1000, "Secure route superseded"] as const;

/** The time that each step of a handshake may take. Throws when the option is out of range. */
export function handshakeTimeoutOf({
  handshakeTimeoutMs = HANDSHAKE_TIMEOUT_MS,
}: SecureClientSocketOptions): number {
  if (!Number.isInteger(handshakeTimeoutMs) || handshakeTimeoutMs < 1000 || handshakeTimeoutMs > 60_000)
    throw new TypeError("Invalid secure handshake timeout.");
  return handshakeTimeoutMs;
}

/** Opens one route and runs its handshake. Cleans up after itself when it fails or the signal fires. */
export type ConnectRoute = (url: string, signal: AbortSignal) => Promise<EstablishedSecureConnection>;

interface RacedRoute extends RacedSecureConnection {
  readonly established: EstablishedSecureConnection;
}

/** Races the peer's addresses against the cloud relay; the first route that proves itself wins. */
export async function raceAuthenticatedEndpoints(
  socket: ConnectingSocket,
  lanUrls: readonly string[],
  relayUrl: string | null,
  connect: ConnectRoute,
): Promise<EstablishedSecureConnection> {
  const startedAt = performance.now();
  const report = (
    { id: candidateId, kind, url: endpoint }: SecureTransportCandidate,
    phase: SecureRouteDiagnostic["phase"],
    error?: unknown,
  ) => {
    const elapsedMs = performance.now() - startedAt;
    const failure = phase === "failed" ? { errorCode: asError(error).message } : {};
    try {
      const diagnostic = { candidateId, kind, endpoint, phase, elapsedMs, ...failure };
      socket.options.onRouteDiagnostic?.(Object.freeze(diagnostic));
    } catch {
      // Who watches a connection must not break it.
    }
  };

  const { connection } = await raceSecureTransportCandidates<RacedRoute>({
    secureV2Available: true,
    candidates: candidatesOf(lanUrls, relayUrl),
    connect: async (candidate, signal) => {
      if (!socket.isConnecting()) throw secureError("secure_socket_closed");
      report(candidate, "attempt");
      let established: EstablishedSecureConnection;
      try {
        established = await connect(candidate.url, signal);
      } catch (error) {
        report(candidate, "failed", error);
        throw error;
      }
      report(candidate, "authenticated");
      return Object.freeze({ candidate, established, close: () => discardConnection(established) });
    },
  });
  socket.selectTransport(connection.candidate.kind);
  report(connection.candidate, "selected");
  return connection.established;
}

/** Closes a connection that came too late. */
export async function discardConnection({ raw, session }: EstablishedSecureConnection): Promise<void> {
  closeRawSocket(raw, ...SUPERSEDED);
  await session.close().catch(() => {});
}

function candidatesOf(lanUrls: readonly string[], relayUrl: string | null): SecureTransportCandidate[] {
  const lan = [...new Set(lanUrls)]
    .map((url, index) => ({ id: `lan_${index}`, kind: "lan", url }) as const)
    .filter(({ url }) => isPrivateV2Endpoint(url));
  const cloud = isSecureSocketEndpoint(relayUrl)
    ? [{ id: "cloud_relay", kind: "cloud", url: relayUrl } as const]
    : [];
  return [...lan, ...cloud].slice(0, MAX_ENDPOINTS);
}

export interface OpenedSecureEndpoint {
  readonly raw: RawSocket;
  /** From here on a cancellation no longer touches the route. */
  readonly detachAbort: () => void;
}

/** Opens the raw socket of one route with the subprotocols that its address calls for. */
export async function openEndpoint(
  { options, acceptedSocket, cancellation }: ConnectingSocket,
  endpoint: string,
  admission: SecureRelayAdmission,
  signal?: AbortSignal,
): Promise<OpenedSecureEndpoint> {
  if (!isSecureSocketEndpoint(endpoint)) throw secureError("secure_transport_unavailable");
  const signals = signal ? [signal, cancellation] : [cancellation];
  const requireWanted = () => {
    if (signals.some(({ aborted }) => aborted)) throw secureError("secure_transport_aborted");
  };
  requireWanted();

  const { target } = options;
  let raw = acceptedSocket ?? options.createRawSocket(endpoint, protocolsFor(endpoint, target, admission));
  guardRawSocketErrors(raw);
  if (target.mode === "peer" && !acceptedSocket) {
    raw = bufferAcceptedGroupSocket(raw);
    guardRawSocketErrors(raw);
  }
  raw.binaryType = "arraybuffer";

  const supersede = () => closeRawSocket(raw, ...SUPERSEDED);
  for (const one of signals) one.addEventListener("abort", supersede);
  const detachAbort = () => {
    for (const one of signals) one.removeEventListener("abort", supersede);
  };
  try {
    await waitForRawOpen(raw, handshakeTimeoutOf(options));
    requireWanted();
  } catch (error) {
    detachAbort();
    closeRawSocket(raw, 4403, "Secure transport unavailable");
    throw error;
  }
  try {
    options.onTransportOpen?.();
  } catch {
    // Who watches a connection must not break it.
  }
  return { raw, detachAbort };
}

function protocolsFor(
  endpoint: string,
  target: SecureSocketTarget,
  admission: SecureRelayAdmission,
): string[] | undefined {
  if (isGroupLanEndpoint(endpoint)) {
    if (target.mode === "peer") return groupLanProtocols(target.profile.sessionId);
    if (target.mode === "pairing" && isGroupPairingLanInvitation(target.invitation.invitationId))
      return groupPairingLanProtocols(target.invitation.invitationId);
  }
  return wantsRelayAdmission(endpoint) ? relayAdmissionProtocols(admission) : undefined;
}

type Undo = () => Promise<void>;

/**
 * Runs a handshake on an open route. When it fails, everything that it has registered with `onFailure` is
 * undone and the socket closes with 4403 and the reason.
 */
export async function runHandshake<Result>(
  { raw, detachAbort }: OpenedSecureEndpoint,
  reason: "Pairing failed" | "Reconnect failed",
  handshake: (raw: RawSocket, onFailure: (undo: Undo) => void) => Promise<Result>,
): Promise<Result> {
  const undos: Undo[] = [];
  try {
    return await handshake(raw, (undo) => undos.push(undo));
  } catch (error) {
    // Not awaited: a crypto service that hangs must not hold up the other routes.
    void Promise.allSettled(undos.map((undo) => undo()));
    closeRawSocket(raw, 4403, reason);
    throw error;
  } finally {
    detachAbort();
  }
}
