import { createVantorelNativeCrypto, type VantorelNativeCrypto } from "@vantorel/protocol/v2";
import type { CryptoBridge } from "./desktopBridge.js";

/** The crypto service of the main process as the secure transport wants it; null where there is none. */
export const createWindowNativeCrypto = (
  bridge: CryptoBridge | undefined = globalThis.nuvrelCrypto,
): VantorelNativeCrypto | null =>
  bridge
    ? createVantorelNativeCrypto(
        () => bridge.status(),
        (operation, args) => bridge.invoke(operation, args),
        "uint8array",
      )
    : null;
