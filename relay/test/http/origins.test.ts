/*
 * Checks which web origins the relay accepts, given the address a request comes from. One function
 * judges pages on the same computer, the other a phone in the local network.
 */
import { expect, test } from "vitest";
import { isAllowedNativeLanV2Origin, isAllowedRelayOrigin } from "../../src/http/origins.js";

const SHELL = "http://vantorel-app.localhost:1";

// Origin and address count together: the page at port 5173 is accepted from ::1 and refused from
// 192.168.1.5. A request without an origin passes even from a public address.
test.each([
  [undefined, "203.0.113.5", true],
  ["vantorel-app://app", "127.0.0.1", true],
  ["http://localhost:5173", "::1", true],
  [SHELL, "::ffff:127.0.0.1", true],
  [SHELL, "192.168.1.5", false],
  ["http://localhost:5173", "192.168.1.5", false],
  ["http://localhost:5174", "127.0.0.1", false],
  ["null", "127.0.0.1", false],
])("a page of %s at %s may talk to the relay: %s", (origin, address, isAllowed) => {
  expect(isAllowedRelayOrigin(origin, address, SHELL)).toBe(isAllowed);
});

test("without its setting the shell's page is a stranger", () => {
  expect(isAllowedRelayOrigin(SHELL, "127.0.0.1")).toBe(false);
});

test("a phone may name the address that it dialled, and no other", () => {
  const phone = ["http://192.168.1.2:8787", "192.168.1.9", "192.168.1.2:8787", "192.168.1.2", 8787] as const;
  expect(isAllowedNativeLanV2Origin(...phone)).toBe(true);
  // Each entry names a place in the phone's arguments and a wrong value for it. The other four
  // stay correct, so a refusal can be due to that value alone.
  const wrong: [number, string | number | undefined][] = [
    [0, "http://192.168.1.3:8787"],
    [0, "https://192.168.1.2:8787"],
    [0, "http://192.168.1.2:8787/page"],
    [1, "203.0.113.5"],
    [2, "evil.example:8787"],
    [2, undefined],
    [3, "203.0.113.6"],
    [4, 8788],
  ];
  for (const [index, value] of wrong) {
    const request = phone.map((known, place) => (place === index ? value : known));
    expect(isAllowedNativeLanV2Origin(...(request as unknown as typeof phone)), String(value)).toBe(false);
  }
});
