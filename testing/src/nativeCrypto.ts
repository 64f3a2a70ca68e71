import { startNativeCrypto } from "@vantorel/native-crypto";
import {
  createVantorelNativeCrypto,
  encodeNativeBase64,
  type VantorelNativeCrypto,
} from "@vantorel/protocol/v2";

export interface TestDevice {
  readonly native: VantorelNativeCrypto;
  readonly fingerprintBase64: string;
  close(): void;
}

/** A device with a key of its own, or a stored one: the real crypto service in this thread, behind the real bridge. */
export async function startTestDevice(privateKey?: Uint8Array): Promise<TestDevice> {
  const { identity, invoke, close } = await startNativeCrypto({ privateKey });
  const { publicKey, fingerprint } = identity;
  return {
    native: createVantorelNativeCrypto(
      async () => ({ available: true, publicKey, fingerprint }),
      invoke,
      "uint8array",
    ),
    fingerprintBase64: encodeNativeBase64(fingerprint),
    close,
  };
}
