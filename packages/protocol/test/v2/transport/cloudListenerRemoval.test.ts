/*
 * Checks how a listener's removal secret is registered with the cloud relay over HTTP. The relay's
 * WebSocket address is turned into the HTTP endpoint, one PUT carries the secret in its body and
 * the admission in its headers, and the status decides between success and a named error. A
 * stand-alone `fetch` is passed in, so most tests need no network; the last one uses a real server
 * that never answers.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import {
  limitRemovalFetch,
  type RemovalFetch,
  registerCloudListenerRemovalCapability,
  removalUrl,
} from "../../../src/v2/transport/cloudListenerRemoval.js";

const admission = { session: "s".repeat(43), access: "a".repeat(43), peer: "p".repeat(22) };
const secret = "k".repeat(43);
const relayUrl = "wss://relay.example:444/v2/connect?a=b#c";

test.each([
  [relayUrl, "https://relay.example:444/v2/listener-removal"],
  ["ws://127.0.0.1:8787/v2/connect", "http://127.0.0.1:8787/v2/listener-removal"],
  ["ws://[::1]:8787/v2/connect", "http://[::1]:8787/v2/listener-removal"],
  ["ws://10.0.0.1/v2/connect", null],
  ["wss://relay.example/sync/v2", null],
  ["https://relay.example/v2/connect", null],
])("the secret for %s goes to %s", (address, expected) => {
  if (expected) expect(removalUrl(address)).toBe(expected);
  else expect(() => removalUrl(address)).toThrow("Invalid cloud relay removal endpoint.");
});

// 204 is the one success here; even 200 counts as a failure.
test.each([
  [204, null],
  [200, "cloud_listener_removal_unavailable"],
  [409, "cloud_listener_removal_conflict"],
  [429, "cloud_listener_removal_rate_limited"],
  [500, "cloud_listener_removal_unavailable"],
])("the answer %i means %s", async (status, failure) => {
  const requests: unknown[] = [];
  const fetch: RemovalFetch = async (...request) => {
    requests.push(request);
    return { status };
  };
  const registration = registerCloudListenerRemovalCapability({ relayUrl, admission, secret, fetch });
  if (failure) await expect(registration).rejects.toThrow(failure);
  else await registration;
  // The whole list is compared, so a repeated request after 409, 429 or 500 would fail the test
  // too.
  expect(requests).toEqual([
    [
      "https://relay.example:444/v2/listener-removal",
      {
        method: "PUT",
        headers: {
          "content-type": "application/json",
          "x-vantorel-relay-session": admission.session,
          "x-vantorel-relay-access": admission.access,
          "x-vantorel-relay-peer": admission.peer,
        },
        body: `{"secret":"${secret}"}`,
      },
    ],
  ]);
});

test("nothing is sent with a malformed secret or admission", async () => {
  // If a request did go out, the rejection would say "sent" and not match the expected messages.
  const fetch: RemovalFetch = () => Promise.reject(new Error("sent"));
  const input = { relayUrl, admission, secret, fetch };
  await expect(registerCloudListenerRemovalCapability({ ...input, secret: secret.slice(1) })).rejects.toThrow(
    "Invalid listener removal secret.",
  );
  await expect(
    registerCloudListenerRemovalCapability({ ...input, admission: { ...admission, peer: "p" } }),
  ).rejects.toThrow("Invalid cloud relay admission.");
});

test("a silent relay is given up", async () => {
  // The server takes the request and never answers, so only the 50 ms limit can end the wait. Port
  // 0 lets the system choose a free one.
  const server = createServer(() => {}).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  const { port } = server.address() as AddressInfo;
  const registration = registerCloudListenerRemovalCapability({
    relayUrl: `ws://127.0.0.1:${port}/v2/connect`,
    admission,
    secret,
    fetch: limitRemovalFetch(fetch, 50),
  });
  await expect(registration).rejects.toThrow("timeout");
  // A connection that is still open would keep `close` from completing.
  server.closeAllConnections();
  server.close();
});
