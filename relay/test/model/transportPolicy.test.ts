/*
 * Pins down which transport policies are accepted, which relay addresses may be advertised under
 * them, and when the relay announces itself on the local network. The rows start from the internal
 * and the release policy, and the refusals are matched by their message.
 */
import { describe, expect, test } from "vitest";
import {
  INTERNAL_RELAY_TRANSPORT_POLICY as internal,
  RELEASE_RELAY_TRANSPORT_POLICY as release,
  shouldAdvertiseLanDiscovery,
  validateAdvertisedRelayUrl,
  validateRelayTransportPolicy,
} from "../../src/model/transportPolicy.js";

// Each row breaks one field of a policy that is otherwise valid. In the last one, switching off v1
// is enough to leave the internal policy without any transport.
test.each([
  [{ ...internal, deployment: "beta" }, "Unknown relay deployment policy."],
  [{ ...internal, allowLegacyV1: "true" }, "Relay transport policy flags must be boolean."],
  [{ ...release, allowLegacyV1: true }, "Release transport policy cannot enable plaintext protocol v1."],
  [{ ...release, requireSecureV2: false }, "Release transport policy must require secure protocol v2."],
  [{ ...internal, allowLegacyV1: false }, "Relay transport policy disables every supported transport."],
])("a policy that contradicts itself is refused: %j", (policy, message) => {
  expect(() => validateRelayTransportPolicy(policy as never)).toThrow(message);
});

describe("advertised addresses", () => {
  // The result is the parsed form of the URL: the host in lower case and port 80 dropped, as it is
  // the default for ws. Release takes plain ws here because the host is loopback.
  test.each([
    [release, "ws://127.0.0.1:8787/sync/v2", "ws://127.0.0.1:8787/sync/v2"],
    [release, "wss://relay.example/sync/v2", "wss://relay.example/sync/v2"],
    [internal, "ws://LOCALHOST:80/sync", "ws://localhost/sync"],
  ])("%j takes %s", (policy, url, standardForm) => {
    expect(validateAdvertisedRelayUrl(url, policy)).toBe(standardForm);
  });

  // The path must match exactly, so even a trailing slash is refused. A bare "?" leaves the search
  // of a parsed URL empty, so that row needs a look at the text itself.
  test.each([
    [release, "ws://192.168.1.2:8787/sync/v2", " must use wss for a non-loopback release endpoint."],
    [internal, "ws://127.0.0.1:8787/sync/v2", " must use the /sync transport path."],
    [internal, "ws://127.0.0.1/sync/", " must use the /sync transport path."],
    [internal, "ws://127.0.0.1/sync?", " must not contain a query or fragment."],
    [internal, "http://127.0.0.1/sync", " must use ws or wss."],
    [internal, "ws://me@127.0.0.1/sync", " must not contain credentials."],
    [internal, "nowhere", " is not a valid URL."],
    [internal, " ws://127.0.0.1/sync", " must be a non-empty canonical WebSocket URL."],
    [internal, "", " must be a non-empty canonical WebSocket URL."],
  ])("%j refuses %s", (policy, url, reason) => {
    expect(() => validateAdvertisedRelayUrl(url, policy, "public relay URL")).toThrow(
      `public relay URL${reason}`,
    );
  });
});

test("only a development relay on a fixed port announces itself", () => {
  expect(shouldAdvertiseLanDiscovery(internal, 8787)).toBe(true);
  // A true as third argument switches the announcement off, even where policy and port allow it.
  expect(shouldAdvertiseLanDiscovery(internal, 8787, true)).toBe(false);
  expect(shouldAdvertiseLanDiscovery(internal, 0)).toBe(false);
  expect(shouldAdvertiseLanDiscovery(release, 8787)).toBe(false);
});
