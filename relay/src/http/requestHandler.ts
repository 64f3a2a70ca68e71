/*
 * Takes each plain HTTP request through a fixed row of gates, where the first that answers ends
 * it. Security headers go on before any answer; then come the checks of deployment and origin, the
 * CORS headers, and the replies to preflights, health and address queries, which work without the
 * legacy protocol. Pairing probes and asset transfers stand last, behind `allowLegacyV1`. Failed
 * probes are counted in `relay.attempts.http` under a key made from the caller's address.
 */
import type { IncomingMessage, ServerResponse } from "node:http";
import { isSixDigits } from "@vantorel/protocol";
import { findAssetRefusal } from "../model/assets.js";
import {
  getPairingAttemptKey,
  isPairingAttemptBlocked,
  recordFailedPairingAttempt,
} from "../model/attemptLimiter.js";
import type { RelayState } from "../relayState.js";
import { hasActivePrimaryMember } from "../rooms/members.js";
import { resolvePairingRoom } from "../rooms/pairingInvites.js";
import { isAllowedRequestOrigin } from "./origins.js";
import {
  json,
  retryAfterSeconds,
  setCors,
  setResponseSecurityHeaders,
  writeContentFreeHttpResponse,
} from "./responses.js";

/** Request targets are paths; the host that parsing needs is never seen by anybody. */
const TARGET_BASE = "http://relay.invalid";

/** Answers every plain HTTP request. A packaged relay answers none but with "Upgrade Required". */
export function handleRelayHttpRequest(
  relay: RelayState,
  request: IncomingMessage,
  response: ServerResponse,
) {
  const { options, publicRelayUrl, stableRelayUrl } = relay;
  const { transportPolicy: policy } = options;
  const refuse = () => writeContentFreeHttpResponse(response, 426, "Upgrade Required");

  setResponseSecurityHeaders(response);
  if (policy.deployment === "release") return refuse();
  if (!isAllowedRequestOrigin(request, options.windowOrigin))
    return json(response, 403, { error: "Forbidden" });
  // Has to follow the origin check, since it echoes whatever origin the request names, and to
  // precede the later answers, so that a page can read their errors too.
  setCors(request, response);
  if (request.method === "OPTIONS") {
    response.writeHead(204).end();
    return;
  }
  if (request.url === "/health") return json(response, 200, { ok: true });
  if (request.url === "/api/info") return json(response, 200, { publicRelayUrl, stableRelayUrl });
  if (!policy.allowLegacyV1) return refuse();

  const target = request.url || "/";
  // A target such as "//" can't be parsed even with the base, and `new URL` would throw on it.
  if (!URL.canParse(target, TARGET_BASE)) return json(response, 400, { error: "Bad request" });
  const url = new URL(target, TARGET_BASE);
  if (url.pathname === "/api/pair")
    return answerPairingProbe(relay, request, response, url.searchParams.get("code") ?? "");
  // Nobody awaits the transfer, so a rejection has to be caught here.
  relay.assets
    .handleRequest(request, response)
    .catch((error: unknown) => answerAssetFailure(response, error));
}

/** Tells whether a code leads to a device that is there, as long as the caller hasn't guessed too often. */
function answerPairingProbe(
  relay: RelayState,
  request: IncomingMessage,
  response: ServerResponse,
  code: string,
) {
  const { rooms, pairingInvites, publicRelayUrl, stableRelayUrl } = relay;
  const { pairingAttemptLimit: limit, pairingAttemptWindowMs: windowMs } = relay.options;
  const now = relay.options.now();
  const key = getPairingAttemptKey(request.socket.remoteAddress);
  // Stands before the lookup, so that a blocked caller gets the same 429 for a right code as for a
  // wrong one.
  if (isPairingAttemptBlocked(relay.attempts.http, key, limit, windowMs, now)) {
    response.setHeader("Retry-After", String(retryAfterSeconds(windowMs)));
    return json(response, 429, { available: false });
  }
  // A code that fails `isSixDigits`, such as the empty one of a probe without `code`, is never
  // looked up but still ends in the 404 and counts as a failure. So does a room without an active
  // primary member.
  const room = isSixDigits(code) ? resolvePairingRoom(rooms, pairingInvites, code, now) : undefined;
  if (room && hasActivePrimaryMember(room))
    return json(response, 200, { available: true, publicRelayUrl, stableRelayUrl });
  recordFailedPairingAttempt(relay.attempts.http, key, windowMs, now);
  json(response, 404, { available: false });
}

function answerAssetFailure(response: ServerResponse, error: unknown): void {
  const refusal = findAssetRefusal(error);
  // Once the headers are out, no other status can be sent; cutting the connection shows the client
  // that the answer is incomplete.
  if (response.headersSent) response.destroy();
  else if (refusal) json(response, refusal.status, { error: refusal.message });
  else {
    console.warn("Vantorel asset request failed:", error);
    json(response, 500, { error: "Asset request failed." });
  }
}
