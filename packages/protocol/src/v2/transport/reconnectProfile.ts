import { isSixDigits, isWholeNumber } from "../../values/primitives.js";
import { isFingerprintText, isSecretToken, isSecureId } from "../identifiers.js";
import { MAX_LAN_ENDPOINTS } from "../invitation/pairingInvitation.js";
import { isPrivateV2Endpoint, isSecureSocketEndpoint } from "./addresses.js";
import {
  isSecureRelayAdmission,
  type SecureRelayAdmission,
  secureRelayPeerFromFingerprint,
} from "./relayAdmission.js";

/** Everything a device needs to reach one paired peer again. */
export interface SecureReconnectProfile {
  readonly version: 2;
  readonly roomCode: string;
  readonly localDeviceId: string;
  readonly remoteDeviceId: string;
  readonly remoteFingerprintBase64: string;
  readonly sessionId: string;
  readonly groupEpoch: number;
  readonly relayUrl: string;
  readonly relayAdmission: SecureRelayAdmission;
  /** Proves to the cloud relay that its holder may take the peer's listener away. */
  readonly listenerRemovalSecret?: string;
  readonly lanUrls: readonly string[];
}

interface PairedDevice {
  readonly deviceId: string;
  readonly fingerprintBase64: string;
}

/** What both devices of a pair have in common: where they meet, and the secrets that let them in there. */
interface MeetingPlace {
  readonly roomCode: string;
  readonly relayUrl: string;
  readonly session: string;
  readonly access: string;
}

/** How the local device of a pair reaches the remote one. The cloud relay knows each by its own key. */
export const createReconnectProfile = (
  local: PairedDevice,
  remote: PairedDevice,
  { roomCode, relayUrl, session, access }: MeetingPlace,
  lanUrls: readonly string[] = [],
): SecureReconnectProfile =>
  Object.freeze({
    version: 2,
    roomCode,
    localDeviceId: local.deviceId,
    remoteDeviceId: remote.deviceId,
    remoteFingerprintBase64: remote.fingerprintBase64,
    sessionId: session,
    groupEpoch: 0,
    relayUrl,
    relayAdmission: Object.freeze({
      session,
      access,
      peer: secureRelayPeerFromFingerprint(local.fingerprintBase64),
    }),
    lanUrls: Object.freeze([...lanUrls]),
  });

export const isProfileLanList = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.length <= MAX_LAN_ENDPOINTS && value.every(isPrivateV2Endpoint);

/** Throws "Invalid secure reconnect profile." unless every field holds; further fields are ignored. */
export function assertSecureReconnectProfile(value: unknown): asserts value is SecureReconnectProfile {
  const profile = (value ?? {}) as Partial<Record<keyof SecureReconnectProfile, unknown>>;
  const valid =
    profile.version === 2 &&
    isSixDigits(profile.roomCode) &&
    isSecureId(profile.localDeviceId) &&
    isSecureId(profile.remoteDeviceId) &&
    isFingerprintText(profile.remoteFingerprintBase64) &&
    isSecureId(profile.sessionId) &&
    isWholeNumber(profile.groupEpoch) &&
    isSecureSocketEndpoint(profile.relayUrl) &&
    isSecureRelayAdmission(profile.relayAdmission) &&
    (profile.listenerRemovalSecret === undefined || isSecretToken(profile.listenerRemovalSecret)) &&
    isProfileLanList(profile.lanUrls);
  if (!valid) throw new TypeError("Invalid secure reconnect profile.");
}
