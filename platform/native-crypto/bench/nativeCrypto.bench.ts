/*
 * Measures what it costs to run the crypto in a worker thread. The same operations go through one
 * `Invoke` shape either to the worker, as messages, or straight to a service in this thread;
 * records are timed both ways, the two handshakes in the worker. The limits are ratios of two
 * times from the same run, so they depend little on how fast the machine is.
 */
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { measure, median, percentile, ratio, temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type NativeCryptoResponse, startNativeCrypto } from "../src/index.js";

type Invoke = (operation: string, args?: readonly unknown[]) => Promise<unknown>;
/**
 * What a step hands back: the handle for its own end's next step, and the message for the other
 * end.
 */
type HandleMessage = { handle: string; message: Uint8Array };

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let worker: Worker;
let inWorker: Invoke;
let inThread: Invoke;
let fingerprint: Uint8Array;

/** A host at its shortest: numbered requests over the worker's port. */
function hostOf(thread: Worker): Invoke {
  // Keyed by request number, so each answer finds its caller in whatever order answers come.
  const pending = new Map<number, (response: NativeCryptoResponse) => void>();
  let lastId = 0;
  thread.on("message", (response: NativeCryptoResponse) => pending.get(response.id)?.(response));
  return async (operation, args = []) => {
    const id = ++lastId;
    const response = await new Promise<NativeCryptoResponse>((resolve) => {
      pending.set(id, resolve);
      thread.postMessage({ id, operation, args });
    });
    // Done before the check for failure, so that failed requests don't pile up either.
    pending.delete(id);
    if (!response.ok) throw new Error(response.error);
    return response.value;
  };
}

beforeAll(async () => {
  folder = await temporaryFolder();
  worker = new Worker(await bundle(join(import.meta.dirname, "worker.ts"), "worker", folder.path));
  inWorker = hostOf(worker);
  // Worker and thread get the same identity, so one fingerprint fits both. Posting copies the key,
  // which leaves this array intact for the service below.
  const privateKey = new Uint8Array(32).fill(1);
  await inWorker("initializeIdentity", [privateKey]);
  const service = await startNativeCrypto({ privateKey });
  inThread = service.invoke;
  fingerprint = service.identity.fingerprint;
});

afterAll(async () => {
  await worker.terminate();
  await folder.remove();
});

/**
 * Plays both ends through the same `invoke`, so each expects its own fingerprint of the other.
 * Three messages pass; the result is the initiator's channel, then the responder's.
 */
async function reconnect(invoke: Invoke): Promise<[string, string]> {
  const first = (await invoke("reconnectInitiatorStart", ["t"])) as HandleMessage;
  const second = (await invoke("reconnectResponderStart", ["t", first.message])) as HandleMessage;
  const finish = [first.handle, second.message, fingerprint];
  const third = (await invoke("reconnectInitiatorFinish", finish)) as HandleMessage;
  const last = [second.handle, third.message, fingerprint];
  return [third.handle, (await invoke("reconnectResponderFinish", last)) as string];
}

/**
 * Plays both ends of a pairing: a login with the shared secret comes first, and the keys it gives
 * each end then enter a handshake of three messages.
 */
async function pair(invoke: Invoke, secret: string): Promise<void> {
  const invitation = await invoke("createInvitation", [secret, "invitation", "desktop"]);
  const start = (await invoke("clientStart", [secret, "t"])) as HandleMessage;
  const login = (await invoke("invitationBeginLogin", [invitation, start.message, "t"])) as HandleMessage;
  const finish = (await invoke("clientFinish", [start.handle, login.message])) as HandleMessage;
  const serverKeys = await invoke("serverFinish", [login.handle, finish.message]);
  const first = (await invoke("clientNoiseStart", [finish.handle])) as HandleMessage;
  const second = (await invoke("serverNoiseStart", [serverKeys, first.message])) as HandleMessage;
  const third = (await invoke("clientNoiseFinish", [first.handle, second.message])) as HandleMessage;
  await invoke("serverNoiseFinish", [second.handle, third.message]);
}

it("seals and opens a record in the worker at a small multiple of the time in the same thread", async () => {
  const plaintext = new Uint8Array(32_768);
  const times = [];
  // The order counts: `times[0]` is the worker's median and `times[1]` this thread's.
  for (const invoke of [inWorker, inThread]) {
    const [sender, receiver] = await reconnect(invoke);
    // Opening waits for sealing, so in the worker each pass takes two round trips.
    const passOne = async () =>
      invoke("channelOpen", [receiver, await invoke("channelSeal", [sender, plaintext])]);
    times.push(median(await measure(1000, passOne, 200)));
  }
  // The way there and back costs more than the cipher, but leaves the main process free meanwhile.
  expect(ratio("32 KiB sealed and opened in the worker, ms", times[0]!, times[1]!, 15)).toBeLessThan(15);
});

it("finishes both handshakes in milliseconds, and nearly always in the same time", async () => {
  // Only printed, with no limit to keep.
  const code = await measure(20, () => inThread("qrSecretCommitment", ["482913"]));
  console.log(`commitment of a six-digit code, ms: ${median(code).toFixed(1)}`);
  for (const [name, handshake] of [
    ["pairing", () => pair(inWorker, "A".repeat(43))],
    ["reconnect", () => reconnect(inWorker)],
  ] as const) {
    const times = await measure(200, handshake);
    // With a median of 4 ms, for example, the 95th percentile must stay below 20 ms.
    const [p50, p95] = [median(times), percentile(times, 0.95)];
    console.log(`${name} in the worker, both ends, ms: p50 ${p50.toFixed(2)}, p95 ${p95.toFixed(2)}`);
    expect(ratio(`${name}, p95 against p50`, p95, p50, 5)).toBeLessThan(5);
  }
});
