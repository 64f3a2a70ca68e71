/*
 * Checks how the relay finds and names its own addresses, using made-up interface tables in place
 * of the machine's network.
 */
import { expect, test } from "vitest";
import {
  getSecureLanUrls,
  getStableHostName,
  isLoopbackRelayHostname,
  normalizeIpv4Address,
} from "../../src/model/addresses.js";

const ipv4 = (address: string, internal = false) => ({ address, family: "IPv4" as const, internal });

test("invitations list private addresses, the likeliest first and each once", () => {
  const urls = getSecureLanUrls(8787, {
    lo: [ipv4("127.0.0.1", true)],
    docker0: [ipv4("172.17.0.1"), ipv4("10.0.0.9")],
    enp3s0: [ipv4("192.168.1.7"), { address: "fe80::1", family: "IPv6", internal: false }],
    "Wi-Fi": [ipv4("10.0.0.9"), ipv4("10.0.0.10"), ipv4("8.8.8.8")],
  });
  const hosts = urls.map((url) => new URL(url).hostname);
  expect(hosts).toEqual(["10.0.0.10", "10.0.0.9", "192.168.1.7", "172.17.0.1"]);
  expect(urls[0]).toBe("ws://10.0.0.10:8787/sync/v2");
});

test("at most eight addresses are listed, and none for a port that nobody can dial", () => {
  const many = Array.from({ length: 10 }, (_, host) => ipv4(`10.0.0.${host}`));
  expect(getSecureLanUrls(1, { eth0: many })).toHaveLength(8);
  // Just outside 1 to 65535 on both sides, and a fraction.
  for (const port of [0, 65536, 1.5])
    expect(() => getSecureLanUrls(port)).toThrow("Invalid secure LAN port.");
});

// Other characters become hyphens, the ends are trimmed and ".local" goes. A name with nothing
// left gets a fixed one.
test.each([
  ["Anna's PC.local", "anna-s-pc"],
  ["--MacBook--", "macbook"],
  ["日本", "vantorel-desktop"],
])("the computer %s is called %s in the network", (name, host) => {
  expect(getStableHostName(name)).toBe(host);
});

test("addresses are recognised in all their notations", () => {
  expect(normalizeIpv4Address("::FFFF:192.168.1.5")).toBe("192.168.1.5");
  expect([undefined, "", "192.168.1", "256.1.1.1", "::1"].map(normalizeIpv4Address)).toEqual(
    Array(5).fill(null),
  );
  expect(["[::1]", "LOCALHOST.", "127.9.9.9"].every(isLoopbackRelayHostname)).toBe(true);
  // One address past the 127 block, and a name that merely starts with localhost.
  expect(["128.0.0.1", "localhost.example"].some(isLoopbackRelayHostname)).toBe(false);
});
