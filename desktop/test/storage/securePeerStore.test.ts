/*
 * Tests the store of paired devices and the rules for its document. A list may hold four devices
 * at most, with no device id or fingerprint twice, and one breach refuses the whole list, on
 * saving as on loading. The rules for single records are tested on `validateDocument` directly,
 * without a disk. The last test opens all three stores on a copied folder, to show that the files
 * are of use only with the account's key.
 */
import { cp, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { createCryptoIdentityStore } from "../../src/storage/cryptoIdentityStore.js";
import { SECURE_PEER_FILE_NAME } from "../../src/storage/dataFiles.js";
import { createDesktopIdentityStore } from "../../src/storage/identityStore.js";
import { createSecurePeerStore, validateDocument } from "../../src/storage/securePeerStore.js";
import { peerRecord } from "../support/peerRecord.js";
import { accountStore, plainStore } from "../support/secretStore.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

const open = (secretStore = plainStore) => createSecurePeerStore({ secretStore, userData: folder.path });
const corrupt = { code: "SECURE_PEER_STORE_CORRUPT" };
/**
 * The index fills one digit of the id and the whole fingerprint, so the devices differ in both. 22
 * characters and `==` are Base64 for 16 bytes.
 */
const peers = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    peerRecord({ deviceId: `phone-000000000${index}`, fingerprintBase64: `${String(index).repeat(22)}==` }),
  );

test("paired devices come back as they were saved, without repeated addresses", async () => {
  // Other saved state doesn't turn a missing peer file into an error, as it does for the identity:
  // it means that nothing is paired.
  await writeFile(join(folder.path, "relay-state.json"), "{}");
  expect(await open().load()).toEqual({ schemaVersion: 2, peers: [] });
  const [url] = peerRecord().lanUrls as [string];
  // Four is the largest number accepted; the next test has five refused.
  const [first, ...others] = peers(4);
  const secret = { listenerRemovalSecret: "r".repeat(43) };
  // The same address goes in twice and must come back once. The removal secret is optional and
  // only the first device has it.
  await open().save({ schemaVersion: 2, peers: [{ ...first!, ...secret, lanUrls: [url, url] }, ...others] });
  const document = await open().load();
  expect(document).toEqual({ schemaVersion: 2, peers: [{ ...first, ...secret }, ...others] });
  // The freeze reaches down to the address lists, so a caller can't alter a loaded document in
  // place.
  expect(Object.isFrozen(document.peers[0]!.lanUrls)).toBe(true);
});

test("a list of paired devices that breaks a rule is refused whole and never written", async () => {
  await open().save({ schemaVersion: 2, peers: peers(1) });
  // The first pair shares its fingerprint, the second its device id; either is enough to refuse
  // the list.
  const twins = [
    [peerRecord(), peerRecord({ deviceId: "phone-0000000002" })],
    [peerRecord(), peerRecord({ fingerprintBase64: `${"B".repeat(22)}==` })],
  ];
  for (const refused of [peers(5), ...twins])
    await expect(open().save({ schemaVersion: 2, peers: refused })).rejects.toMatchObject(corrupt);
  // After all the refusals the list saved first is still what loads.
  expect((await open().load()).peers).toEqual(peers(1));

  // The last text is well-formed JSON with valid records, so it fails for the number of devices
  // alone.
  for (const text of ["", "{", "null", JSON.stringify({ schemaVersion: 2, peers: peers(5) })]) {
    await writeFile(join(folder.path, SECURE_PEER_FILE_NAME), text);
    await expect(open().load()).rejects.toMatchObject(corrupt);
  }
});

describe("a record is refused", () => {
  const lan = (...lanUrls: string[]) => ({ lanUrls });
  test.each<[string, object]>([
    ["with an unknown key", { name: "phone" }],
    ["with an empty removal secret", { listenerRemovalSecret: "" }],
    ["with a negative epoch", { groupEpoch: -1 }],
    ["with a fraction as epoch", { groupEpoch: 1.5 }],
    ["without a time", { createdAt: 0 }],
    ["with an unpadded fingerprint", { fingerprintBase64: "A".repeat(22) }],
    ["with nine addresses", lan(...Array(9).fill("ws://10.0.0.1/sync/v2"))],
    ["with another scheme", lan("wss://192.168.1.5/sync/v2")],
    ["with a query", lan("ws://192.168.1.5/sync/v2?a")],
    ["with a loopback address", lan("ws://127.0.0.1/sync/v2")],
    ["with a public address", lan("ws://172.32.0.1/sync/v2")],
  ])("%s", (_name, change) => {
    const document = (record: object) => ({ schemaVersion: 2, peers: [record] });
    expect(() => validateDocument(document({ ...peerRecord(), ...change }))).toThrow(
      "The secure peer store is malformed.",
    );
    // Near neighbours of the refused addresses must pass: a local IPv6 address with a port, one in
    // the last private 172 block, and `10.lan`, a host name that merely starts like an address.
    const addresses = lan("ws://[fd00::1]:8787/sync/v2", "ws://172.31.0.1/sync/v2", "ws://10.lan/sync/v2");
    expect(validateDocument(document({ ...peerRecord(), ...addresses })).peers).toHaveLength(1);
  });
});

test("a copied data folder is unreadable for another account", async () => {
  const userData = join(folder.path, "original");
  // Each call of `accountStore()` without a key plays an account of its own.
  const mine = { secretStore: accountStore(), userData };
  const identity = await createDesktopIdentityStore(mine).getOrCreate();
  await createCryptoIdentityStore(mine).save(Buffer.alloc(32, 7));
  await createSecurePeerStore(mine).save({ schemaVersion: 2, peers: peers(2) });

  const copy = join(folder.path, "copy");
  await cp(userData, copy, { recursive: true });
  const theirs = { secretStore: accountStore(), userData: copy };
  await expect(createDesktopIdentityStore(theirs).getOrCreate()).rejects.toMatchObject({
    code: "IDENTITY_CORRUPT",
  });
  await expect(createCryptoIdentityStore(theirs).load()).rejects.toMatchObject({
    code: "CRYPTO_IDENTITY_CORRUPT",
  });
  await expect(createSecurePeerStore(theirs).load()).rejects.toMatchObject(corrupt);
  // With the first account's store the same copy opens, so the failures above come from the key
  // and not from copying.
  expect(await createDesktopIdentityStore({ ...mine, userData: copy }).getOrCreate()).toEqual(identity);
});
