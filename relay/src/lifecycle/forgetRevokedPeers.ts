import type { SecureGateway } from "../model/secureGateway.js";
import type { RelayState } from "../relayState.js";

/** Makes up for removals that the gateway's store missed: a device enrolled in no room is no peer any more. */
export async function forgetRevokedPeers({ rooms }: RelayState, gateway: SecureGateway): Promise<void> {
  const enrolled = new Set(
    [...rooms.values()].flatMap(({ group, deviceCredentials }) =>
      group.members.map(({ deviceId }) => deviceId).filter((id) => deviceCredentials.has(id)),
    ),
  );
  for (const { revokedDeviceIds } of rooms.values())
    for (const deviceId of revokedDeviceIds)
      if (!enrolled.has(deviceId)) await gateway.removePeer(deviceId).catch(() => {});
}
