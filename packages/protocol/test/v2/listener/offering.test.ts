/*
 * Covers what a listener offers and how long it stands by it: which options and known peers it
 * accepts, which addresses its link lists, how it copes with an absent or silent relay, and how it
 * treats strangers in the local network. Most tests start the host with a few changed options and
 * let computers join through the shared place. The local network tests use bare WebSockets
 * instead, so that they can stay silent or send nonsense. The last one retires a listener whose
 * connection is in use.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { createCloudRelay } from "@vantorel/cloud-relay";
import type { SecurePairingListenerOptions } from "@vantorel/protocol/v2";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { WebSocket } from "ws";
import { groupPairingLanProtocols } from "../../../src/v2/transport/groupLan.js";
import { createRawSocket } from "../support/caller.js";
import { startPlace } from "./support/desktops.js";

let place: Awaited<ReturnType<typeof startPlace>>;
beforeEach(async () => {
  place = await startPlace();
});
afterEach(() => place.close());

/**
 * Each of these private IPv6 addresses takes 56 characters, long enough for the link to run out of
 * room.
 */
const lanUrl = (host: number) => `ws://[fd12:3456:789a:1111:2222:3333:4444:${host}]:8787/sync/v2`;

describe("an invitation", () => {
  test("lists as many addresses as its link has room for", async () => {
    const { host } = place;
    // The public name must be left out and the doubled address listed once.
    const lanUrls = ["ws://example.org/sync/v2", ...[1, 1, 2, 3, 4, 5, 6, 7, 8, 9].map(lanUrl)];
    const { invitation, pairingUrl } = await host.host({ lanUrls });
    const { length } = invitation.lanUrls;
    // Leaves the exact number open but not the choice: the list has to be the first addresses in
    // their order, without gaps, and at most eight.
    expect(invitation.lanUrls).toEqual([1, 2, 3, 4, 5, 6, 7, 8].slice(0, length).map(lanUrl));
    expect(length).toBeGreaterThan(2);
    expect(pairingUrl.length).toBeLessThanOrEqual(1024);
  });

  test.each<[string, Partial<SecurePairingListenerOptions>]>([
    ["invalid_secure_listener_identity", { localDeviceId: "short" }],
    ["invalid_secure_listener_identity", { roomCode: "12345" }],
    ["invalid_secure_listener_endpoint", { relayUrl: "ws://10.0.0.1/v2/connect" }],
    ["invalid_secure_listener_endpoint", { relayUrl: "wss://relay.example/sync" }],
    ["invalid_secure_listener_endpoint", { relayUrl: "wss://relay.example/v2/connect#here" }],
    ["invalid_secure_listener_limits", { maxAttempts: 6 }],
    ["invalid_secure_listener_limits", { handshakeTimeoutMs: 0 }],
    ["invalid_secure_listener_limits", { invitationTtlMs: 1.5 }],
    ["invalid_secure_listener_code", { pairingCode: "12345" }],
  ])("is refused with %s: %o", async (code, options) => {
    await expect(place.host.host(options)).rejects.toThrow(code);
  });

  test("isn't made for a desktop that knows computers of another one", async () => {
    const { host } = place;
    await host.host();
    await place.joinByLink(await place.switchOn(), "desktop-second").happened(1);
    const [enrollment] = host.enrolled;
    const { profile } = enrollment!;
    // Each entry spoils one field of a real enrollment: the peer has the host's own id, the host's
    // own key, another relay or another admission.
    const wrong = [
      { remoteDeviceId: "desktop-host-0000" },
      { remoteFingerprintBase64: host.device.fingerprintBase64 },
      { relayUrl: "wss://relay.example/v2/connect" },
      { relayAdmission: { ...profile.relayAdmission, peer: "x".repeat(22) } },
    ].map((change) => [{ ...enrollment!, profile: { ...profile, ...change } }]);
    // The last list names the same valid peer twice, which is refused as well.
    for (const enrolledPeers of [...wrong, [enrollment!, enrollment!]])
      await expect(host.host({ enrolledPeers })).rejects.toThrow("invalid_secure_listener_enrollment");
    const nobody = { ...enrollment!, profile: { ...profile, remoteFingerprintBase64: "" } };
    await expect(host.host({ enrolledPeers: [nobody] })).rejects.toThrow("Invalid secure reconnect profile.");
  });
});

describe("while the cloud relay is away", () => {
  test("nobody is invited without a local network, and nothing stays open", async () => {
    await place.cloud.close();
    // Neither a relay nor a local address is left by which anyone could reach the host, so the
    // start fails as a whole.
    await expect(place.host.host()).rejects.toThrow("secure_listener_open_failed");
  });

  test("a computer joins in the local network, and by the digits once it is back", async () => {
    const { host, cloud } = place;
    await cloud.close();
    await host.host({ lanUrls: [host.lanUrl] });
    // It takes the same port because the host goes on dialling the URL that it was started with.
    const again = await createCloudRelay({ port: Number(new URL(cloud.url).port) });
    try {
      const caller = place.joinByCode(await place.switchOn(), "desktop-third");
      expect(await caller.happened(1)).toEqual(["open cloud"]);
    } finally {
      await again.close();
    }
  });

  test("one that never answers holds up no link for the local network", async () => {
    const silent = createServer().listen(0, "127.0.0.1");
    // Takes the upgrade request and never replies, so that a dial to this relay neither opens nor
    // fails.
    silent.on("upgrade", () => {});
    await once(silent, "listening");
    const relayUrl = `ws://127.0.0.1:${(silent.address() as AddressInfo).port}/v2/connect`;
    const { host } = place;
    await host.host({ relayUrl, lanUrls: [host.lanUrl] });
    // The caller is given the silent relay too, so neither side may wait for it before using the
    // local network.
    const caller = place.joinByLink(await place.switchOn(), "desktop-second", {}, relayUrl);
    expect(await caller.happened(1)).toEqual(["open lan"]);
    silent.closeAllConnections();
    silent.close();
  });

  test("it is looked for ever less often", async () => {
    const { host, cloud } = place;
    const dialled: string[] = [];
    await host.host({
      createRawSocket(url, protocols) {
        dialled.push(url);
        return createRawSocket(url, protocols);
      },
    });
    await cloud.close();
    await new Promise((resolve) => setTimeout(resolve, 2000));
    // Two sockets at first; then each again after 250, 500 and 1000 ms.
    expect(dialled.length).toBeLessThanOrEqual(8);
    expect(dialled.length).toBeGreaterThanOrEqual(6);
  });
});

describe("in the local network", () => {
  const call = (invitationId: string) =>
    new WebSocket(place.host.lanUrl, groupPairingLanProtocols(invitationId));
  const closing = async (socket: WebSocket) => {
    // The event's arguments arrive as an array. The reason is a buffer, which the template turns
    // into text.
    const [code, reason] = (await once(socket, "close")) as [number, Buffer];
    return `${code} ${reason}`;
  };

  test("who says nothing is sent away, and has cost no attempt; nonsense costs one", async () => {
    const { host } = place;
    const { invitation } = await host.host({
      lanUrls: [host.lanUrl],
      handshakeTimeoutMs: 200,
      maxAttempts: 2,
    });
    const silent = [1, 2, 3].map(() => call(invitation.invitationId));
    // Sorted, as the three may close in any order.
    expect((await Promise.all(silent.map(closing))).sort()).toEqual([
      "1000 Secure listener stopped",
      "1000 Secure listener stopped",
      "4403 Secure handshake failed",
    ]);
    // Three silent callers, more than the two attempts allowed, have used up none of them.
    expect(host.listener.remainingAttempts).toBe(2);
    const babbling = call(invitation.invitationId);
    babbling.on("open", () => babbling.send("hello"));
    // The frame is refused as soon as it is read and not when the 200 ms are over, as the
    // different reason shows.
    expect(await closing(babbling)).toBe("4403 Invalid secure frame");
    expect(host.listener.remainingAttempts).toBe(1);
  });

  test("an invitation without addresses, or another one, isn't served", async () => {
    const { invitation } = await place.host.host();
    // The first id is the right one and is turned away all the same, because this invitation was
    // made without local addresses.
    for (const id of [invitation.invitationId, `group_${"x".repeat(43)}`])
      expect(await closing(call(id))).toBe("4403 Secure handshake failed");
  });
});

test("a retired listener keeps the connections that it is told to, and no longer than a handshake may take", async () => {
  const { host } = place;
  await host.host({ handshakeTimeoutMs: 1000 });
  const caller = place.joinByLink(await place.switchOn(), "desktop-second");
  await caller.happened(1);
  const [connection] = host.connections;
  const { listener } = host;
  // The listed connection outlives the listener for now: the message below must still get through.
  listener.retire([connection!]);
  caller.socket.send('"still here"');
  await expect.poll(() => host.received).toEqual(["still here"]);
  expect(connection!.isOpen).toBe(true);
  // The handshake timeout of 1000 ms also limits how long a kept connection lives on; polling for
  // 2000 leaves a margin.
  await expect.poll(() => connection!.isOpen, { timeout: 2000 }).toBe(false);
});
