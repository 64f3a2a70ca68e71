import { isSixDigits } from "../../values/primitives.js";
import { decodeBase64Url, encodeBase64Url } from "../base64.js";
import { isFingerprintText, isRouteId, isSecretToken } from "../identifiers.js";
import { decodeUtf8, encodeUtf8 } from "../strictText.js";
import { isPrivateSecureSocketUrl } from "../transport/addresses.js";

/** What a QR code carries: where the inviting device is, and the one-time secret that proves it was seen. */
export interface SecurePairingInvitation {
  readonly version: 2;
  readonly roomCode: string;
  readonly invitationId: string;
  readonly serverDeviceId: string;
  /** Milliseconds since the Unix epoch. */
  readonly expiresAt: number;
  readonly qrSecret: string;
  readonly rendezvous: string;
  readonly serverFingerprint: string;
  readonly lanUrls: readonly string[];
}

/** Ten minutes: long enough to fetch the phone, short enough for a photographed code to be worthless. */
export const PAIRING_INVITATION_TTL_MS = 600_000;
/**
 * A window asks every minute for what it shows. What would end before it asks again is replaced: nobody reads digits that
 * work no longer.
 */
export const SHORTEST_OFFER_MS = 90_000;
/** Addresses in the local network that a device tells of itself, here and in reconnect profiles. */
export const MAX_LAN_ENDPOINTS = 8;
export const PAIRING_URL_PROTOCOL = "vantorel:";
export const PAIRING_URL_HOST = "pair";
/** Above this a QR code gets too dense for a phone's camera. */
export const MAX_PAIRING_URL_CHARACTERS = 1024;
const MAX_LAN_LIST_BYTES = 2048;

/** Throws "Invalid or expired pairing invitation." unless the value is an invitation that is open at `now`. */
export function assertSecurePairingInvitation(
  invitation: unknown,
  now: number = Date.now(),
): asserts invitation is SecurePairingInvitation {
  const value = (invitation ?? {}) as Partial<Record<keyof SecurePairingInvitation, unknown>>;
  const { expiresAt, lanUrls } = value;
  const valid =
    value.version === 2 &&
    isSixDigits(value.roomCode) &&
    isRouteId(value.invitationId) &&
    isRouteId(value.serverDeviceId) &&
    Number.isSafeInteger(expiresAt) &&
    (expiresAt as number) > now &&
    (expiresAt as number) <= now + PAIRING_INVITATION_TTL_MS &&
    isSecretToken(value.qrSecret) &&
    isSecretToken(value.rendezvous) &&
    isFingerprintText(value.serverFingerprint) &&
    Array.isArray(lanUrls) &&
    lanUrls.length <= MAX_LAN_ENDPOINTS &&
    lanUrls.every(isPrivateSecureSocketUrl) &&
    new Set(lanUrls).size === lanUrls.length;
  if (!valid) throw new TypeError("Invalid or expired pairing invitation.");
}

/** The link that the QR code shows. Throws for an invitation that is invalid or closed at `now`. */
export function buildSecurePairingInvitationUrl(
  invitation: SecurePairingInvitation,
  now: number = Date.now(),
): string {
  assertSecurePairingInvitation(invitation, now);
  const query = new URLSearchParams({
    v: "2",
    c: invitation.roomCode,
    i: invitation.invitationId,
    d: invitation.serverDeviceId,
    e: String(invitation.expiresAt),
    q: invitation.qrSecret,
    r: invitation.rendezvous,
    f: invitation.serverFingerprint,
  });
  if (invitation.lanUrls.length > 0) query.set("l", encodeLanUrls(invitation.lanUrls));
  return `${PAIRING_URL_PROTOCOL}//${PAIRING_URL_HOST}?${query}`;
}

const REQUIRED_KEYS = ["v", "c", "i", "d", "e", "q", "r", "f"];

/** The frozen invitation of a link, or null unless the link is well formed and open at `now`. */
export function parseSecurePairingInvitationUrl(
  text: unknown,
  now: number = Date.now(),
): SecurePairingInvitation | null {
  if (typeof text !== "string" || text.length > MAX_PAIRING_URL_CHARACTERS) return null;
  try {
    const url = new URL(text);
    if (url.protocol !== PAIRING_URL_PROTOCOL || url.host !== PAIRING_URL_HOST) return null;
    if (url.pathname || url.username || url.password || url.hash) return null;
    const keys = [...url.searchParams.keys()];
    const query = new Map(url.searchParams);
    if (keys.length !== query.size || !REQUIRED_KEYS.every((key) => query.has(key))) return null;
    if (keys.length !== REQUIRED_KEYS.length + (query.has("l") ? 1 : 0)) return null;
    if (query.get("v") !== "2" || !/^\d{13}$/.test(query.get("e")!)) return null;
    const invitation = Object.freeze({
      version: 2,
      roomCode: query.get("c"),
      invitationId: query.get("i"),
      serverDeviceId: query.get("d"),
      expiresAt: Number(query.get("e")),
      qrSecret: query.get("q"),
      rendezvous: query.get("r"),
      serverFingerprint: query.get("f"),
      lanUrls: decodeLanUrls(query.get("l")),
    });
    assertSecurePairingInvitation(invitation, now);
    return invitation;
  } catch {
    return null;
  }
}

/** The "l" parameter of a link. Throws when the list is too long to be carried. */
export function encodeLanUrls(urls: readonly string[]): string {
  const bytes = encodeUtf8(JSON.stringify(urls));
  if (bytes.length > MAX_LAN_LIST_BYTES) throw new TypeError("Pairing endpoints are too large.");
  return encodeBase64Url(bytes);
}

/** No address: it makes the invitation that lists it invalid. */
const UNREADABLE: readonly string[] = Object.freeze(["invalid"]);

/** The frozen list of an "l" parameter, or one that no invitation may hold when it can't be read. */
export function decodeLanUrls(parameter?: string | null): readonly string[] {
  if (parameter === undefined || parameter === null) return Object.freeze([]);
  if (!/^[A-Za-z0-9_-]{2,2731}$/.test(parameter)) return UNREADABLE;
  const bytes = decodeBase64Url(parameter);
  try {
    const list: unknown = bytes && JSON.parse(decodeUtf8(bytes));
    return Array.isArray(list) ? Object.freeze([...list]) : UNREADABLE;
  } catch {
    return UNREADABLE;
  }
}
