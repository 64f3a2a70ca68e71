import type { DeploymentEnvironment } from "@vantorel/protocol/v2";
import { ALONE } from "../merging/textHistory.js";
import type { AssetQuotaPolicy } from "./assets.js";
import type { GroupSyncOptions } from "./group.js";
import type { SecureTransportOptions } from "./secureGateway.js";
import {
  INTERNAL_RELAY_TRANSPORT_POLICY,
  type RelayTransportPolicy,
  validateRelayTransportPolicy,
} from "./transportPolicy.js";

export const DEFAULT_HELLO_TIMEOUT_MS = 10_000;
export const DEFAULT_WEBSOCKET_MAX_PAYLOAD_BYTES = 16 * 1024 * 1024;
export const DEFAULT_PAIRING_ATTEMPT_LIMIT = 12;
export const DEFAULT_PAIRING_ATTEMPT_WINDOW_MS = 60_000;
export const DEFAULT_MAX_PENDING_V2_HANDSHAKES_PER_IP = 4;
export const DEFAULT_MAX_PENDING_V2_HANDSHAKES_GLOBAL = 64;
export const DEFAULT_V2_HANDSHAKE_ATTEMPT_LIMIT = 30;
export const DEFAULT_V2_HANDSHAKE_ATTEMPT_WINDOW_MS = 60_000;
export const DEFAULT_PEER_TIMEOUT_MS = 45_000;
export const DEFAULT_PEER_HEARTBEAT_MS = 15_000;

/** What the owner of the relay may set; null counts as absent. */
export interface RelayServerOptions extends Partial<AssetQuotaPolicy> {
  /** Address to bind to; every interface unless given. */
  listenHost?: string;
  publicRelayUrl?: string;
  stableRelayUrl?: string;
  /** Without it the rooms live in memory only, and idle ones expire. */
  stateFile?: string;
  /** Only `true` sets a damaged state file aside instead of failing the start. */
  recoverInvalidStateFile?: boolean;
  assetDirectory?: string;
  transportPolicy?: RelayTransportPolicy;
  disableLanDiscovery?: boolean;
  environment?: DeploymentEnvironment;
  /** Absent: no secure client is let in. */
  secureTransport?: SecureTransportOptions;
  groupSync?: GroupSyncOptions;
  /** Origin of the pages that the desktop shell of this machine carries, beside the packaged one. */
  windowOrigin?: string;
  /** From the hand-over of a connection to its admission. */
  helloTimeoutMs?: number;
  webSocketMaxPayloadBytes?: number;
  pairingAttemptLimit?: number;
  pairingAttemptWindowMs?: number;
  maxPendingV2HandshakesPerIp?: number;
  maxPendingV2HandshakesGlobal?: number;
  v2HandshakeAttemptLimit?: number;
  v2HandshakeAttemptWindowMs?: number;
  /** Silence after which a plaintext client is dropped. */
  peerTimeoutMs?: number;
  peerHeartbeatMs?: number;
  /** The wall clock, in milliseconds since the epoch. */
  now?: () => number;
}

type Defaulted =
  | "transportPolicy"
  | "listenHost"
  | "helloTimeoutMs"
  | "webSocketMaxPayloadBytes"
  | "pairingAttemptLimit"
  | "pairingAttemptWindowMs"
  | "maxPendingV2HandshakesPerIp"
  | "maxPendingV2HandshakesGlobal"
  | "v2HandshakeAttemptLimit"
  | "v2HandshakeAttemptWindowMs"
  | "peerTimeoutMs"
  | "peerHeartbeatMs"
  | "now";

/** The options with their defaults, as every handler reads them. */
export type RelayOptions = Readonly<
  Omit<RelayServerOptions, Defaulted> & Required<Pick<RelayServerOptions, Defaulted>>
> & {
  /** The computer in the names of the letters that are typed here. */
  readonly computer: string;
};

function readIntegerOption(name: string, value: number, least: 0 | 1): number {
  if (!Number.isSafeInteger(value) || value < least)
    throw new RangeError(`${name} must be a ${least === 1 ? "positive" : "non-negative"} safe integer.`);
  return value;
}

/** The value or its fallback; a range error unless that is a safe integer above 0. */
export const readPositiveIntegerOption = (
  name: string,
  value: number | null | undefined,
  fallback: number,
): number => readIntegerOption(name, value ?? fallback, 1);

/** The value or its fallback; a range error unless that is a safe integer from 0. */
export const readQuotaOption = (name: string, value: number | null | undefined, fallback: number): number =>
  readIntegerOption(name, value ?? fallback, 0);

/** Fills in the defaults. Throws for a policy that doesn't hold together, or a bad bound of the secure handshakes. */
export function resolveRelayOptions(options: RelayServerOptions): RelayOptions {
  const present = Object.fromEntries(Object.entries(options).filter(([, value]) => value != null));
  return Object.freeze({
    listenHost: "0.0.0.0",
    helloTimeoutMs: DEFAULT_HELLO_TIMEOUT_MS,
    webSocketMaxPayloadBytes: DEFAULT_WEBSOCKET_MAX_PAYLOAD_BYTES,
    pairingAttemptLimit: DEFAULT_PAIRING_ATTEMPT_LIMIT,
    pairingAttemptWindowMs: DEFAULT_PAIRING_ATTEMPT_WINDOW_MS,
    peerTimeoutMs: DEFAULT_PEER_TIMEOUT_MS,
    peerHeartbeatMs: DEFAULT_PEER_HEARTBEAT_MS,
    now: Date.now,
    ...(present as RelayServerOptions),
    computer: options.groupSync?.localFingerprintBase64 ?? ALONE,
    transportPolicy: validateRelayTransportPolicy(options.transportPolicy ?? INTERNAL_RELAY_TRANSPORT_POLICY),
    maxPendingV2HandshakesPerIp: readPositiveIntegerOption(
      "maxPendingV2HandshakesPerIp",
      options.maxPendingV2HandshakesPerIp,
      DEFAULT_MAX_PENDING_V2_HANDSHAKES_PER_IP,
    ),
    maxPendingV2HandshakesGlobal: readPositiveIntegerOption(
      "maxPendingV2HandshakesGlobal",
      options.maxPendingV2HandshakesGlobal,
      DEFAULT_MAX_PENDING_V2_HANDSHAKES_GLOBAL,
    ),
    v2HandshakeAttemptLimit: readPositiveIntegerOption(
      "v2HandshakeAttemptLimit",
      options.v2HandshakeAttemptLimit,
      DEFAULT_V2_HANDSHAKE_ATTEMPT_LIMIT,
    ),
    v2HandshakeAttemptWindowMs: readPositiveIntegerOption(
      "v2HandshakeAttemptWindowMs",
      options.v2HandshakeAttemptWindowMs,
      DEFAULT_V2_HANDSHAKE_ATTEMPT_WINDOW_MS,
    ),
  });
}
