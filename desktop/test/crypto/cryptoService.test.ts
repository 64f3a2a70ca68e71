/*
 * Checks the service that hands cryptographic work to a worker thread: how it obtains its
 * identity, matches answers to callers, and fails calls when the worker fails or ends. Most tests
 * use a scripted worker, which records each request and answers when told to, so order and
 * failures are under control. Only the start operation is answered at once, since nothing else is
 * accepted before it. The last group runs the real worker to show that the identity survives a
 * restart.
 */
import { EventEmitter } from "node:events";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { validateArgument } from "@vantorel/protocol/v2";
import { temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from "vitest";
import {
  type CryptoWorkerRequest,
  createDesktopCryptoService,
  resolveWorkerPath,
} from "../../src/crypto/cryptoService.js";
import { accountStore, plainStore } from "../support/secretStore.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

const app = () => ({ userData: folder.path, packaged: false, resources: "" });
/**
 * Makes new arrays at each call, so wiping the worker's key can't change the values that the tests
 * compare with.
 */
const identity = () => ({
  publicKey: new Uint8Array(32).fill(1),
  fingerprint: new Uint8Array(16).fill(2),
  privateKeyForPlatformStorage: new Uint8Array(32).fill(3),
});

/** A worker thread whose answers the test writes. */
class ScriptedWorker extends EventEmitter {
  readonly requests: CryptoWorkerRequest[] = [];
  readonly identity = identity();
  terminated = 0;
  postMessage(request: CryptoWorkerRequest): void {
    // A real thread receives a copy as well. It keeps the recorded request as it was sent, even if
    // the service later wipes the original.
    this.requests.push(structuredClone(request));
    if (request.operation === "initializeIdentity") this.answer({ ok: true, value: this.identity });
  }
  /**
   * Answers the latest request unless another id is given. The delay by a microtask lets the
   * sender finish first, as it would with a real thread.
   */
  answer(response: object, id = this.requests.at(-1)!.id): void {
    queueMicrotask(() => this.emit("message", { id, ...response }));
  }
  async terminate(): Promise<void> {
    this.terminated++;
  }
}

function open(secretStore = plainStore) {
  // Set by the constructor below. It is read right after the service is created, so the service
  // has to build its worker immediately and not at its first use.
  let worker!: ScriptedWorker;
  const service = createDesktopCryptoService({
    app: app(),
    secretStore,
    Worker: class extends ScriptedWorker {
      constructor() {
        super();
        worker = this;
      }
    },
  });
  return { service, worker };
}

test("a new key is stored once and handed to the service at every later start", async () => {
  const first = open();
  await expect(first.service.invokeTrusted("generatePairingCode")).rejects.toThrow(
    "native_crypto_unavailable",
  );
  expect(first.service.getIdentityMetadata()).toBeUndefined();
  const metadata = await first.service.initialize();
  expect(metadata).toEqual({ publicKey: identity().publicKey, fingerprint: identity().fingerprint });
  expect(first.service.getIdentityMetadata()).toBe(metadata);
  // The early call above has sent nothing, so the start is request 1; its undefined argument says
  // that no key was stored yet.
  expect(first.worker.requests).toEqual([{ id: 1, operation: "initializeIdentity", args: [undefined] }]);

  const second = open();
  await second.service.initialize();
  // Both services use the same folder, so the second worker is given the key that the first one
  // made.
  expect(second.worker.requests[0]!.args).toEqual([identity().privateKeyForPlatformStorage]);
});

test("a service whose new key can't be stored has no identity and leaves no key behind", async () => {
  // An encryption that yields no bytes has to count as a failed write.
  const { service, worker } = open({ ...plainStore, encryptString: () => new Uint8Array() });
  await expect(service.initialize()).rejects.toMatchObject({ code: "CRYPTO_IDENTITY_WRITE_FAILED" });
  expect(service.getIdentityMetadata()).toBeUndefined();
  await expect(service.invokeTrusted("generatePairingCode")).rejects.toThrow("native_crypto_unavailable");
  // The scripted worker hands over this very object, so the zeros show that the service has wiped
  // the key it could not store.
  expect(worker.identity.privateKeyForPlatformStorage).toEqual(new Uint8Array(32));
});

describe("a started service", () => {
  let service: ReturnType<typeof open>["service"];
  let worker: ScriptedWorker;
  beforeEach(async () => {
    ({ service, worker } = open());
    // The start uses up id 1, so the first call of each test below has id 2.
    await service.initialize();
  });

  test("matches answers to callers, whatever their order", async () => {
    // These two calls get the ids 2 and 3. They are answered in reverse, after an answer to the
    // unknown id 99, and the second answer to 2 must change nothing.
    const calls = ["clientStart", "channelSeal"].map((name) => service.invokeFromRenderer(name, [name]));
    worker.answer({ ok: true, value: "late" }, 99);
    worker.answer({ ok: true, value: "second" }, 3);
    worker.answer({ ok: true, value: "first" }, 2);
    worker.answer({ ok: false, error: "again" }, 2);
    expect(await Promise.all(calls)).toEqual(["first", "second"]);

    // An error without text is replaced by a general one, so the caller is not left with an empty
    // message.
    for (const [error, message] of [
      ["decrypt_failed", "decrypt_failed"],
      ["", "native_crypto_failure"],
    ]) {
      const call = service.invokeTrusted("channelOpen");
      worker.answer({ ok: false, error });
      await expect(call).rejects.toThrow(message);
    }
  });

  test("sends byte arrays without the memory around them", () => {
    const view = new Uint8Array(65_536).subarray(8, 12).fill(5);
    // No answer ever comes, and the empty handler keeps a rejection from being reported as
    // unhandled.
    void service.invokeTrusted("channelSeal", [view]).catch(() => {});
    const sent = worker.requests.at(-1)!.args[0] as Uint8Array;
    expect(sent).toEqual(new Uint8Array(4).fill(5));
    // Cloning a view copies the whole buffer beneath it. Four bytes instead of 65,536 therefore
    // prove that the service cut out a copy before sending.
    expect(sent.buffer.byteLength).toBe(4);
  });

  // "constructor" is a name that ordinary objects inherit, so a careless lookup would find it. The
  // hole is a list of length 1 with no element in it, which some array methods skip over.
  test.each<[string, string, unknown]>([
    ["the start operation", "initializeIdentity", []],
    ["an unknown operation", "constructor", []],
    ["no argument list", "dropHandle", undefined],
    ["five arguments", "dropHandle", [1, 2, 3, 4, 5]],
    ["a hole in the list", "dropHandle", new Array(1)],
    ["an object", "dropHandle", [{}]],
  ])("refuses %s", async (_name, operation, args) => {
    const call = service.invokeFromRenderer(operation, args);
    await expect(call).rejects.toThrow("invalid_native_crypto_request");
    // The one request is that of the start, so the refused call never reached the worker.
    expect(worker.requests).toHaveLength(1);
  });

  // Even an orderly exit with code 0 leaves nobody to answer, so it fails the calls just as code 3
  // does.
  test.each([0, 3])(
    "fails every pending and later request when the worker ends with code %i",
    async (code) => {
      const calls = [service.invokeTrusted("clientStart"), service.invokeTrusted("clientStart")];
      worker.emit("exit", code);
      for (const call of calls) await expect(call).rejects.toThrow(`native_crypto_worker_exited_${code}`);
      await expect(service.invokeTrusted("clientStart")).rejects.toThrow("native_crypto_unavailable");
    },
  );

  test("fails what is pending when the worker reports an error, and goes on", async () => {
    const lost = service.invokeTrusted("clientStart");
    // Unlike an exit, an error fails what is pending but leaves the service in use.
    worker.emit("error", new Error("out of memory"));
    await expect(lost).rejects.toThrow("out of memory");
    const next = service.invokeTrusted("clientStart");
    worker.answer({ ok: true, value: "started" });
    expect(await next).toBe("started");
  });

  test("fails pending requests when it closes, and closes once", async () => {
    const call = service.invokeTrusted("clientStart");
    // The expectation is attached before closing, so the rejection already has a handler when it
    // comes.
    const refused = expect(call).rejects.toThrow("native_crypto_unavailable");
    await Promise.all([service.close(), service.close(), refused]);
    expect(worker.terminated).toBe(1);
  });
});

// Text is measured in UTF-8 bytes, up to 16,384: "é" takes two, so 16,383 letters and one "é" make
// 16,385 and are refused, although they are 16,384 characters. Byte arrays may have up to 65,536
// bytes. Numbers must be whole and exactly representable, which 2 ** 53 no longer counts as.
test.each([
  ["a".repeat(16_384), true],
  [`${"a".repeat(16_383)}é`, false],
  ["é".repeat(8193), false],
  [new Uint8Array(65_536), true],
  [new Uint8Array(65_537), false],
  [-5, true],
  [1.5, false],
  [2 ** 53, false],
  [true, false],
  [null, false],
  [undefined, false],
])("arguments keep to their bounds", (value, allowed) => expect(validateArgument(value)).toBe(allowed));

test("the worker's program lies beside the main process, or among a packaged build's resources", () => {
  expect(resolveWorkerPath({ packaged: true, resources: "/r" })).toBe(join("/r", "cryptoWorker.js"));
  expect(resolveWorkerPath(app())).toBe(join(import.meta.dirname, "../../src/crypto/cryptoWorker.js"));
});

describe("the real worker thread", () => {
  let programs: Awaited<ReturnType<typeof temporaryFolder>>;
  let program: string;
  beforeAll(async () => {
    programs = await temporaryFolder();
    // Bundled once for the group, because the thread is started from a built program.
    program = await bundle(
      join(import.meta.dirname, "../../src/crypto/cryptoWorker.ts"),
      "worker",
      programs.path,
    );
  });
  afterAll(() => programs.remove());

  test("keeps its key across restarts and never shows it", async () => {
    // Shared by both starts, since the second must be able to decrypt what the first has stored.
    const secretStore = accountStore();
    const start = () =>
      createDesktopCryptoService({
        app: app(),
        secretStore,
        Worker: class extends Worker {
          /**
           * Takes no arguments, so the path that the service passes is ignored in favour of the
           * bundle.
           */
          constructor() {
            super(program);
          }
        },
      });
    const first = start();
    const metadata = await first.initialize();
    expect(metadata.fingerprint).toHaveLength(16);
    expect(await first.invokeFromRenderer("generatePairingCode", [])).toMatch(/^\d{6}$/);
    await first.close();

    const second = start();
    expect(await second.initialize()).toEqual(metadata);
    await second.close();
    // A single file is left after two starts, so storing the key leaves no temporary file behind.
    expect(await readdir(folder.path)).toEqual(["protocol-v2-identity.bin"]);
  });
});
