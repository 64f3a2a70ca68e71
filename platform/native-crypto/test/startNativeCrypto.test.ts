import { beforeAll, describe, expect, it } from "vitest";
import { type NativeCrypto, startNativeCrypto } from "../src/index.js";

interface HandleMessage {
  handle: string;
  message: Uint8Array;
}

/** Operations answer a text, a handle with a message, or bytes; the tests say which they expect. */
const call = <Reply = HandleMessage>(service: NativeCrypto, operation: string, ...args: unknown[]) =>
  service.invoke(operation, args) as Promise<Reply>;

const SECRET = "482913";
const TRANSCRIPT = '{"protocol":"vantorel.sync"}';

let host: NativeCrypto;
let guest: NativeCrypto;

beforeAll(async () => {
  host = await startNativeCrypto();
  guest = await startNativeCrypto();
});

const invite = (secret = SECRET) => call<string>(host, "createInvitation", secret, "invitation", "desktop");

/** The proof of the secret; the two ends then hold a key handle each. */
async function logIn(secret = SECRET, transcript = TRANSCRIPT) {
  const start = await call(guest, "clientStart", secret, transcript);
  const login = await call(host, "invitationBeginLogin", await invite(), start.message, TRANSCRIPT);
  const finish = await call(guest, "clientFinish", start.handle, login.message);
  const hostKeys = await call<string>(host, "serverFinish", login.handle, finish.message);
  return { guestKeys: finish.handle, hostKeys };
}

async function pair() {
  const { guestKeys, hostKeys } = await logIn();
  const first = await call(guest, "clientNoiseStart", guestKeys);
  const second = await call(host, "serverNoiseStart", hostKeys, first.message);
  const third = await call(guest, "clientNoiseFinish", first.handle, second.message);
  const hostChannel = await call<string>(host, "serverNoiseFinish", second.handle, third.message);
  return { hostChannel, guestChannel: third.handle };
}

async function reconnect({
  guestTranscript = TRANSCRIPT,
  hostFingerprint = host.identity.fingerprint,
  guestFingerprint = guest.identity.fingerprint,
} = {}) {
  const first = await call(guest, "reconnectInitiatorStart", guestTranscript);
  const second = await call(host, "reconnectResponderStart", TRANSCRIPT, first.message);
  const third = await call(guest, "reconnectInitiatorFinish", first.handle, second.message, hostFingerprint);
  const hostChannel = await call(
    host,
    "reconnectResponderFinish",
    second.handle,
    third.message,
    guestFingerprint,
  );
  return { hostChannel, guestChannel: third.handle };
}

describe("the identity", () => {
  it("is the same for a stored key, and only a new key leaves the service", async () => {
    const privateKey = host.identity.privateKeyForPlatformStorage!.slice();
    const again = await startNativeCrypto({ privateKey });
    expect(again.identity).toEqual({
      publicKey: host.identity.publicKey,
      fingerprint: host.identity.fingerprint,
    });
    expect(host.identity.fingerprint).toHaveLength(16);
    await expect(startNativeCrypto({ privateKey: privateKey.subarray(1) })).rejects.toThrow(
      "invalid_private_key",
    );
  });
});

describe("pairing secrets", () => {
  it("have their forms, and commitments that are equal for equal secrets only", async () => {
    const code = await call<string>(host, "generatePairingCode");
    const secret = await call<string>(host, "generateQrSecret");
    expect(code).toMatch(/^[1-9][0-9]{5}$/);
    expect(secret).toMatch(/^[A-Za-z0-9_-]{43}$/);
    const commitments = await Promise.all(
      [code, secret, "000000"].map((value) => call<string>(host, "qrSecretCommitment", value)),
    );
    expect(new Set(commitments).size).toBe(3);
    expect(await call(guest, "qrSecretCommitment", code)).toBe(commitments[0]);
    expect(await call(guest, "qrSecretCommitment", secret)).toBe(commitments[1]);
  });
});

describe("pairing", () => {
  it("opens a channel that names both devices and opens records in their order alone", async () => {
    const { hostChannel, guestChannel } = await pair();
    expect(await call(host, "channelPeerFingerprint", hostChannel)).toEqual(guest.identity.fingerprint);
    expect(await call(guest, "channelPeerFingerprint", guestChannel)).toEqual(host.identity.fingerprint);

    const largest = new Uint8Array(49_152).fill(7);
    const first = await call<Uint8Array>(guest, "channelSeal", guestChannel, largest);
    const second = await call<Uint8Array>(guest, "channelSeal", guestChannel, Uint8Array.of(1));
    expect(4 + 128 + first.length).toBeLessThanOrEqual(65_536);
    await expect(call(host, "channelOpen", hostChannel, second)).rejects.toThrow("invalid_record");
    expect(await call(host, "channelOpen", hostChannel, first)).toEqual(largest);
    await expect(call(host, "channelOpen", hostChannel, first)).rejects.toThrow("invalid_record");
    expect(await call(host, "channelOpen", hostChannel, second)).toEqual(Uint8Array.of(1));
    await expect(call(guest, "channelSeal", guestChannel, new Uint8Array(49_153))).rejects.toThrow(
      "record_too_large",
    );
  });

  it.each([
    ["another secret", "482914", TRANSCRIPT],
    ["another transcript", SECRET, `${TRANSCRIPT} `],
  ])("fails with %s", async (_, secret, transcript) => {
    await expect(logIn(secret, transcript)).rejects.toThrow("opaque_failed");
  });

  it("keys each handshake anew, so that a recorded message tests no guesses", async () => {
    // Both exchanges share everything that somebody who knows the code and the transcript could compute.
    const [one, other] = [await logIn(), await logIn()];
    const { message } = await call(guest, "clientNoiseStart", one.guestKeys);
    await expect(call(host, "serverNoiseStart", other.hostKeys, message)).rejects.toThrow("handshake_failed");
  });

  it("counts the attempts of an invitation and ends them once it is consumed", async () => {
    const { message } = await call(guest, "clientStart", SECRET, TRANSCRIPT);
    const begin = (invitation: string) => call(host, "invitationBeginLogin", invitation, message, TRANSCRIPT);
    const remaining = (invitation: string) => call(host, "invitationRemainingAttempts", invitation);

    const guessed = await invite();
    for (let attempt = 0; attempt < 5; attempt++) await begin(guessed);
    expect(await remaining(guessed)).toBe(0);
    await expect(begin(guessed)).rejects.toThrow("invitation_unavailable");

    const consumed = await invite();
    expect(await remaining(consumed)).toBe(5);
    await call(host, "invitationMarkConsumed", consumed);
    await expect(begin(consumed)).rejects.toThrow("invitation_unavailable");
  });
});

describe("reconnecting", () => {
  it("opens a channel between devices that expect each other", async () => {
    const { hostChannel, guestChannel } = await reconnect();
    const record = await call(host, "channelSeal", hostChannel, Uint8Array.of(1, 2));
    expect(await call(guest, "channelOpen", guestChannel, record)).toEqual(Uint8Array.of(1, 2));
  });

  it.each([
    ["another transcript", { guestTranscript: `${TRANSCRIPT} ` }, "handshake_failed"],
    ["another answering device", { hostFingerprint: new Uint8Array(16) }, "unexpected_peer"],
    ["another calling device", { guestFingerprint: new Uint8Array(16) }, "unexpected_peer"],
    ["a short fingerprint", { hostFingerprint: new Uint8Array(0) }, "unexpected_peer"],
  ])("fails with %s", async (_, change, code) => {
    await expect(reconnect(change)).rejects.toThrow(code);
  });
});

describe("handles", () => {
  it("are used up by their step, also when it fails", async () => {
    const { handle } = await call(guest, "clientStart", SECRET, TRANSCRIPT);
    await expect(call(guest, "clientFinish", handle, new Uint8Array(3))).rejects.toThrow("opaque_failed");
    await expect(call(guest, "clientFinish", handle, new Uint8Array(3))).rejects.toThrow("invalid_handle");
    expect(await call(guest, "dropHandle", handle)).toBe(false);
  });

  it("serve their own step only: a reconnect can't be finished without its fingerprint check", async () => {
    const first = await call(guest, "reconnectInitiatorStart", TRANSCRIPT);
    const second = await call(host, "reconnectResponderStart", TRANSCRIPT, first.message);
    await expect(call(guest, "clientNoiseFinish", first.handle, second.message)).rejects.toThrow(
      "invalid_handle",
    );
  });

  it("are gone once dropped or once the service has closed", async () => {
    const service = await startNativeCrypto();
    const { handle } = await call(service, "clientStart", SECRET, TRANSCRIPT);
    expect(await call(service, "dropHandle", handle)).toBe(true);
    expect(await call(service, "dropHandle", handle)).toBe(false);
    service.close();
    service.close();
    await expect(call(service, "generateQrSecret")).rejects.toThrow("native_crypto_unavailable");
  });
});

it("refuses unknown operations and malformed arguments with a code that tells nothing", async () => {
  for (const [operation, ...args] of [
    ["initializeIdentity"],
    ["constructor"],
    ["clientStart", SECRET],
    ["channelSeal", 7, "text"],
  ])
    await expect(call(host, operation as string, ...args)).rejects.toThrow(/^invalid_native_crypto_request$/);
});
