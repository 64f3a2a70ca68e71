/*
 * Holds one table of addresses against seven URL rules, so that each row shows where the rules
 * agree and where they part. The rules differ in hosts, paths and queries, which is why one
 * address may pass for a LAN route and still fail for an invitation. A second test pins the
 * longest address that three of the rules take.
 */
import { expect, test } from "vitest";
import {
  isDesktopLanUrl,
  isGroupLanEndpoint,
  isPrivateSecureSocketUrl,
  isPrivateV2Endpoint,
  isSecureSocketEndpoint,
  isSecureTransportUrl,
} from "../../../src/v2/transport/addresses.js";

const rules = {
  endpoint: isSecureSocketEndpoint,
  invitation: isPrivateSecureSocketUrl,
  desktop: isDesktopLanUrl,
  profile: isPrivateV2Endpoint,
  group: isGroupLanEndpoint,
  lanRoute: (url: unknown) => isSecureTransportUrl(url, "lan"),
  cloudRoute: (url: unknown) => isSecureTransportUrl(url, "cloud"),
};
/**
 * `loopback` is every rule but `desktop`, and `local` is every rule but `cloudRoute`. Names must
 * keep the order of `rules`, because the arrays are compared in order.
 */
const loopback = ["endpoint", "invitation", "profile", "group", "lanRoute", "cloudRoute"];
const local = ["endpoint", "invitation", "desktop", "profile", "group", "lanRoute"];

test.each<[unknown, string[]]>([
  ["ws://192.168.1.20:8787/sync/v2", local],
  ["ws://172.16.0.1:8787/sync/v2", local],
  ["ws://172.31.255.1/sync/v2", local],
  ["ws://[fd12:3456:789a::1]:8787/sync/v2", local],
  ["ws://0x0a.1/sync/v2", local],
  ["ws://127.0.0.1:8787/sync/v2", loopback],
  ["ws://[::1]/sync/v2", loopback],
  ["ws://127.0.0.2/sync/v2", ["endpoint", "group", "lanRoute"]],
  ["ws://localhost/sync/v2", ["endpoint", "profile", "lanRoute", "cloudRoute"]],
  ["ws://10.0.0.7/sync/v2?x=1", ["endpoint", "invitation", "profile", "lanRoute"]],
  ["ws://fdesk.example/sync/v2", ["endpoint", "invitation", "desktop", "profile", "lanRoute"]],
  ["ws://[fd00::1]/v2/connect", ["endpoint", "invitation", "lanRoute"]],
  ["ws://172.32.0.1/sync/v2", ["endpoint", "lanRoute"]],
  ["ws://169.254.1.1/sync/v2", ["endpoint", "lanRoute"]],
  ["ws://[fe80::1]/sync/v2", ["endpoint", "lanRoute"]],
  ["wss://192.168.1.20/sync/v2", ["endpoint", "lanRoute", "cloudRoute"]],
  ["wss://relay.example/v2/connect?a=b", ["endpoint", "lanRoute", "cloudRoute"]],
  ["ws://10.0.0.7/sync/v2/", ["lanRoute"]],
  ["ws://10.0.0.7/sync", ["lanRoute"]],
  ["ws://user@10.0.0.7/sync/v2", []],
  ["ws://:word@10.0.0.7/sync/v2", []],
  ["ws://10.0.0.7/sync/v2#part", []],
  ["http://10.0.0.7/sync/v2", []],
  ["10.0.0.7", []],
  [null, []],
])("%s is accepted as %j", (url, accepted) => {
  const found = Object.entries(rules).filter(([, accepts]) => accepts(url));
  expect(found.map(([name]) => name)).toEqual(accepted);
});

test.each([
  [isPrivateSecureSocketUrl, 512],
  [isDesktopLanUrl, 512],
  [isGroupLanEndpoint, 256],
])("%o has a longest address", (accepts, longest) => {
  // Zeros before the port add length without changing the address. The fixed parts take 14 and 10
  // characters, so 512 needs 488 zeros.
  const address = (length: number) => {
    const start = "ws://10.0.0.1:";
    const end = "80/sync/v2";
    return start + "0".repeat(length - start.length - end.length) + end;
  };
  expect(accepts(address(longest))).toBe(true);
  expect(accepts(address(longest + 1))).toBe(false);
});
