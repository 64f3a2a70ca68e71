import { isRecord } from "../../values/primitives.js";
import { isSecureSocketEndpoint } from "../transport/addresses.js";
import { isProfileLanList, type SecureReconnectProfile } from "../transport/reconnectProfile.js";

/** Ends a pairing: how the joining device finds this one again. */
export interface SecureProfileControl {
  readonly type: "secure.profile";
  readonly profile: SecureReconnectProfile;
}

/** Ends a reconnect, and tells where the answering device is reached from now on when that may have changed. */
export interface SecureReadyControl {
  readonly type: "secure.ready";
  readonly protocol: 2;
  readonly relayUrl?: string;
  readonly lanUrls?: readonly string[];
}

/** Tells a group member that waits for it that the calling one listens. */
export interface SecurePeerReadyControl {
  readonly type: "secure.peer-ready";
  readonly protocol: 2;
}

export type SecureControlMessage = SecureProfileControl | SecureReadyControl | SecurePeerReadyControl;

/** The profile itself is still to be checked. */
export const isSecureProfileControl = (
  value: unknown,
): value is { readonly type: "secure.profile"; readonly profile: unknown } =>
  isRecord(value) && value.type === "secure.profile" && value.profile !== undefined;

/** Both addresses or neither; other keys are ignored. */
export function isSecureReadyControl(value: unknown): value is SecureReadyControl {
  if (!isRecord(value) || value.type !== "secure.ready" || value.protocol !== 2) return false;
  const { relayUrl, lanUrls } = value;
  if (relayUrl === undefined && lanUrls === undefined) return true;
  return isSecureSocketEndpoint(relayUrl) && isProfileLanList(lanUrls);
}

export const isSecurePeerReadyControl = (value: unknown): value is SecurePeerReadyControl =>
  isRecord(value) && value.type === "secure.peer-ready" && value.protocol === 2;
