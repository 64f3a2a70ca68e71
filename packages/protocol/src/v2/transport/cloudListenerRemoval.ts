import { type SecureErrorCode, secureError } from "../errors.js";
import { isSecretToken } from "../identifiers.js";
import { isLoopbackHost } from "./addresses.js";
import {
  isSecureRelayAdmission,
  relayAdmissionHeaders,
  type SecureRelayAdmission,
} from "./relayAdmission.js";

export const VANTOREL_CLOUD_LISTENER_REMOVAL_PATH = "/v2/listener-removal";

/** A silent cloud relay must hold up neither a reconnect nor the quit for longer. */
const LISTENER_REMOVAL_TIMEOUT_MS = 8000;

interface RemovalRequest {
  readonly method: string;
  readonly headers: Record<string, string>;
  readonly body: string;
  readonly signal?: AbortSignal;
}

/** The part of an HTTP client that a registration uses. */
export type RemovalFetch = (url: string, request: RemovalRequest) => Promise<{ readonly status: number }>;

/** The same HTTP client, for callers to pass on, but it gives up after 8 seconds. */
export const limitRemovalFetch =
  (fetch: RemovalFetch, timeoutMs = LISTENER_REMOVAL_TIMEOUT_MS): RemovalFetch =>
  (url, request) =>
    fetch(url, { ...request, signal: AbortSignal.timeout(timeoutMs) });

export interface ListenerRemovalRegistration {
  /** The cloud relay's WebSocket address. */
  readonly relayUrl: string;
  /** The admission of the listener that the secret may remove. */
  readonly admission: SecureRelayAdmission;
  readonly secret: string;
  readonly fetch?: RemovalFetch;
}

/**
 * Tells the cloud relay that whoever knows the secret may take this listener away. Resolves once that is
 * stored; else fails with "cloud_listener_removal_conflict", "_rate_limited" or "_unavailable".
 */
export async function registerCloudListenerRemovalCapability({
  relayUrl,
  admission,
  secret,
  fetch = limitRemovalFetch(globalThis.fetch),
}: ListenerRemovalRegistration): Promise<void> {
  if (!isSecretToken(secret)) throw new TypeError("Invalid listener removal secret.");
  const response = await fetch(removalUrl(relayUrl), {
    method: "PUT",
    headers: headers(admission),
    body: JSON.stringify({ secret }),
  });
  requireCommitted(response);
}

/** The address for removals beside the cloud relay's own. Throws unless it is safe to send a secret there. */
export function removalUrl(relayUrl: string): string {
  const url = new URL(relayUrl);
  const isPlain = url.protocol === "ws:" && isLoopbackHost(url);
  if ((url.protocol !== "wss:" && !isPlain) || url.pathname !== "/v2/connect")
    throw new TypeError("Invalid cloud relay removal endpoint.");
  return `${isPlain ? "http:" : "https:"}//${url.host}${VANTOREL_CLOUD_LISTENER_REMOVAL_PATH}`;
}

function headers(admission: SecureRelayAdmission): Record<string, string> {
  if (!isSecureRelayAdmission(admission)) throw new TypeError("Invalid cloud relay admission.");
  return { "content-type": "application/json", ...relayAdmissionHeaders(admission) };
}

const FAILURES: Record<number, SecureErrorCode> = {
  409: "cloud_listener_removal_conflict",
  429: "cloud_listener_removal_rate_limited",
};

function requireCommitted({ status }: { readonly status: number }): void {
  if (status !== 204) throw secureError(FAILURES[status] ?? "cloud_listener_removal_unavailable");
}
