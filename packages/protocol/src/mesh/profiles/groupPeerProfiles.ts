/*
 * Picks the pair records that name one device and turns each into a reconnect profile seen from
 * that device's side. The result keeps the order of the records and is empty when none names it.
 */
import {
  assertSecureReconnectProfile,
  createReconnectProfile,
  type SecureReconnectProfile,
} from "../../v2/transport/reconnectProfile.js";
import { type GroupPeerPairRecord, isGroupPeerPairRecord } from "./groupPeerPairs.js";

/** How one device reaches each member that it has a record with. Throws for malformed records or relay addresses. */
export function groupPeerProfilesForDevice(
  pairs: readonly GroupPeerPairRecord[],
  localDeviceId: string,
  relayUrl: string,
): SecureReconnectProfile[] {
  // The whole list is tested before filtering, so one malformed record between two other devices
  // also fails the call.
  if (!pairs.every(isGroupPeerPairRecord)) throw new Error("invalid_group_peer_introduction");
  return pairs
    .filter(({ left, right }) => left.deviceId === localDeviceId || right.deviceId === localDeviceId)
    .map(({ left, right, roomCode, sessionId, access }) => {
      // The device may stand on either side of a record, while the profile needs its own end
      // first.
      const [local, remote] = left.deviceId === localDeviceId ? [left, right] : [right, left];
      const profile = createReconnectProfile(local, remote, {
        roomCode,
        relayUrl,
        session: sessionId,
        access,
      });
      assertSecureReconnectProfile(profile);
      return profile;
    });
}
