import { getLanAddress, getStableHostName, isLoopbackRelayHostname } from "./addresses.js";

/** Which protocols a relay speaks, and how far its plain text may reach. */
export interface RelayTransportPolicy {
  readonly deployment: "internal" | "release";
  /** "/sync" with plain JSON is served. */
  readonly allowLegacyV1: boolean;
  /** Stated by the owner and checked here; "/sync/v2" is served under every policy. */
  readonly requireSecureV2: boolean;
}

/** While developing: plain JSON and the HTTP routes beside the secure endpoint. */
export const INTERNAL_RELAY_TRANSPORT_POLICY: RelayTransportPolicy = Object.freeze({
  deployment: "internal",
  allowLegacyV1: true,
  requireSecureV2: false,
});

/** Packaged: nothing but the secure endpoint. */
export const RELEASE_RELAY_TRANSPORT_POLICY: RelayTransportPolicy = Object.freeze({
  deployment: "release",
  allowLegacyV1: false,
  requireSecureV2: true,
});

/** An immutable copy of the policy; throws when it contradicts itself. */
export function validateRelayTransportPolicy(policy: RelayTransportPolicy): RelayTransportPolicy {
  const { deployment, allowLegacyV1, requireSecureV2 } = policy;
  if (deployment !== "internal" && deployment !== "release")
    throw new TypeError("Unknown relay deployment policy.");
  if (typeof allowLegacyV1 !== "boolean" || typeof requireSecureV2 !== "boolean")
    throw new TypeError("Relay transport policy flags must be boolean.");
  if (deployment === "release" && allowLegacyV1)
    throw new Error("Release transport policy cannot enable plaintext protocol v1.");
  if (deployment === "release" && !requireSecureV2)
    throw new Error("Release transport policy must require secure protocol v2.");
  if (!allowLegacyV1 && !requireSecureV2)
    throw new Error("Relay transport policy disables every supported transport.");
  return Object.freeze({ ...policy });
}

/** The path that the relay's addresses name. */
export const advertisedPath = (policy: RelayTransportPolicy): "/sync" | "/sync/v2" =>
  policy.allowLegacyV1 ? "/sync" : "/sync/v2";

/** The address in its standard form; throws an error that begins with the label when clients can't use it. */
export function validateAdvertisedRelayUrl(
  value: string,
  policy: RelayTransportPolicy,
  label = "relay URL",
): string {
  const { deployment } = validateRelayTransportPolicy(policy);
  const path = advertisedPath(policy);
  if (typeof value !== "string" || !value || value.trim() !== value)
    throw new TypeError(`${label} must be a non-empty canonical WebSocket URL.`);
  if (!URL.canParse(value)) throw new TypeError(`${label} is not a valid URL.`);
  const url = new URL(value);
  if (url.protocol !== "ws:" && url.protocol !== "wss:") throw new Error(`${label} must use ws or wss.`);
  if (url.username || url.password) throw new Error(`${label} must not contain credentials.`);
  // A "?" or "#" with nothing behind it leaves no trace in the parsed address.
  if (/[?#]/.test(value)) throw new Error(`${label} must not contain a query or fragment.`);
  if (url.pathname !== path) throw new Error(`${label} must use the ${path} transport path.`);
  if (deployment === "release" && !isLoopbackRelayHostname(url.hostname) && url.protocol !== "wss:")
    throw new Error(`${label} must use wss for a non-loopback release endpoint.`);
  return url.href;
}

/** The relay's two addresses: as configured, else made from this machine's address and name. */
export function resolveAdvertisedUrls(
  configured: { publicRelayUrl?: string; stableRelayUrl?: string },
  policy: RelayTransportPolicy,
  port: number,
): { publicRelayUrl: string; stableRelayUrl: string } {
  const path = advertisedPath(policy);
  const open = configured.publicRelayUrl ?? `ws://${getLanAddress()}:${port}${path}`;
  const stable = configured.stableRelayUrl ?? `ws://${getStableHostName()}.local:${port}${path}`;
  return {
    publicRelayUrl: validateAdvertisedRelayUrl(open, policy, "public relay URL"),
    stableRelayUrl: validateAdvertisedRelayUrl(stable, policy, "stable relay URL"),
  };
}

/** Whether the relay announces itself in the local network; it looks at the port asked for, not the bound one. */
export const shouldAdvertiseLanDiscovery = (
  policy: RelayTransportPolicy,
  requestedPort: number,
  disabled = false,
): boolean =>
  validateRelayTransportPolicy(policy).deployment === "internal" && requestedPort !== 0 && !disabled;
