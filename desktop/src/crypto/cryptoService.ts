import { join } from "node:path";
import { Worker as WorkerThread } from "node:worker_threads";
import type {
  NativeCryptoIdentity,
  NativeCryptoRequest,
  NativeCryptoResponse,
} from "@vantorel/native-crypto";
import { isCryptoRequest } from "@vantorel/protocol/v2";
import type { DesktopShell, SecretStore } from "@vantorel/shell";
import { createCryptoIdentityStore } from "../storage/cryptoIdentityStore.js";

/** One message to the worker thread; it answers each with one response, in any order. */
export type CryptoWorkerRequest = NativeCryptoRequest;
export type CryptoWorkerResponse = NativeCryptoResponse;

export interface NativeIdentityMetadata {
  readonly publicKey: Uint8Array;
  readonly fingerprint: Uint8Array;
}

/** The part of a worker thread that the host uses. */
export interface CryptoWorker {
  on(event: "message", listener: (response: CryptoWorkerResponse) => void): unknown;
  on(event: "error" | "messageerror", listener: (error: Error) => void): unknown;
  on(event: "exit", listener: (code: number) => void): unknown;
  postMessage(request: CryptoWorkerRequest): void;
  terminate(): Promise<unknown>;
}

export interface DesktopCryptoServiceOptions {
  app: Pick<DesktopShell, "userData" | "packaged" | "resources">;
  secretStore: SecretStore;
  Worker?: new (path: string) => CryptoWorker;
  platform?: NodeJS.Platform;
}

/** The only way to the native crypto service, which alone holds the private key. */
export interface DesktopCryptoService {
  /** Starts the service with the stored key, or stores the key that it makes. Called once, before anything else. */
  initialize(): Promise<NativeIdentityMetadata>;
  /** For windows. Fails with a short code. */
  invokeFromRenderer(operation: string, args: unknown): Promise<unknown>;
  /** For the main process. Fails with a short code. */
  invokeTrusted(operation: string, args?: readonly unknown[]): Promise<unknown>;
  /** The identity, once `initialize` has succeeded. */
  getIdentityMetadata(): NativeIdentityMetadata | undefined;
  /** Fails what is pending and resolves when the worker has ended. A closed service never opens again. */
  close(): Promise<void>;
}

/** The worker's program: unpacked among the resources of a packaged build, else beside this module. */
export function resolveWorkerPath(app: Pick<DesktopShell, "packaged" | "resources">): string {
  return join(app.packaged ? app.resources : import.meta.dirname, "cryptoWorker.js");
}

/** Starts the worker thread at once; it has no identity before `initialize`. */
export function createDesktopCryptoService(options: DesktopCryptoServiceOptions): DesktopCryptoService {
  const { app, secretStore, Worker = WorkerThread, platform } = options;
  const keys = createCryptoIdentityStore({ secretStore, userData: app.userData, platform });
  const worker = new Worker(resolveWorkerPath(app));
  const pending = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  let lastId = 0;
  let closed = false;
  let identityMetadata: NativeIdentityMetadata | undefined;

  function failPending(error: Error): void {
    const callers = [...pending.values()];
    pending.clear();
    for (const caller of callers) caller.reject(error);
  }

  worker.on("message", (response) => {
    const caller = pending.get(response.id);
    pending.delete(response.id);
    if (response.ok) caller?.resolve(response.value);
    else caller?.reject(new Error(response.error || "native_crypto_failure"));
  });
  worker.on("error", failPending);
  worker.on("messageerror", failPending); // the lost answer's caller is unknown
  worker.on("exit", (code) => {
    closed = true;
    failPending(new Error(`native_crypto_worker_exited_${code}`));
  });

  function send(operation: string, args: readonly unknown[]): Promise<unknown> {
    if (closed) return Promise.reject(new Error("native_crypto_unavailable"));
    return new Promise((resolve, reject) => {
      const id = ++lastId;
      pending.set(id, { resolve, reject });
      worker.postMessage({ id, operation, args: args.map(withOwnMemory) });
    });
  }

  async function invoke(operation: string, args: unknown): Promise<unknown> {
    if (!identityMetadata) throw new Error("native_crypto_unavailable");
    if (!isCryptoRequest(operation, args)) throw new Error("invalid_native_crypto_request");
    return send(operation, args);
  }

  return {
    async initialize() {
      const storedKey = await keys.load();
      try {
        const answer = (await send("initializeIdentity", [storedKey ?? undefined])) as NativeCryptoIdentity;
        if (!storedKey) await saveNewKey(answer.privateKeyForPlatformStorage);
        // Only now: with an unsaved key this desktop would be a stranger to its peers after the next start.
        identityMetadata = Object.freeze({
          publicKey: new Uint8Array(answer.publicKey),
          fingerprint: new Uint8Array(answer.fingerprint),
        });
        return identityMetadata;
      } finally {
        storedKey?.fill(0);
      }
    },
    invokeFromRenderer: invoke,
    invokeTrusted: (operation, args = []) => invoke(operation, args),
    getIdentityMetadata: () => identityMetadata,
    async close() {
      if (closed) return;
      closed = true;
      failPending(new Error("native_crypto_unavailable"));
      await worker.terminate();
    },
  };

  async function saveNewKey(privateKey: Uint8Array = new Uint8Array()): Promise<void> {
    try {
      await keys.save(privateKey);
    } finally {
      privateKey.fill(0);
    }
  }
}

/** Posting a view copies all the memory behind it, which may be large and hold other secrets. */
function withOwnMemory(value: unknown): unknown {
  return value instanceof Uint8Array && value.byteLength !== value.buffer.byteLength
    ? new Uint8Array(value)
    : value;
}
