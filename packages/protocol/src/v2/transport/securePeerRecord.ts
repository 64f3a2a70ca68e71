import { isRecord, isWholeNumber } from "../../values/primitives.js";
import { isFingerprintText, isPeerToken, isRouteId, isSecretToken } from "../identifiers.js";
import { MAX_LAN_ENDPOINTS } from "../invitation/pairingInvitation.js";
import { isDesktopLanUrl } from "./addresses.js";

/**
 * What a desktop keeps of a device that it has paired with; the device's half is its reconnect profile. Session,
 * access, peer and removal values are secrets.
 */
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

/** Every field with its rule, in the order in which records are written. */
const FIELDS: { readonly [Name in keyof Required<SecurePeerRecord>]: (value: unknown) => boolean } = {
  deviceId: isRouteId,
  fingerprintBase64: isFingerprintText,
  groupEpoch: (value) => isWholeNumber(value),
  session: isSecretToken,
  access: isSecretToken,
  peer: isPeerToken,
  listenerRemovalSecret: isSecretToken,
  lanUrls: (value) =>
    Array.isArray(value) && value.length <= MAX_LAN_ENDPOINTS && Array.from(value).every(isDesktopLanUrl),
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
