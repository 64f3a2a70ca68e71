import { isRecord, isWholeNumber } from "@vantorel/protocol";
import { isFingerprintText, isPeerToken, isSecretToken } from "@vantorel/protocol/v2";

/** A device paired over the secure transport. Session, access, peer and removal values are secrets. */
export interface SecurePeerRecord {
  readonly deviceId: string;
  /** Of the peer's public key. */
  readonly fingerprintBase64: string;
  readonly groupEpoch: number;
  /** Names the reconnect session, and admits it to the cloud relay together with `access` and `peer`. */
  readonly session: string;
  readonly access: string;
  readonly peer: string;
  /** Registers the removal of this peer's cloud listener. */
  readonly listenerRemovalSecret?: string;
  /** This desktop's addresses as the peer was told them. */
  readonly lanUrls: readonly string[];
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
}

const MAX_LAN_URLS = 8;
const MAX_URL_LENGTH = 512;

/** Every field with its rule, in the order in which records are written. */
const FIELDS: { readonly [Name in keyof Required<SecurePeerRecord>]: (value: unknown) => boolean } = {
  deviceId: (value) => typeof value === "string" && /^[A-Za-z0-9_-]{16,128}$/.test(value),
  fingerprintBase64: isFingerprintText,
  groupEpoch: (value) => isWholeNumber(value),
  session: isSecretToken,
  access: isSecretToken,
  peer: isPeerToken,
  listenerRemovalSecret: isSecretToken,
  lanUrls: (value) =>
    Array.isArray(value) && value.length <= MAX_LAN_URLS && Array.from(value).every(isPrivateSecureSocketUrl),
  createdAt: (value) => isWholeNumber(value) && value > 0,
};

/** The frozen canonical record, without repeated addresses; null when a field is missing, wrong or unknown. */
export function toSecurePeerRecord(value: unknown): SecurePeerRecord | null {
  if (!isRecord(value)) return null;
  if (Object.keys(value).some((name) => !Object.hasOwn(FIELDS, name))) return null;
  const record: Record<string, unknown> = {};
  for (const [name, isValid] of Object.entries(FIELDS)) {
    if (name === "listenerRemovalSecret" && !Object.hasOwn(value, name)) continue;
    if (!Object.hasOwn(value, name) || !isValid(value[name])) return null;
    record[name] = value[name];
  }
  record.lanUrls = Object.freeze([...new Set(value.lanUrls as string[])]);
  return Object.freeze(record) as unknown as SecurePeerRecord;
}

function isPrivateSecureSocketUrl(value: unknown): boolean {
  if (typeof value !== "string" || value.length > MAX_URL_LENGTH || !URL.canParse(value)) return false;
  const url = new URL(value);
  const host = url.hostname.replace(/^\[|\]$/g, "");
  return (
    url.protocol === "ws:" &&
    !url.username &&
    !url.password &&
    !url.search &&
    !url.hash &&
    url.pathname === "/sync/v2" &&
    isPrivateAddress(host)
  );
}

/**
 * True for a host that reads like a private network address (no loopback, no link-local), without brackets. No name is
 * resolved: these are this desktop's own addresses, and one that is refused takes every paired device with it.
 */
export function isPrivateAddress(host: string): boolean {
  const second = Number(/^172\.(\d{1,3})\./.exec(host)?.[1]);
  return /^(10(\.|$)|192\.168\.|f[cd])/i.test(host) || (second >= 16 && second <= 31);
}
