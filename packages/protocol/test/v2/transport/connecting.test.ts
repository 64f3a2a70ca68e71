/*
 * Connects whole devices through a real cloud relay and a local host, and checks which route wins,
 * what is saved and what the user is told. A scanned invitation or a six-digit code yields a
 * profile, and that profile is what later reconnects start from. Members of a group instead meet
 * as equals, each with a profile that names the other. Each test gets its own relay, devices,
 * approval and host, and judges the outcome by the caller's events in order.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { type CloudRelay, createCloudRelay } from "@vantorel/cloud-relay";
import {
  ManualPairingApproval,
  type ManualPairingRequest,
  type RawSocket,
  type SecureReconnectProfile,
  type SecureRouteDiagnostic,
  secureRelayPeerFromFingerprint,
} from "@vantorel/protocol/v2";
import { startTestDevice, type TestDevice } from "@vantorel/testing/nativeCrypto";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { WebSocketServer } from "ws";
import { Caller, createRawSocket } from "../support/caller.js";
import { CODE, DESKTOP_ID, PHONE_ID, TestHost } from "../support/host.js";

let relay: CloudRelay;
let desktop: TestDevice;
let phone: TestDevice;
let host: TestHost;
let approval: ManualPairingApproval;
let shown: (request: ManualPairingRequest | null) => void;

beforeEach(async () => {
  // The relay comes first because the host needs its address; port 0 lets the system choose one.
  relay = await createCloudRelay({ port: 0 });
  [desktop, phone] = await Promise.all([startTestDevice(), startTestDevice()]);
  shown = () => {};
  // The arrow looks up `shown` at each request, so a test can replace it later. Passing `shown`
  // itself would tie the approval to the empty function for good.
  approval = new ManualPairingApproval((request) => shown(request));
  host = await TestHost.start(desktop, relay.url, approval);
});
afterEach(async () => {
  vi.useRealTimers();
  host.close();
  await relay.close();
  desktop.close();
  phone.close();
});

/**
 * A function, because the host and the relay don't exist until `beforeEach` has run.
 */
const pairingTarget = () =>
  ({ mode: "pairing", invitation: host.invitation, localDeviceId: PHONE_ID, relayUrl: relay.url }) as const;

/** Pairs the phone by invitation and returns what it keeps. */
async function pair(): Promise<SecureReconnectProfile> {
  const caller = new Caller(phone, pairingTarget());
  expect(await caller.happened(1)).toEqual(["open lan"]);
  caller.socket.close();
  // The profile is saved exactly once, and it is there by the time the socket has opened.
  expect(caller.saved).toHaveLength(1);
  return caller.saved[0]!;
}

describe("a scanned invitation", () => {
  test("leads to the desktop, and what it leaves leads back, over the LAN or else the cloud", async () => {
    const profile = await pair();
    // The first round has the desktop's real LAN addresses. The second has one where nobody
    // listens, so only the cloud is left.
    for (const [lanUrls, kind] of [
      [profile.lanUrls, "lan"],
      [["ws://127.0.0.1:1/sync/v2"], "cloud"],
    ] as const) {
      // The host waits at the relay in both rounds, so the first one shows that the LAN wins
      // although the cloud could be reached.
      await host.listen(profile.relayAdmission);
      const caller = new Caller(phone, { mode: "reconnect", profile: { ...profile, lanUrls } });
      await caller.happened(1);
      // A character outside ASCII, a text of 200,002 characters with its quotes, and an array with
      // null must all come back unchanged.
      const texts = ['{"text":"📌"}', JSON.stringify("x".repeat(200_000)), "[1,null]"];
      for (const text of texts) caller.socket.send(text);
      // One open and three echoes make four events; the close is the fifth, at index 4.
      expect(await caller.happened(4)).toEqual([`open ${kind}`, ...texts]);
      caller.socket.close(4000, "Enough");
      expect((await caller.happened(5))[4]).toBe("close 4000 Enough");
    }
  });

  test("pairs through the cloud when the desktop is in another network", async () => {
    await host.listenForInvitation();
    const target = pairingTarget();
    // Without LAN addresses the relay is the only route left.
    const invitation = { ...target.invitation, lanUrls: [] };
    const caller = new Caller(phone, { ...target, invitation });
    expect(await caller.happened(1)).toEqual(["open cloud"]);
    expect(caller.saved).toHaveLength(1);
  });

  test("opens no route once it has expired", async () => {
    const target = pairingTarget();
    const caller = new Caller(phone, {
      ...target,
      invitation: { ...target.invitation, expiresAt: Date.now() },
    });
    expect(await caller.happened(2)).toEqual([
      "error Invalid or expired pairing invitation.",
      "close 4403 Secure transport failed",
    ]);
    expect(caller.dialled).toEqual([]);
  });

  test("is refused by a desktop with another secret", async () => {
    const target = pairingTarget();
    const invitation = { ...target.invitation, qrSecret: "x".repeat(43) };
    // The relay address leads nowhere, so the cloud can't stand in for the LAN route that is
    // refused.
    const caller = new Caller(phone, { ...target, invitation, relayUrl: "ws://127.0.0.1:1/v2/connect" });
    expect((await caller.happened(1))[0]).toMatch(/^error secure_transport_all_routes_failed: /);
    expect(caller.saved).toEqual([]);
  });
});

describe("a known desktop", () => {
  test("that answers in the LAN in time is never looked for in the cloud", async () => {
    const profile = await pair();
    // With faked timers the 400 ms below pass at once. A cloud attempt still waiting on a timer
    // would then show up in `dialled`.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const caller = new Caller(phone, { mode: "reconnect", profile });
    expect(await caller.happened(1)).toEqual(["open lan"]);
    await vi.advanceTimersByTimeAsync(400);
    expect(caller.dialled).toEqual([host.lanUrl]);
  });

  test("that is silent in the LAN is reached through the cloud, and the silent route is given up", async () => {
    const profile = await pair();
    await host.listen(profile.relayAdmission);
    // The LAN connection is accepted but stays unanswered, so the caller has to start the cloud
    // route while the first is still pending.
    host.isSilentInLan = true;
    const phases: string[] = [];
    // `void` discards the number that `push` returns.
    const onRouteDiagnostic = ({ candidateId, phase }: SecureRouteDiagnostic) =>
      void phases.push(`${candidateId} ${phase}`);
    const caller = new Caller(phone, { mode: "reconnect", profile }, { onRouteDiagnostic });
    expect(await caller.happened(1)).toEqual(["open cloud"]);
    expect(phases).toEqual([
      "lan_0 attempt",
      "cloud_relay attempt",
      "cloud_relay authenticated",
      "cloud_relay selected",
    ]);
    // The LAN route isn't reported as failed until the cloud is selected, so the test has to wait
    // for this last phase.
    await expect.poll(() => phases.at(-1)).toBe("lan_0 failed");
  });

  test("tells its new addresses, which are saved before the socket opens", async () => {
    const profile = await pair();
    host.addresses = { relayUrl: "wss://relay.example/v2/connect", lanUrls: ["ws://10.0.0.9/sync/v2"] };
    const caller = new Caller(phone, { mode: "reconnect", profile });
    await caller.happened(1);
    // Only the two address fields change; the rest of the old profile stays. Reading `saved` right
    // after the first event shows that the save came before the open.
    expect(caller.saved).toEqual([{ ...profile, ...host.addresses }]);
  });

  test("that refuses this device is told apart from one that is away", async () => {
    // The relay address is dead in both cases. With the LAN addresses kept, the desktop is reached
    // and refuses; with none, there is no route at all, and the error differs.
    const profile = { ...(await pair()), relayUrl: "ws://127.0.0.1:1/sync/v2" };
    host.refuses = true;
    const refused = new Caller(phone, { mode: "reconnect", profile });
    expect((await refused.happened(1))[0]).toBe("error secure_reconnect_rejected");
    const away = new Caller(phone, { mode: "reconnect", profile: { ...profile, lanUrls: [] } });
    expect((await away.happened(1))[0]).toBe(
      "error secure_transport_all_routes_failed: secure_transport_unavailable",
    );
  });
});

describe("a six-digit code", () => {
  async function enterCode(deviceName?: string) {
    await host.listenForCode();
    // Collects the attempt's id while the request is pending, and null once it no longer is.
    const waits: (string | null)[] = [];
    const target = {
      mode: "manual-pairing",
      pairingCode: CODE,
      localDeviceId: PHONE_ID,
      relayUrl: relay.url,
    };
    // Without a name the key is left out altogether. The cast is needed because `mode` has widened
    // to a plain string in `target`.
    const caller = new Caller(phone, { ...target, ...(deviceName && { deviceName }) } as never, {
      onManualPairingPending: (request) => waits.push(request?.attemptId ?? null),
    });
    return { caller, waits };
  }

  test("waits until the desktop's user says yes", async () => {
    // Must be set before the code is entered, or the request would go to the empty function. The
    // callback also receives null, which is skipped.
    const asked = new Promise<ManualPairingRequest>((resolve) => {
      shown = (request) => request && resolve(request);
    });
    const { caller, waits } = await enterCode(" Ana's phone ");
    const { attemptId, deviceName } = await asked;
    expect(deviceName).toBe("Ana's phone");
    // The desktop may show the request before the phone hears that it is pending, so this is
    // polled.
    await expect.poll(() => waits).toEqual(["attempt"]);
    // Until the user decides, the caller reports neither an open nor an error.
    expect(caller.events).toEqual([]);
    approval.decide(attemptId, true);
    expect(await caller.happened(1)).toEqual(["open cloud"]);
    // Approval saves one profile and ends the pending state, which the final null shows.
    expect([caller.saved.length, waits.at(-1)]).toEqual([1, null]);
    caller.socket.send('"paired"');
    expect((await caller.happened(2))[1]).toBe('"paired"');
  });

  // The answers are functions because `approval` is still unset when the table is built.
  // `constructor` is a name that plain objects inherit, so a careless lookup of the sentence would
  // find something; it must end as "cancelled".
  test.each<[string, () => void, string]>([
    ["no", () => approval.decide("attempt", false), "The connection request was declined."],
    ["nothing", () => approval.finish("attempt", "expired"), "The connection request expired."],
    ["something else", () => approval.cancel(), "The connection request was cancelled."],
    [
      "what no version says",
      () => approval.finish("attempt", "constructor" as never),
      "The connection request was cancelled.",
    ],
  ])("fails with a sentence for the user when the other says %s", async (_, answer, sentence) => {
    // The timeout lets the callback that shows the request return before the request is answered.
    shown = (request) => request && setTimeout(answer);
    const { caller, waits } = await enterCode();
    expect((await caller.happened(2))[0]).toBe(`error ${sentence} Enter the new code to try again.`);
    expect(caller.saved).toEqual([]);
    expect(waits.at(-1)).toBeNull();
  });

  test("runs out at the caller's end as well", async () => {
    // Nobody answers at the desktop, so the caller's own count of 50 ms has to end the attempt.
    host.pending = { remainingMs: 50 };
    const { caller } = await enterCode();
    expect((await caller.happened(1))[0]).toMatch(/^error The connection request expired\./);
  });

  // Zero time, one millisecond more than a minute and an id with a dot are each refused as a sign
  // of another version, not as an expired request.
  test.each([{ remainingMs: 0 }, { remainingMs: 60_001 }, { attemptId: "a.b" }])(
    "asks for an update when the other end speaks otherwise: %j",
    async (change) => {
      host.pending = change;
      const { caller } = await enterCode();
      expect((await caller.happened(1))[0]).toMatch(/^error Update Vantorel on both devices/);
    },
  );

  test("asks for an update when the other end knows no such pairing", async () => {
    host.refuses = true;
    const { caller } = await enterCode();
    expect((await caller.happened(1))[0]).toMatch(/^error Update Vantorel on both devices/);
  });
});

describe("two members of a group", () => {
  const session = "s".repeat(43);
  // The remote fingerprint is the other member's, while the relay's `peer` is derived from the
  // member's own. Mixing up the two devices gives a profile that isn't theirs. Both members share
  // one session.
  const profileOf = (local: string, device: TestDevice, remote: string, peer: TestDevice) => ({
    version: 2 as const,
    roomCode: "123456",
    localDeviceId: local,
    remoteDeviceId: remote,
    remoteFingerprintBase64: peer.fingerprintBase64,
    sessionId: session,
    groupEpoch: 3,
    relayUrl: relay.url,
    relayAdmission: {
      session,
      access: session,
      peer: secureRelayPeerFromFingerprint(device.fingerprintBase64),
    },
    lanUrls: [] as string[],
  });
  const first = () => profileOf(DESKTOP_ID, desktop, PHONE_ID, phone);
  const second = () => profileOf(PHONE_ID, phone, DESKTOP_ID, desktop);

  // Both sides must be open before either sends. The messages cross, so each one has to arrive at
  // the other end.
  async function expectToTalk(one: Caller, two: Caller, kind: string): Promise<void> {
    await Promise.all([one.happened(1), two.happened(1)]);
    one.socket.send('"to two"');
    two.socket.send('"to one"');
    expect([(await one.happened(2))[1], (await two.happened(2))[1]]).toEqual(['"to one"', '"to two"']);
    expect(one.events[0]).toBe(`open ${kind}`);
  }

  test("meet in the cloud, whoever comes first", async () => {
    for (const order of [0, 1]) {
      const open = [
        (options = {}) => new Caller(desktop, { mode: "peer", profile: first() }, options),
        (options = {}) => new Caller(phone, { mode: "peer", profile: second() }, options),
      ];
      let early!: Caller;
      // Resolves once the early member's transport is open, so the late one starts only after
      // that; the order doesn't depend on timing.
      await new Promise<void>((onTransportOpen) => {
        early = open[order]!({ onTransportOpen });
      });
      const late = open[1 - order]!();
      await expectToTalk(early, late, "cloud");
      early.socket.close();
      // Open, message and close make three events. Waiting for the close keeps the late member out
      // of the next round, which uses the same session.
      await late.happened(3);
    }
  });

  test.each([0, 1])("meet in the LAN, whoever dials: %i", async (dialler) => {
    const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
    await once(server, "listening");
    const lanUrls = [`ws://127.0.0.1:${(server.address() as AddressInfo).port}/sync/v2`];
    const members = [
      { device: desktop, profile: first() },
      { device: phone, profile: second() },
    ];
    // The first member dials and the second is called; the reversed list swaps the roles.
    const [caller, called] = dialler === 0 ? members : members.toReversed();
    // Listens before anyone dials, so that the connection can't be missed.
    const arrival = once(server, "connection");
    const one = new Caller(
      caller!.device,
      { mode: "peer", profile: { ...caller!.profile, lanUrls } },
      { peerLanOnly: true },
    );
    const [acceptedPeerSocket, request] = await arrival;
    // The session travels in the subprotocol header, beside the name of the protocol.
    expect(request.headers["sec-websocket-protocol"]).toBe(`vantorel.group-lan.v2,session.${session}`);
    // The called member dials nothing itself: it is handed the socket that the server accepted.
    const two = new Caller(
      called!.device,
      { mode: "peer", profile: called!.profile },
      { acceptedPeerSocket, peerLanOnly: true },
    );
    await expectToTalk(one, two, "lan");
    two.socket.close();
    // The reason is empty, so the event ends with a space.
    expect((await one.happened(3))[2]).toBe("close 1000 ");
    server.close();
  });

  test("notice a line that breaks while the answering end seals its last step", async () => {
    let line: RawSocket;
    const native = {
      ...phone.native,
      // Cuts the line in the middle of a seal. It waits for the close event before it seals, so
      // the result comes when the line is already gone.
      channelSeal: async (handle: string, plaintext: Uint8Array) => {
        const closed = new Promise((resolve) => line.addEventListener("close", resolve));
        line.close(4001, "Room reset");
        await closed;
        return phone.native.channelSeal(handle, plaintext);
      },
    };
    const options = {
      native,
      // Keeps the raw socket in `line`, which `channelSeal` needs in order to close it.
      createRawSocket: (url: string, protocols?: string[]) => (line = createRawSocket(url, protocols)),
    };
    const answering = new Caller(phone, { mode: "peer", profile: second() }, options);
    new Caller(desktop, { mode: "peer", profile: first() });
    // The close keeps the code of the line and is the only event: no open before it and no error.
    expect(await answering.happened(1)).toEqual(["close 4001 Room reset"]);
  });

  test("hear of the close alone when the other leaves before the answering end is open", async () => {
    let leave: () => void;
    const left = new Promise<void>((resolve) => (leave = resolve));
    const native = {
      ...phone.native,
      // Holds back every record until the line has closed, so the other member can connect, speak
      // and leave while this end is still not open.
      channelOpen: async (handle: string, record: Uint8Array) => {
        await left;
        return phone.native.channelOpen(handle, record);
      },
    };
    const options = {
      native,
      createRawSocket: (url: string, protocols?: string[]) => {
        const line = createRawSocket(url, protocols);
        // Attached as soon as the line exists, so the close that releases the held records is
        // always noticed.
        line.addEventListener("close", leave);
        return line;
      },
    };
    const answering = new Caller(phone, { mode: "peer", profile: second() }, options);
    const calling = new Caller(desktop, { mode: "peer", profile: first() });
    await calling.happened(1);
    calling.socket.send('"hello"');
    // The message must be on its way before the close, or there would be nothing for the answering
    // end to leave out.
    await calling.socket.flush();
    calling.socket.close(4000, "Goodbye");
    // Neither an open nor the "hello" is reported, since the line had closed before this end was
    // ready.
    expect(await answering.happened(1)).toEqual(["close 4000 Goodbye"]);
  });

  test("refuse a profile that isn't theirs, and an address that isn't literal", async () => {
    // This profile belongs to the desktop, and its relay `peer` comes from the desktop's
    // fingerprint, so the phone may not use it.
    const foreign = new Caller(phone, { mode: "peer", profile: first() });
    expect((await foreign.happened(1))[0]).toBe("error secure_peer_profile_mismatch");
    // `localhost` is a name and not an IP address. With `peerLanOnly` there is no cloud to fall
    // back on, so no route remains.
    const profile = { ...first(), lanUrls: ["ws://localhost:1/sync/v2"] };
    const named = new Caller(desktop, { mode: "peer", profile }, { peerLanOnly: true });
    expect((await named.happened(1))[0]).toBe("error secure_transport_unavailable");
  });
});
