import { randomFillSync } from "node:crypto";
import { Handles } from "./handles.js";
import { NativeCryptoError } from "./nativeCryptoError.js";
import { KEY_BYTES, keyPairOf } from "./noise/keyPair.js";
import { opaqueReady } from "./opaque.js";
import { createOperations } from "./operations.js";
import { fingerprintOf } from "./secureChannel.js";

export interface NativeCryptoIdentity {
  readonly publicKey: Uint8Array;
  /** 16 bytes by which other devices know this one. */
  readonly fingerprint: Uint8Array;
  /** Only for a new key: the 32 bytes to store encrypted and then to overwrite. */
  readonly privateKeyForPlatformStorage?: Uint8Array;
}

export interface NativeCrypto {
  readonly identity: NativeCryptoIdentity;
  /** Runs a named operation. Fails with a short code as its message, which never carries a secret. */
  invoke(operation: string, args?: readonly unknown[]): Promise<unknown>;
  /** Overwrites every key it can reach; later operations fail with "native_crypto_unavailable". */
  close(): void;
}

/** Starts the service in this thread with a stored private key, or with a new one. */
export async function startNativeCrypto(options: { privateKey?: Uint8Array } = {}): Promise<NativeCrypto> {
  await opaqueReady;
  const { privateKey } = options;
  if (privateKey && privateKey.length !== KEY_BYTES) throw new NativeCryptoError("invalid_private_key");
  const newKey = privateKey ? undefined : randomFillSync(new Uint8Array(KEY_BYTES));
  const keyPair = keyPairOf(privateKey ?? newKey!);
  const handles = new Handles();
  const operations = createOperations(keyPair, handles);
  let closed = false;

  return {
    identity: {
      publicKey: keyPair.public,
      fingerprint: fingerprintOf(keyPair.public),
      ...(newKey && { privateKeyForPlatformStorage: newKey }),
    },
    async invoke(operation, args = []) {
      if (closed) throw new NativeCryptoError("native_crypto_unavailable");
      const run = operations.get(operation);
      if (!run) throw new NativeCryptoError("invalid_native_crypto_request");
      try {
        return await run(...args);
      } catch (error) {
        throw error instanceof NativeCryptoError ? error : new NativeCryptoError("native_crypto_failure");
      }
    },
    close() {
      closed = true;
      handles.clear();
    },
  };
}
