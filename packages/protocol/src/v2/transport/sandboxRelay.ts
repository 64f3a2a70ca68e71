import { isRecord } from "../../values/primitives.js";

/** A "sandbox" is for trying things out: it never reaches the cloud relay of the real users. */
export type DeploymentEnvironment = "production" | "sandbox";

const PRODUCTION_RELAY_HOST = "relay.vantorel.example";
/** The domain of all the product's services. */
const PRODUCT_DOMAIN = "vantorel.example";

export const SANDBOX_RELAY_PAIRING_REQUIRED = "sandbox_connection_requires_pairing";
export const SANDBOX_RELAY_PAIRING_MESSAGE = "Pair this device again to use the restored sandbox.";

/** A name with a dot at its end leads to the same host. */
const readHost = (url: string | URL): string => new URL(url).hostname.toLowerCase().replace(/\.$/, "");

export function isProductionRelayEndpoint(value: unknown): boolean {
  if (!(value instanceof URL) && (typeof value !== "string" || !URL.canParse(value))) return false;
  const isReachable = ["ws:", "wss:", "http:", "https:"].includes(new URL(value).protocol);
  return isReachable && readHost(value) === PRODUCTION_RELAY_HOST;
}

/** Throws an error with the code above when the environment is "sandbox" and the address the real relay's. */
export function assertSandboxRelayEndpointAllowed(environment: string | undefined, url: unknown): void {
  if (environment !== "sandbox" || !isProductionRelayEndpoint(url)) return;
  throw Object.assign(new Error(SANDBOX_RELAY_PAIRING_MESSAGE), { code: SANDBOX_RELAY_PAIRING_REQUIRED });
}

/** The opener of sockets with this guard. */
export const createSandboxRelaySocketFactory =
  <Socket>(environment: string | undefined, open: (url: string, protocols?: string[]) => Socket) =>
  (url: string, protocols?: string[]): Socket => {
    assertSandboxRelayEndpointAllowed(environment, url);
    return open(url, protocols);
  };

/** The HTTP client with the same guard. In the sandbox none of the product's hosts may redirect a request either. */
export const createSandboxRelayFetch =
  <Request extends object, Response>(
    environment: string | undefined,
    fetch: (url: string, request: Request & { redirect?: "error" }) => Promise<Response>,
  ) =>
  async (url: string, request: Request): Promise<Response> => {
    assertSandboxRelayEndpointAllowed(environment, url);
    const isOwnHost = environment === "sandbox" && readHost(url).endsWith(`.${PRODUCT_DOMAIN}`);
    return fetch(url, isOwnHost ? { ...request, redirect: "error" } : request);
  };

/** Where addresses of relays stand in invitations, routes and the mesh's journal. */
const ADDRESS_KEYS =
  "relayUrl stableRelayUrl fallbackRelayUrls alternateRelayUrls lanUrls profile route".split(" ");
/** Lists in there; some are records, by whatever key. */
const COLLECTION_KEYS =
  "profiles enrollments pendingMerges deliveries outboundAdmissions introductions mailboxOutbox controlOutbox".split(
    " ",
  );

/** Whether one of the values leads to the real relay, which a sandbox must not use: it has to be paired anew. */
export function sandboxRelayPairingRequired(environment: string | undefined, ...values: unknown[]): boolean {
  const seen = new Set<object>();
  const leadsThere = (value: unknown): boolean => {
    if (isProductionRelayEndpoint(value)) return true;
    if (Array.isArray(value)) return value.some(leadsThere);
    if (!isRecord(value) || seen.has(value)) return false;
    seen.add(value);
    return (
      ADDRESS_KEYS.some((key) => leadsThere(value[key])) ||
      COLLECTION_KEYS.some((key) => {
        const collection = value[key];
        return leadsThere(isRecord(collection) ? Object.values(collection) : collection);
      })
    );
  };
  return environment === "sandbox" && values.some(leadsThere);
}
