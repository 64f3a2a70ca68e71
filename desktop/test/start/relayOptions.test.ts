/*
 * Tests how the desktop sets up its relay: what a packaged and an unpackaged build listen on and
 * allow, when group sync is switched on, what a window's local connection profile holds, and which
 * configured cloud addresses are accepted. `optionsOf` builds complete options around a fresh
 * profile and spreads `changes` last, so a test overrides just what it is about. The cloud
 * configuration goes through a real file, because its loader takes a path.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { assertSecureReconnectProfile, type VantorelNativeCrypto } from "@vantorel/protocol/v2";
import { validateAdvertisedRelayUrl } from "@vantorel/relay";
import { temporaryFolder } from "@vantorel/testing";
import { expect, test } from "vitest";
import { loadCloudRelayPublicConfig } from "../../src/start/cloudRelayPublicConfig.js";
import { createLocalSecureProfile } from "../../src/start/localSecureProfile.js";
import { createRelayOptions } from "../../src/start/relayOptions.js";
import type { MeshJournal } from "../../src/storage/meshJournal.js";

const credential = "c".repeat(43);
const createProfile = (deviceCredential = credential) =>
  createLocalSecureProfile(deviceCredential, new Uint8Array(16).fill(7), 9000);
const optionsOf = (packaged: boolean, changes = {}) =>
  createRelayOptions({
    packaged,
    userData: "/data",
    port: 9000,
    cloudRelayUrl: "wss://cloud.example/v2/connect",
    lanUrls: [],
    native: {} as VantorelNativeCrypto,
    deviceCredential: credential,
    localProfile: createProfile(),
    loadPeers: async () => [],
    savePeers: async () => {},
    environment: {},
    ...changes,
  });

test("only a packaged build is open to the network, and speaks nothing but the secure protocol there", () => {
  expect(optionsOf(true)).toMatchObject({
    listenHost: "0.0.0.0",
    transportPolicy: { deployment: "release", allowLegacyV1: false },
    disableLanDiscovery: true,
  });
  expect(optionsOf(false)).toMatchObject({ listenHost: "127.0.0.1", disableLanDiscovery: false });
  // Both addresses must pass the relay's own validation under the policy made along with them, and
  // come back unchanged, so they have to be in normal form already.
  for (const { publicRelayUrl, stableRelayUrl, transportPolicy } of [optionsOf(true), optionsOf(false)])
    for (const url of [publicRelayUrl, stableRelayUrl])
      expect(validateAdvertisedRelayUrl(url!, transportPolicy!)).toBe(url);
});

test("the relay joins a group once there is a journal for it", () => {
  expect(optionsOf(true).groupSync).toBeUndefined();
  const meshJournal = { loadJournal: async () => null } as unknown as MeshJournal<unknown>;
  // Spreading the journal here compares `loadJournal` by reference: the journal's own function has
  // to arrive in the options.
  expect(optionsOf(true, { meshJournal }).groupSync).toMatchObject({
    ...meshJournal,
    localDeviceCredential: credential,
    stateFile: "/data/group-sync-v1.json",
  });
});

test("windows get a session of their own at each start, under an id that doesn't give the credential away", () => {
  const [first, second] = [createProfile(), createProfile()];
  // Credentials of 43 and of 256 characters must both give a profile that the protocol accepts.
  for (const profile of [first, createProfile("c".repeat(256))])
    assertSecureReconnectProfile({ ...profile, roomCode: "123456" });
  expect(first.relayUrl).toBe("ws://127.0.0.1:9000/sync/v2");
  // Credential, bytes and port are the same for both profiles, so the device id is too; the
  // session id and the admission must differ all the same.
  expect(first.remoteDeviceId).toBe(second.remoteDeviceId);
  expect(first.remoteDeviceId).not.toContain(credential);
  expect(first.sessionId).not.toBe(second.sessionId);
  expect(first.relayAdmission.access).not.toBe(second.relayAdmission.access);
});

test("the cloud relay of a build must be an encrypted address without any extras", async () => {
  const folder = await temporaryFolder();
  const file = join(folder.path, "config.json");
  const load = (config: unknown) => {
    writeFileSync(file, JSON.stringify(config));
    return loadCloudRelayPublicConfig(file).cloudRelayUrl;
  };
  // Nothing has been written yet: a missing file gives an empty configuration, not an error.
  expect(loadCloudRelayPublicConfig(file)).toEqual({});
  // The address is normalized: the host becomes lower case, and 443 goes as the default port of
  // wss.
  expect(load({ cloudRelayUrl: "wss://Cloud.example:443/v2/connect" })).toBe(
    "wss://cloud.example/v2/connect",
  );
  // Some of these would get through a lenient URL parser, which strips a leading space and reports
  // a bare `?` as an empty query.
  const refused = [
    "ws://cloud.example/v2/connect",
    "wss://cloud.example/v2/connect?",
    "wss://cloud.example/v2/connect#a",
    "wss://user@cloud.example/v2/connect",
    "wss://cloud.example/v2/connect/",
    " wss://cloud.example/v2/connect",
    5,
  ];
  for (const cloudRelayUrl of refused) expect(load({ cloudRelayUrl })).toBeUndefined();
  // One unknown key is enough to drop a valid address.
  expect(load({ cloudRelayUrl: "wss://cloud.example/v2/connect", more: 1 })).toBeUndefined();
  expect(load(null)).toBeUndefined();
  await folder.remove();
});
