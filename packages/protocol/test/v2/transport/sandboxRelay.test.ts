/*
 * Checks that a sandbox build is kept off the real relay, whether by a socket, a request or the
 * relay URLs in saved data, while production passes untouched. Every refusal carries the same
 * code, so callers can tell it from a network failure.
 */
import { expect, it } from "vitest";
import {
  createSandboxRelayFetch,
  createSandboxRelaySocketFactory,
  SANDBOX_RELAY_PAIRING_REQUIRED,
  sandboxRelayPairingRequired,
} from "../../../src/v2/index.js";

const REAL = "wss://relay.vantorel.example/v2/connect";
const refusal = expect.objectContaining({ code: SANDBOX_RELAY_PAIRING_REQUIRED });

// The first three spell the same host differently, by case, a trailing dot, or another scheme and
// port. The last two merely contain its name, so whole normalised hosts have to be compared, not
// substrings.
it.each([
  [REAL, false],
  ["WSS://RELAY.Vantorel.example./v2", false],
  ["https://relay.vantorel.example:8443/mailbox", false],
  ["wss://sandbox.relay.vantorel.example/v2", true],
  ["wss://relay.vantorel.example.test/v2", true],
])("a sandbox opens a socket to %s: %s", (url, isAllowed) => {
  const open = (environment: string) => createSandboxRelaySocketFactory(environment, (opened) => opened)(url);
  expect(open("production")).toBe(url);
  if (isAllowed) expect(open("sandbox")).toBe(url);
  else expect(() => open("sandbox")).toThrow(refusal);
});

it("lets none of the product's hosts lead a sandbox's request on to another one", async () => {
  const request = (environment: string, url: string) =>
    createSandboxRelayFetch(environment, async (_, options: { redirect?: string }) => options.redirect)(
      url,
      {},
    );
  await expect(request("sandbox", REAL)).rejects.toEqual(refusal);
  expect(await request("sandbox", "https://sandbox.vantorel.example/mailbox")).toBe("error");
  expect(await request("sandbox", "https://elsewhere.example/mailbox")).toBeUndefined();
  expect(await request("production", REAL)).toBeUndefined();
});

it("finds the real relay wherever a saved group may lead there, and nowhere else", () => {
  const profile = { stableRelayUrl: "wss://other.example", fallbackRelayUrls: [REAL] };
  const isFound = (...values: unknown[]) => sandboxRelayPairingRequired("sandbox", ...values);
  expect(isFound("wss://other.example", { deliveries: [{ route: { profile } }] })).toBe(true);
  expect(isFound({ pendingMerges: { first: { profile } } })).toBe(true);
  // The same URL under keys that don't lead to a relay must not count.
  expect(isFound({ note: REAL, profiles: [{ comment: REAL }] })).toBe(false);
  const circle: Record<string, unknown> = {};
  // An object that contains itself must not keep the search running forever.
  circle.profile = { route: circle };
  expect(isFound(circle)).toBe(false);
  expect(sandboxRelayPairingRequired("production", REAL)).toBe(false);
});
