import { inspect } from "node:util";
import type { PhoneMemory } from "@vantorel/phone";
import {
  buildSecurePairingInvitationUrl,
  parseSecurePairingInvitationUrl,
  type SecurePeerRecord,
} from "@vantorel/protocol/v2";
import { afterEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { hello, TestClient } from "../support/relay.js";
import { startPhoneTest } from "./support/phones.js";

type PhoneTest = Awaited<ReturnType<typeof startPhoneTest>>;

let place: PhoneTest;
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await place.close();
});

/** The link with a secret that somebody has guessed. */
const withWrongSecret = (link: string) =>
  buildSecurePairingInvitationUrl({
    ...parseSecurePairingInvitationUrl(link)!,
    qrSecret: "x".repeat(43),
  });

test("a refused phone is told so, its digits are worth nothing any more, and new ones let it in", async () => {
  place = await startPhoneTest();
  const { window, switchOn, pairedDeviceIds, failures } = place;
  await window.invite("111111");
  const phone = await switchOn();
  const refused = expect(phone.pairByCode("111111")).rejects.toThrow("The connection request was declined.");
  expect(await window.decide(false)).toBe("Phone");
  await refused;
  expect([failures, pairedDeviceIds()]).toEqual([["manual_pairing_declined"], []]);

  const { pairingCode } = await window.client.next("group:manual:code");
  expect(pairingCode).not.toBe("111111");
  const paired = phone.pairByCode(pairingCode);
  await window.decide(true);
  await paired;
  expect(pairedDeviceIds()).toEqual([phone.memory.deviceId]);
});

test("the last attempt is enough for a phone that tries both of its routes", async () => {
  place = await startPhoneTest();
  const { window, switchOn, failures } = place;
  const link = await window.invite("111111");
  const phone = await switchOn();
  const guessing = await place.switchOnNearby();
  for (let count = 0; count < 4; count++)
    await expect(guessing.pairByLink(withWrongSecret(link))).rejects.toThrow();
  expect(failures).toHaveLength(4);
  await phone.pairByLink(link);
});

test("of two links asked for at once, the second works", async () => {
  place = await startPhoneTest();
  const { window, switchOn } = place;
  window.send({ type: "pairing:invite", inviteCode: "111111" });
  const phone = await switchOn();
  await phone.pairByLink(await window.invite("222222"));
});

test("the digits that a window shows go on working when their ten minutes are over", async () => {
  place = await startPhoneTest();
  const { window, switchOn } = place;
  const link = await window.invite("111111");
  const { expiresAt } = parseSecurePairingInvitationUrl(link)!;
  vi.useFakeTimers({ toFake: ["Date"], now: expiresAt - 60_000 });
  await window.invite("111111");
  vi.setSystemTime(expiresAt);
  const paired = (await switchOn()).pairByCode("111111");
  await window.decide(true);
  await paired;
});

test("of two phones with one link, one is paired", async () => {
  place = await startPhoneTest();
  const { window, switchOn, pairedDeviceIds } = place;
  const link = await window.invite("111111");
  const phones = [await switchOn(), await switchOn()];
  const outcomes = await Promise.allSettled(phones.map((phone) => phone.pairByLink(link)));
  const winner = phones[outcomes.findIndex(({ status }) => status === "fulfilled")]!;
  expect(outcomes.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
  expect(pairedDeviceIds()).toEqual([winner.memory.deviceId]);
});

test("a removed phone is told so and stays out, also as a copy that hasn't heard of it", async () => {
  place = await startPhoneTest();
  const { window, switchOn, pairedDeviceIds, failures } = place;
  const phone = await switchOn();
  await phone.pairByLink(await window.invite("111111"));
  const { memory } = phone;
  window.send({ type: "device:remove", targetDeviceId: memory.deviceId });
  await expect.poll(() => phone.status).toBe("removed");
  await expect.poll(pairedDeviceIds).toEqual([]);
  const copy = await switchOn({ memory });
  await expect.poll(() => failures).toContain("unknown_secure_session");
  expect(copy.status).not.toBe("online");
});

test.each<[string, (place: PhoneTest, link: string) => Promise<PhoneMemory | undefined>]>([
  ["by an invitation that it had asked for", async () => undefined],
  ["by a pairing that it had prepared", (place, link) => place.pairAndKill(link)],
])("a removed phone doesn't come back under another name %s", async (_, prepare) => {
  place = await startPhoneTest();
  const { window, switchOn, pairedDeviceIds, failures } = place;
  const phone = await switchOn();
  await phone.pairByLink(await window.invite("111111"));
  const link = await phone.invite("222222");
  const memory = await prepare(place, link);
  window.send({ type: "device:remove", targetDeviceId: phone.memory.deviceId });
  await expect.poll(() => phone.status).toBe("removed");

  await expect.poll(pairedDeviceIds).toEqual([]);
  failures.length = 0;
  const other = memory ? await switchOn({ memory }) : await place.switchOnNearby();
  if (!memory) await expect(other.pairByLink(link)).rejects.toThrow();
  await expect
    .poll(() => failures)
    .toContain(memory ? "unknown_secure_session" : "qr_invitation_unavailable");
  expect(other.status).not.toBe("online");
  // Whom the user lets in comes in as ever.
  await (await switchOn()).pairByLink(await window.invite("333333"));
});

test("a phone that was refused doesn't come in by itself when there is room", async () => {
  place = await startPhoneTest();
  const { window, desktop, switchOn, pairedDeviceIds } = place;
  for (const id of ["two", "three", "four", "five"]) {
    const computer = await TestClient.connect(desktop.port);
    computer.send(hello(id));
    await computer.next("snapshot");
  }
  const phone = await switchOn();
  await expect(phone.pairByLink(await window.invite("111111"))).rejects.toThrow("maximum of 5 devices");
  await expect.poll(pairedDeviceIds).toEqual([]);
  window.send({ type: "device:remove", targetDeviceId: "device-two" });
  await expect.poll(() => phone.status).toBe("removed");
});

const refuseLink = async (place: PhoneTest, link: string) =>
  expect((await place.switchOnNearby()).pairByLink(link)).rejects.toThrow();

test.each<[string, string, (place: PhoneTest, link: string) => Promise<void>, object?]>([
  [
    "with another secret",
    "secure_transport_closed",
    (place, link) => refuseLink(place, withWrongSecret(link)),
  ],
  [
    "by six digits that aren't those on its screen",
    "manual_invitation_unavailable",
    async ({ desktop, switchOn }) => {
      // Straight to the desktop: at the cloud relay wrong digits lead to nobody.
      const createRawSocket = () => new WebSocket(`ws://127.0.0.1:${desktop.port}/sync/v2`);
      const phone = await switchOn({ createRawSocket });
      await expect(phone.pairByCode("222222")).rejects.toThrow();
    },
  ],
  [
    "after the link has expired",
    "qr_invitation_unavailable",
    async (place, link) => {
      const invitation = parseSecurePairingInvitationUrl(link)!;
      vi.useFakeTimers({ toFake: ["Date"], now: invitation.expiresAt });
      const expiresAt = Date.now() + 60_000;
      await refuseLink(place, buildSecurePairingInvitationUrl({ ...invitation, expiresAt }));
    },
  ],
  [
    "at the sixth attempt, though it is the right one",
    "qr_invitation_unavailable",
    async (place, link) => {
      for (let count = 0; count < 5; count++) await refuseLink(place, withWrongSecret(link));
      await refuseLink(place, link);
    },
  ],
  ...(["serverDeviceId", "window", "installation", "short"] as const).map(
    (name): [string, string, (place: PhoneTest, link: string) => Promise<void>] => [
      `under an id that isn't its own to choose: ${name}`,
      "pairing_request_invalid",
      async ({ desktop, switchOn }, link) => {
        const { serverDeviceId, localBootstrap } = desktop.secureTransport;
        const deviceId = {
          serverDeviceId,
          window: "device-main-window",
          installation: localBootstrap.initiatorDeviceId,
          short: "phone",
        }[name];
        const { memory } = await switchOn();
        const phone = await switchOn({ memory: { ...memory, deviceId } });
        await expect(phone.pairByLink(link)).rejects.toThrow();
      },
    ],
  ),
  [
    "while the cloud relay is away, by which it couldn't come back",
    "pairing_durable_listener_failed",
    async (place, link) => {
      await place.cloud.close();
      await refuseLink(place, link);
    },
  ],
  [
    "when it can't be stored",
    "pairing_peer_persist_failed",
    refuseLink,
    { savePeers: () => Promise.reject(new Error("The disk is full.")) },
  ],
])("nobody is paired %s", async (_, code, attempt, transport) => {
  place = await startPhoneTest(transport);
  await attempt(place, await place.window.invite("111111"));
  expect(place.failures.at(-1)).toBe(code);
  expect(place.pairedDeviceIds()).toEqual([]);
});

test("a copied profile is worth nothing without the phone's key, nor is what the phone once sent", async () => {
  place = await startPhoneTest();
  const { window, switchOn, failures, desktop } = place;
  const phone = await switchOn();
  await phone.pairByLink(await window.invite("111111"));
  const sent: Uint8Array[] = [];
  const createRawSocket = (url: string, protocols: string[] = []) => {
    const socket = new WebSocket(url, protocols, { perMessageDeflate: false });
    const send = socket.send.bind(socket) as (data: Uint8Array) => void;
    return Object.assign(socket, {
      send(data: Uint8Array) {
        sent.push(data);
        send(data);
      },
    });
  };
  phone.close();
  const recorded = await switchOn({ memory: phone.memory, createRawSocket });
  await expect.poll(() => recorded.status).toBe("online");
  failures.length = 0;
  const replay = new WebSocket(`ws://127.0.0.1:${desktop.port}/sync/v2`);
  replay.on("open", () => {
    for (const frame of sent) replay.send(frame);
  });
  const [code] = await new Promise<[number]>((resolve) => replay.once("close", (code) => resolve([code])));
  expect([code, failures]).toEqual([4403, ["reconnect_noise_finalization_failed"]]);

  recorded.close();
  const thief = await switchOn();
  const { privateKeyBase64 } = thief.memory;
  failures.length = 0;
  await switchOn({ memory: { ...phone.memory, privateKeyBase64 } });
  await expect.poll(() => failures[0]).toBe("reconnect_noise_finalization_failed");
});

test("no secret is logged while phones pair, fail to, and come back", async () => {
  const logged: unknown[] = [];
  for (const level of ["debug", "info", "log", "warn", "error"] as const)
    vi.spyOn(console, level).mockImplementation((...values) => void logged.push(values));
  const enrolled: SecurePeerRecord[] = [];
  place = await startPhoneTest({
    onDiagnostic: (diagnostic) => logged.push(diagnostic),
    async savePeers(peers) {
      enrolled.push(...peers);
      if (enrolled.length === 1) throw new Error(`Can't write ${JSON.stringify(peers)}`);
    },
  });
  const { window, switchOn, desktop } = place;
  const link = await window.invite("111111");
  await expect((await place.switchOnNearby()).pairByLink(link)).rejects.toThrow();
  const phone = await switchOn();
  await phone.pairByLink(link);
  phone.disconnect();
  phone.reconnect();
  await expect.poll(() => phone.status).toBe("online");

  const { privateKeyBase64, deviceCredential } = phone.memory;
  const { localBootstrap } = desktop.secureTransport;
  const secrets = [
    parseSecurePairingInvitationUrl(link)!.qrSecret,
    "111111",
    privateKeyBase64,
    deviceCredential,
    localBootstrap.sessionId,
    localBootstrap.initiatorDeviceId,
    ...enrolled.flatMap(({ session, access, listenerRemovalSecret }) => [
      session,
      access,
      listenerRemovalSecret!,
    ]),
  ];
  const log = inspect(logged, { depth: Number.POSITIVE_INFINITY });
  expect(log).toContain("pairing_peer_persist_failed");
  expect(secrets.filter((secret) => log.includes(secret))).toEqual([]);
});

test("a record that arrives twice ends the connection, and what it says is there once", async () => {
  place = await startPhoneTest();
  const { window, switchOn } = place;
  let repeats = false;
  const phone = await switchOn({
    createRawSocket(url, protocols = []) {
      const socket = new WebSocket(url, protocols, { perMessageDeflate: false });
      const send = socket.send.bind(socket) as (data: Uint8Array) => void;
      return Object.assign(socket, {
        send(data: Uint8Array) {
          for (let count = repeats ? 2 : 1; count > 0; count--) send(data);
          repeats = false;
        },
      });
    },
  });
  await phone.pairByLink(await window.invite("111111"));
  repeats = true;
  phone.write("once");
  await expect.poll(() => phone.failure ?? phone.status).not.toBe("online");
  await expect.poll(() => phone.status).toBe("online");
  expect((await window.client.next("document:updated")).document.live.text).toBe("once");
  expect(phone.document.live.text).toBe("once");
});
