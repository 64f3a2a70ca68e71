import { type DesktopIdentity, isDesktopIdentity } from "@vantorel/protocol";
import { openWindowStorage } from "../storage/keptStorage.js";
import { LEGACY_AUXILIARY_TOKEN_KEY, LEGACY_DEVICE_CREDENTIAL_KEY } from "../storage/storageKeys.js";
import type { WindowStorage } from "../storage/windowStorage.js";
import type { DesktopIdentityBridge } from "./desktopBridge.js";

export type { DesktopIdentity };

/**
 * Asks the main process for the identity and hands over what earlier versions kept in plain text, which is gone
 * from the window's storage when this resolves. The messages of its failures are not for the user.
 */
export async function loadDesktopIdentity(
  storage: WindowStorage = openWindowStorage(),
  bridge: DesktopIdentityBridge | undefined = globalThis.nuvrelDesktopIdentity,
): Promise<DesktopIdentity> {
  if (!bridge) throw new Error("The OS-backed desktop identity bridge is unavailable.");
  const identity: unknown = await bridge.getOrCreate({
    deviceCredential: storage.getItem(LEGACY_DEVICE_CREDENTIAL_KEY) ?? undefined,
    auxiliaryToken: storage.getItem(LEGACY_AUXILIARY_TOKEN_KEY) ?? undefined,
  });
  if (!isDesktopIdentity(identity)) throw new Error("The native desktop identity response is invalid.");
  for (const key of [LEGACY_DEVICE_CREDENTIAL_KEY, LEGACY_AUXILIARY_TOKEN_KEY]) {
    storage.removeItem(key);
    if (storage.getItem(key) !== null)
      throw new Error("The legacy plaintext desktop identity could not be removed.");
  }
  return identity;
}
