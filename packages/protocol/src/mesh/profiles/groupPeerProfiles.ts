import {
  assertSecureReconnectProfile,
  type SecureReconnectProfile,
} from "../../v2/transport/reconnectProfile.js";
import { secureRelayPeerFromFingerprint } from "../../v2/transport/relayAdmission.js";
import { type GroupPeerPairRecord, isGroupPeerPairRecord } from "./groupPeerPairs.js";

/** How one device reaches each member that it has a record with. Throws for malformed records or relay addresses. */
export function groupPeerProfilesForDevice(
  pairs: readonly GroupPeerPairRecord[],
  localDeviceId: string,
  relayUrl: string,
): SecureReconnectProfile[] {
  if (!pairs.every(isGroupPeerPairRecord)) throw new Error("invalid_group_peer_introduction");
  return pairs
    .filter(({ left, right }) => left.deviceId === localDeviceId || right.deviceId === localDeviceId)
    .map(({ left, right, roomCode, sessionId, access }) => {
      const [local, remote] = left.deviceId === localDeviceId ? [left, right] : [right, left];
      const peer = secureRelayPeerFromFingerprint(local.fingerprintBase64);
      const profile: SecureReconnectProfile = {
        version: 2,
        roomCode,
        localDeviceId,
        remoteDeviceId: remote.deviceId,
        remoteFingerprintBase64: remote.fingerprintBase64,
        sessionId,
        groupEpoch: 0,
        relayUrl,
        lanUrls: [],
        relayAdmission: { session: sessionId, access, peer },
      };
      assertSecureReconnectProfile(profile);
      return profile;
    });
}
