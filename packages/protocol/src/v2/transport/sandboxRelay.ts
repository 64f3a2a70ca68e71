/** A "sandbox" is for trying things out: it never reaches the cloud relay of the real users. */
export type DeploymentEnvironment = "production" | "sandbox";

const PRODUCTION_RELAY_HOST = "relay.vantorel.example";
/** The domain of all the product's services. */
const PRODUCT_DOMAIN = "vantorel.example";

export const SANDBOX_RELAY_PAIRING_REQUIRED = "sandbox_connection_requires_pairing";
export const SANDBOX_RELAY_PAIRING_MESSAGE = "Pair this device again to use the restored sandbox.";

export function isProductionRelayEndpoint(value: unknown): boolean {
  if (!(value instanceof URL) && (typeof value !== "string" || !URL.canParse(value))) return false;
  const { protocol, hostname } = new URL(value);
  return (
    ["ws:", "wss:", "http:", "https:"].includes(protocol) &&
    hostname.toLowerCase().replace(/\.$/, "") === PRODUCTION_RELAY_HOST
  );
}

/** Throws an error with the code above when the environment is "sandbox" and the address the real relay's. */
export function assertSandboxRelayEndpointAllowed(environment: string | undefined, url: unknown): void {
  if (environment !== "sandbox" || !isProductionRelayEndpoint(url)) return;
  throw Object.assign(new Error(SANDBOX_RELAY_PAIRING_MESSAGE), { code: SANDBOX_RELAY_PAIRING_REQUIRED });
}

/** The HTTP client with the same guard. In the sandbox none of the product's hosts may redirect a request either. */
export const createSandboxRelayFetch =
  <Request extends object, Response>(
    environment: string | undefined,
    fetch: (url: string, request: Request & { redirect?: "error" }) => Promise<Response>,
  ) =>
  async (url: string, request: Request): Promise<Response> => {
    assertSandboxRelayEndpointAllowed(environment, url);
    const isOwnHost = environment === "sandbox" && new URL(url).hostname.endsWith(`.${PRODUCT_DOMAIN}`);
    return fetch(url, isOwnHost ? { ...request, redirect: "error" } : request);
  };
