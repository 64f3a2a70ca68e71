import { sameRef } from "../../group/control/replica.js";
import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import { isRemoteOf, membersOf } from "../journal/routes.js";
import type { MeshState } from "../mesh.js";
import { isMeshLinkMessage, MESH, type MeshReadyProbe } from "../protocol.js";

const PROBE_MS = 1500;

/** Whether a member's program is running and can be counted on. Never fails. */
export async function isDeviceReady(mesh: MeshState, deviceId: string): Promise<boolean> {
  const { options, links } = mesh;
  const member = membersOf(mesh).find((candidate) => candidate.deviceId === deviceId);
  if (mesh.isClosed || !member) return false;
  if (deviceId === options.localDeviceId) return options.isApplicationActive?.() ?? true;
  const connections = [...links.connections.keys()].filter(
    (connection) => connection.isOpen && isRemoteOf(connection, member),
  );
  const isReady = await probeGroupMemberReady(connections, options.createId());
  // It may have been removed meanwhile, or have come back as somebody else.
  return isReady && !mesh.isClosed && membersOf(mesh).some((current) => sameRef(current, member));
}

/** Asks a member on all its links; the first answer counts, and none in time is a no. */
export function probeGroupMemberReady(
  connections: readonly Pick<GroupPeerConnection, "onMessage" | "send">[],
  requestId: string,
  limitMs = PROBE_MS,
): Promise<boolean> {
  if (connections.length === 0) return Promise.resolve(false);
  return new Promise((resolve) => {
    const finish = (isReady: boolean) => {
      clearTimeout(timer);
      for (const stop of subscriptions) stop();
      resolve(isReady);
    };
    const timer = setTimeout(finish, limitMs, false);
    const subscriptions = connections.map((connection) =>
      connection.onMessage((value) => {
        if (isMeshLinkMessage(value) && value.kind === "ready-result" && value.requestId === requestId)
          finish(value.ready);
      }),
    );
    const probe: MeshReadyProbe = { protocol: MESH, kind: "ready-probe", requestId };
    for (const connection of connections) connection.send(probe).catch(() => {});
  });
}
