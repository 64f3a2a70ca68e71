import { assertSecureReconnectProfile, type SecureReconnectProfile } from "@vantorel/protocol/v2";
import type { SecurePeersBridge } from "./desktopBridge.js";

/** How a window of this desktop reaches the local relay, in one room. */
export type LocalSecureProfile = SecureReconnectProfile;

/** The profile for the room, checked; the main process makes it anew at each of its starts. */
export async function loadLocalSecureProfile(
  code: string,
  bridge: SecurePeersBridge | undefined = globalThis.vantorelSecurePeers,
): Promise<LocalSecureProfile> {
  if (!bridge) throw new Error("The secure desktop transport bridge is unavailable.");
  const profile: unknown = await bridge.localProfile(code);
  assertSecureReconnectProfile(profile);
  return profile;
}
