import { type SecureErrorCode, secureError } from "../errors.js";
import type { VantorelNativeCrypto } from "./nativeCryptoTypes.js";

/** Releases the handles that are there. Never fails: a service that is gone has released them itself. */
export async function dropHandles(
  native: VantorelNativeCrypto,
  ...handles: (string | null)[]
): Promise<void> {
  await Promise.allSettled(
    handles.filter((handle) => handle !== null).map((handle) => native.dropHandle(handle)),
  );
}

/**
 * Returns a handle that the service has just given, unless its attempt was aborted meanwhile: then nobody
 * would release it any more, so that happens here and the step fails with the code.
 */
export async function keepHandle(
  native: VantorelNativeCrypto,
  handle: string,
  aborted: boolean,
  code: SecureErrorCode,
): Promise<string> {
  if (!aborted) return handle;
  await dropHandles(native, handle);
  throw secureError(code);
}
