import { createHash } from "node:crypto";
import type { IncomingHttpHeaders } from "node:http";

/** What a device proves itself with. The session and access tokens are kept only as digests. */
export interface Admission {
  /** Names the room: one digest of session and access, so that a wrong access token names an empty room. */
  readonly room: string;
  /** Only finds the rooms of a session that is reset. */
  readonly session: string;
  readonly peer: string;
}

export const digest = (...parts: string[]): string =>
  createHash("sha256").update(parts.join("\0")).digest("base64url");

export const isSecret = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{43}$/.test(value);

export const isPeer = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{22,43}$/.test(value);

function admit(session: unknown, access: unknown, peer: unknown): Admission | null {
  if (!isSecret(session) || !isSecret(access) || !isPeer(peer)) return null;
  return { room: digest(session, access), session: digest(session), peer };
}

/** The admission that an HTTP request carries, or null when it is malformed or missing. */
export const admissionOfHeaders = (headers: IncomingHttpHeaders): Admission | null =>
  admit(
    headers["x-vantorel-relay-session"],
    headers["x-vantorel-relay-access"],
    headers["x-vantorel-relay-peer"],
  );

const OFFER = /^vantorel\.v2, *session\.([^, ]+), *access\.([^, ]+), *peer\.([^, ]+)$/;

/** The admission that a WebSocket offers as its subprotocols, or null when it is malformed or missing. */
export function admissionOfProtocols(headers: IncomingHttpHeaders): Admission | null {
  const [, session, access, peer] = OFFER.exec(headers["sec-websocket-protocol"] ?? "") ?? [];
  return admit(session, access, peer);
}
