import type { PairingGroupState } from "@vantorel/protocol";
import {
  createReconnectProfile,
  digestToken,
  type SecurePeerRecord,
  type SecureReconnectProfile,
} from "@vantorel/protocol/v2";

/** Keep the two tokens of a pair apart. Every version must have the same texts. */
const DOMAIN = "vantorel.mobile-peers.v1";

/**
 * How a phone reaches each other phone of its group through the cloud relay. Phones don't pair with one another: both
 * ends of a pair get the same tokens, which follow from secrets that only this desktop has of both.
 */
export function createMobilePeerProfiles(
  roomCode: string,
  { groupId, members }: PairingGroupState,
  localDeviceId: string,
  relayUrl: string,
  peers: readonly SecurePeerRecord[],
): SecureReconnectProfile[] {
  const phoneIds = new Set(
    members.filter(({ deviceKind }) => deviceKind === "mobile").map(({ deviceId }) => deviceId),
  );
  const phones = new Map(
    peers.filter(({ deviceId }) => phoneIds.has(deviceId)).map((peer) => [peer.deviceId, peer]),
  );
  const local = phones.get(localDeviceId);
  if (!local) return [];
  // Without a function of comparison the order is that of the code units, the same everywhere.
  const roster = members.map(({ deviceId }) => deviceId).sort();

  return [...phones.values()]
    .filter((phone) => phone !== local)
    .map((remote) => {
      const pair = local.deviceId < remote.deviceId ? [local, remote] : [remote, local];
      const material = JSON.stringify([
        groupId,
        roomCode,
        roster,
        pair.map(({ deviceId, fingerprintBase64, session, access }) => [
          deviceId,
          fingerprintBase64,
          session,
          access,
        ]),
      ]);
      const derive = (purpose: string) => digestToken(`${DOMAIN}\0${purpose}\0${material}`);
      const secrets = { session: derive("session"), access: derive("access") };
      return createReconnectProfile(local, remote, { roomCode, relayUrl, ...secrets });
    });
}
