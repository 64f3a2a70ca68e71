/*
 * Drives the service through a real message channel, so that values are copied between the ports
 * as they would be between threads. One service lives through the whole test, and the order of the
 * requests matters.
 */
import { MessageChannel } from "node:worker_threads";
import { afterEach, expect, it } from "vitest";
import { type NativeCryptoIdentity, type NativeCryptoResponse, serveNativeCrypto } from "../src/index.js";

const { port1, port2 } = new MessageChannel();
serveNativeCrypto(port1);

// An open port with a listener would keep the process alive.
afterEach(() => port2.close());

function ask(id: number, operation: string, ...args: unknown[]): Promise<NativeCryptoResponse> {
  // Resolves with the next message whatever its id, so requests must be asked one at a time.
  const answer = new Promise<NativeCryptoResponse>((resolve) => port2.once("message", resolve));
  port2.postMessage({ id, operation, args });
  return answer;
}

it("answers each numbered request, the first of which names the key", async () => {
  const early = { id: 1, ok: false, error: "native_crypto_unavailable" };
  expect(await ask(1, "generateQrSecret")).toEqual(early);

  const started = await ask(2, "initializeIdentity", undefined);
  expect(started).toMatchObject({ id: 2, ok: true });
  const { privateKeyForPlatformStorage } = (started as { value: NativeCryptoIdentity }).value;
  // The host gets the key itself, not what the service leaves of its own copy.
  expect(privateKeyForPlatformStorage!.some((byte) => byte !== 0)).toBe(true);

  // A second initialization is refused, and the running service goes on answering.
  const refused = { id: 3, ok: false, error: "invalid_native_crypto_request" };
  expect(await ask(3, "initializeIdentity", undefined)).toEqual(refused);
  expect(await ask(4, "generatePairingCode")).toMatchObject({ id: 4, ok: true });
  expect(await ask(5, "channelOpen", "none", new Uint8Array(1))).toEqual({
    id: 5,
    ok: false,
    error: "invalid_handle",
  });
});
