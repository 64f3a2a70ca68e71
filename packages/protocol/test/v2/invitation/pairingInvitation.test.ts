/*
 * Checks that a pairing invitation survives being written into a link and read back, and that
 * whatever breaks its rules is refused. One valid invitation is the base, and the tests alter a
 * single field of it or a single piece of its link, so that a refusal can be traced to that
 * change. Building and asserting throw, whereas parsing returns null. The time is passed in each
 * time, so no test depends on the real clock.
 */
import { describe, expect, test } from "vitest";
import {
  assertSecurePairingInvitation,
  buildSecurePairingInvitationUrl,
  encodeLanUrls,
  PAIRING_INVITATION_TTL_MS,
  parseSecurePairingInvitationUrl,
  type SecurePairingInvitation,
} from "../../../src/v2/invitation/pairingInvitation.js";

const now = 1_800_000_000_000;
/**
 * Several values sit right on a limit: the invitation id has the 16 characters that are the least
 * allowed, and the end is as late as it may be. The fingerprint consists mostly of plus signs and
 * slashes, which must be escaped in a link.
 */
const invitation: SecurePairingInvitation = {
  version: 2,
  roomCode: "012345",
  invitationId: "invitation-0001_",
  serverDeviceId: "desktop-0000000001",
  expiresAt: now + PAIRING_INVITATION_TTL_MS,
  qrSecret: "q".repeat(43),
  rendezvous: "r".repeat(43),
  serverFingerprint: "+/+/+/+/+/+/+/+/+/+/+A==",
  lanUrls: ["ws://192.168.1.20:8787/sync/v2", "ws://[fd00::1]:8787/v2/connect"],
};
const url = (index: number) => `ws://10.0.0.${index}:8787/sync/v2`;

test("an invitation survives its link, with and without addresses", () => {
  for (const lanUrls of [invitation.lanUrls, []]) {
    const link = buildSecurePairingInvitationUrl({ ...invitation, lanUrls }, now);
    expect(link.startsWith("vantorel://pair?v=2&c=012345&i=invitation-0001_&d=")).toBe(true);
    expect(link).toContain("&f=%2B%2F%2B%2F");
    // An empty list leaves the parameter out altogether.
    expect(link.includes("&l=")).toBe(lanUrls.length > 0);
    const read = parseSecurePairingInvitationUrl(link, now);
    expect(read).toEqual({ ...invitation, lanUrls });
    expect(Object.isFrozen(read) && Object.isFrozen(read?.lanUrls)).toBe(true);
  }
});

describe("an invitation is refused when", () => {
  test.each<[string, object | null]>([
    ["it is missing", null],
    ["its version differs", { version: 3 }],
    ["its room code has five digits", { roomCode: "12345" }],
    ["an id is too short", { invitationId: "i".repeat(15) }],
    ["an id is too long", { serverDeviceId: "d".repeat(129) }],
    ["it ends now", { expiresAt: now }],
    ["it lives too long", { expiresAt: now + PAIRING_INVITATION_TTL_MS + 1 }],
    ["its end is a text", { expiresAt: String(now + 1000) }],
    ["its secret is too short", { qrSecret: "q".repeat(42) }],
    ["its fingerprint is not padded", { serverFingerprint: "A".repeat(24) }],
    ["it lists nine addresses", { lanUrls: [1, 2, 3, 4, 5, 6, 7, 8, 9].map(url) }],
    ["it lists an address twice", { lanUrls: [url(1), url(1)] }],
    ["it lists a public address", { lanUrls: ["ws://172.32.0.1/sync/v2"] }],
    ["its addresses are no list", { lanUrls: url(1) }],
  ])("%s", (_, change) => {
    // The `&&` passes null on as it is; spreading it would yield the valid invitation.
    const value = change && { ...invitation, ...change };
    expect(() => assertSecurePairingInvitation(value, now)).toThrow("Invalid or expired pairing invitation.");
  });
});

test("addresses that are valid one by one can be too long together", () => {
  // Each address has 26 + 1 + 450 = 477 characters, and five are fewer than the nine refused
  // above. Only their sum of 2385 is too much.
  const lanUrls = [1, 2, 3, 4, 5].map((index) => `${url(index)}?${"x".repeat(450)}`);
  expect(() => buildSecurePairingInvitationUrl({ ...invitation, lanUrls }, now)).toThrow(
    "Pairing endpoints are too large.",
  );
});

describe("a link is read", () => {
  // Built without addresses, so that the rows below can append a list of their own without
  // repeating a parameter.
  const link = buildSecurePairingInvitationUrl({ ...invitation, lanUrls: [] }, now);
  const [start, query] = link.split("?") as [string, string];
  test.each<[string, string, boolean]>([
    ["with its parameters in any order", `${start}?${query.split("&").reverse().join("&")}`, true],
    ["with an encoded empty list", `${link}&l=${encodeLanUrls([])}`, true],
    ["but not with a parameter twice", `${link}&c=012345`, false],
    ["but not with an unknown parameter", `${link}&x=1`, false],
    ["but not with a parameter missing", link.replace(/&r=r+/, ""), false],
    ["but not with another version", link.replace("v=2", "v=02"), false],
    ["but not with a short time", link.replace(/e=\d/, "e="), false],
    ["but not with a raw plus sign", link.replace("%2B", "+"), false],
    ["but not with an unreadable list", `${link}&l=AA`, false],
    ["but not with a list that is no list", `${link}&l=${btoa('{"a":1}').replace(/=+$/, "")}`, false],
    ["but not for another host", link.replace("pair", "pairs"), false],
    ["but not with a path", link.replace("pair?", "pair/?"), false],
    ["but not with a fragment", `${link}#x`, false],
    ["but not from any other text", "pair", false],
  ])("%s", (_, text, readable) => {
    // The short time has lost its first digit, twelve being left of thirteen. A raw plus sign is
    // refused because it commonly means a space in a query.
    expect(parseSecurePairingInvitationUrl(text, now) !== null).toBe(readable);
  });

  test("only up to 1024 characters", () => {
    const lanUrls = [`${url(1)}?${"x".repeat(470)}`];
    const linkWithId = (length: number) =>
      buildSecurePairingInvitationUrl({ ...invitation, lanUrls, serverDeviceId: "d".repeat(length) }, now);
    // Each character of the id adds one to the link, so taking 16 from the length of the shortest
    // gives the fixed part. The 470 characters above must leave a result between 16 and 127: with
    // one more, the id still has to be valid, or building would throw before the length of the
    // link is tested.
    const longest = 1024 - (linkWithId(16).length - 16);
    expect(parseSecurePairingInvitationUrl(linkWithId(longest), now)).not.toBeNull();
    expect(parseSecurePairingInvitationUrl(linkWithId(longest + 1), now)).toBeNull();
  });
});
