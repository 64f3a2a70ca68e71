import { isRecord } from "@vantorel/protocol";
import { LEGACY_AUXILIARY_TOKEN_KEY, LEGACY_DEVICE_CREDENTIAL_KEY } from "../storage/storageKeys.js";
import type { WindowStorage } from "../storage/windowStorage.js";
import type { DesktopIdentityBridge } from "./desktopBridge.js";

const DEVICE_CREDENTIAL = /^[A-Za-z0-9_-]{32,256}$/;
const AUXILIARY_TOKEN = /^[A-Za-z0-9_-]{32,128}$/;

/** With what this desktop's windows prove to the relay that they belong to it. The main process keeps it. */
export interface DesktopIdentity {
  version: 1;
  deviceCredential: string;
  /** With it the main window vouches for the pin board. */
  auxiliaryToken: string;
}

export const isDesktopIdentity = (value: unknown): value is DesktopIdentity =>
  isRecord(value) &&
  value.version === 1 &&
  typeof value.deviceCredential === "string" &&
  DEVICE_CREDENTIAL.test(value.deviceCredential) &&
  typeof value.auxiliaryToken === "string" &&
  AUXILIARY_TOKEN.test(value.auxiliaryToken);

/**
 * Asks the main process for the identity and hands over what earlier versions kept in plain text, which is gone
 * from the window's storage when this resolves. The messages of its failures are not for the user.
 */
export async function loadDesktopIdentity(
  storage: WindowStorage = globalThis.localStorage,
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
