import { isRecord } from "@vantorel/protocol";
import { assertSandboxRelayEndpointAllowed } from "@vantorel/protocol/v2";
import type { SessionContext } from "./context.js";

/**
 * Asks the relay once under which addresses others reach it. A released one doesn't say; then nothing changes,
 * nor does it where a sandbox is told of the real users' relay.
 */
export function loadRelayInfo(context: SessionContext): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  const { environment, window } = context;
  // Another application on this machine may have a relay as well.
  environment
    .loadProfile(window.code)
    .then(({ relayUrl }) => environment.loadRelayInfo(relayUrl, signal))
    .then((info) => {
      if (signal.aborted || !isRecord(info)) return;
      const { publicRelayUrl, stableRelayUrl } = info;
      const deployment = environment.sandbox && "sandbox";
      for (const url of [publicRelayUrl, stableRelayUrl]) assertSandboxRelayEndpointAllowed(deployment, url);
      if (typeof publicRelayUrl === "string") context.show({ publicRelayUrl });
      if (typeof stableRelayUrl === "string") context.show({ stableRelayUrl });
    })
    .catch(() => {})
    .finally(() => {
      if (!signal.aborted) context.show({ relayInfoReady: true });
    });
  return () => ending.abort();
}
