import { socketConnection } from "../../../group/channel/socketConnection.js";
import {
  beginLan,
  GROUP_LAN_REASONS,
  type GroupLanReason,
  groupLanFailureReason,
  recordLan,
} from "../../diagnostics/lanStages.js";
import { membersOf, routeIsCurrent } from "../../journal/routes.js";
import type { Mesh, MeshState } from "../../mesh.js";
import { openSecureSocket } from "../../openSecureSocket.js";
import type { GroupIntroduction, GroupMeshRoute } from "../../records.js";
import { admit, type LinkMesh } from "../connections/admit.js";
import type { GroupMeshCloudPeer } from "../linksState.js";
import { findIntroducedRoutes, joinIntroduced } from "./introducedRoutes.js";

/** What the calls over the cloud relay need of the other folders. */
export type CloudMesh = LinkMesh & Mesh<"introduce">;

const FIRST_DELAY_MS = 500;
const MAX_DOUBLINGS = 6;
const MAX_DELAY_MS = 30_000;
/** The end that asks comes a little after the one that answers. */
const INITIATOR_DELAY_MS = 200;

/** How long to wait after so many calls in a row that have come to nothing, from 1 on. */
export function cloudRetryDelay(failures: number, isResponder: boolean): number {
  const doublings = Math.min(MAX_DOUBLINGS, failures - 1);
  const delay = doublings === 0 ? 0 : Math.min(MAX_DELAY_MS, FIRST_DELAY_MS * 2 ** doublings);
  return isResponder ? delay : delay + INITIATOR_DELAY_MS;
}

/**
 * Calls the other end of a route over the cloud relay, again and again, until there is a link in the local network or
 * the route is good for nothing any more. There must be no calls for this route yet.
 */
export function dialCloud(mesh: CloudMesh, route: GroupMeshRoute): void {
  const { links, options } = mesh;
  const { profile } = route;
  const { sessionId } = profile;
  const isResponder = profile.localDeviceId > profile.remoteDeviceId;
  let failures = 0;

  const isCurrent = () => routeIsCurrent(route, membersOf(mesh));

  function call(): void {
    const introduction = isCurrent() ? undefined : findIntroduction(mesh, sessionId);
    if (mesh.isClosed || !(introduction || isCurrent())) {
      links.peers.delete(sessionId);
      return;
    }
    const trace = beginLan(mesh, isResponder ? "cloudDialResponder" : "cloudDialInitiator");
    let reason: GroupLanReason = GROUP_LAN_REASONS.closed;
    const socket = openSecureSocket(mesh, {
      target: { mode: "peer", profile: { ...profile, lanUrls: [] } },
    });
    const peer: GroupMeshCloudPeer = { socket, retryNow: call };
    const isInUse = () => !mesh.isClosed && links.peers.get(sessionId) === peer;
    links.peers.set(sessionId, peer);

    socket.onopen = () => {
      if (!isInUse()) {
        socket.close();
        return;
      }
      recordLan(mesh, "cloudReady", { trace });
      const connection = socketConnection(socket, profile, options.onError);
      const use = () => {
        if (!isInUse()) {
          socket.close();
          return;
        }
        peer.stop = admit(mesh, connection, "cloud");
        // Not before: a newcomer who can't be taken in must not be called without a pause.
        failures = 0;
      };
      if (introduction && !isCurrent()) peer.stop = joinIntroduced(mesh, connection, introduction, use);
      else use();
    };
    socket.onerror = ({ error }) => {
      reason = groupLanFailureReason(error.message);
      recordLan(mesh, "cloudSecureFailed", { trace, reason });
    };
    socket.onclose = () => {
      recordLan(mesh, "cloudClosed", { trace, reason });
      peer.stop?.();
      if (!isInUse()) return;
      if (links.lanPeers.get(sessionId)?.opened) {
        links.peers.delete(sessionId);
        return;
      }
      failures++;
      const delayMs = cloudRetryDelay(failures, isResponder);
      recordLan(mesh, "cloudRetryScheduled", { trace, reason, delayMs });
      peer.retry = setTimeout(call, delayMs);
    };
  }
  call();
}

const findIntroduction = (mesh: MeshState, sessionId: string): GroupIntroduction | undefined =>
  findIntroducedRoutes(mesh).find(({ route }) => route.profile.sessionId === sessionId)?.introduction;
