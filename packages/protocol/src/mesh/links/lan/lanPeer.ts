import { socketConnection } from "../../../group/channel/socketConnection.js";
import type { SecureRouteDiagnostic } from "../../../v2/transport/types.js";
import type { RawSocket } from "../../../v2/wire/rawSocket.js";
import {
  beginLan,
  GROUP_LAN_REASONS,
  type GroupLanStage,
  groupLanFailureReason,
  recordLan,
} from "../../diagnostics/lanStages.js";
import { membersOf, routeIsCurrent } from "../../journal/routes.js";
import { type Mesh, readClock } from "../../mesh.js";
import { openSecureSocket } from "../../openSecureSocket.js";
import type { GroupMeshRoute } from "../../records.js";
import { admit, type LinkMesh } from "../connections/admit.js";
import type { GroupMeshLanHint, GroupMeshLanPeer } from "../linksState.js";
import { hintIsCurrent, sameHintRoute } from "./lanHints.js";
import { sendLanReadiness } from "./sendLanReadiness.js";

/** What links in the local network need of the other folders. */
export type LanMesh = LinkMesh & Mesh<"reconcile">;

/** For the way there, the handshake and the proof that both ends are ready, together. */
const ADMISSION_MS = 12_000;
const RETRY_MS = 30_000;

const ROUTE_STAGES: Readonly<Record<SecureRouteDiagnostic["phase"], GroupLanStage>> = {
  attempt: "endpointAttempt",
  authenticated: "authenticated",
  failed: "endpointFailed",
  selected: "selected",
};

export interface LanPeerOptions {
  /** The other end's own call, taken in place of calling it. */
  readonly raw?: RawSocket;
  /** The advice that the call goes by. */
  readonly hint?: GroupMeshLanHint;
  /** It has to prove itself beside the link in use. */
  readonly isReplacement?: boolean;
}

/** Begins a link to a member in the local network, unless one has begun or the route no longer holds. */
export function openLanPeer(
  mesh: LanMesh,
  route: GroupMeshRoute,
  { raw, hint, isReplacement = false }: LanPeerOptions = {},
): void {
  const { links, options } = mesh;
  const { sessionId } = route.profile;
  const peers = isReplacement ? links.lanReplacements : links.lanPeers;
  if (mesh.isClosed || peers.has(sessionId) || !isUsable(mesh, { route, hint })) return;

  const admissionId = options.createId();
  const trace = beginLan(mesh, raw ? "accept" : "dial");
  const socket = openSecureSocket(mesh, {
    target: { mode: "peer", profile: route.profile },
    peerLanOnly: true,
    acceptedPeerSocket: raw,
    onTransportOpen: () => recordLan(mesh, "transportOpen", { trace }),
    onRouteDiagnostic: ({ phase, errorCode }) =>
      recordLan(mesh, ROUTE_STAGES[phase], {
        trace,
        reason: phase === "failed" ? groupLanFailureReason(errorCode) : GROUP_LAN_REASONS.none,
      }),
  });
  const peer: GroupMeshLanPeer = {
    route,
    socket,
    trace,
    hint,
    admissionId,
    isAccepted: raw !== undefined,
    opened: false,
    remoteReady: false,
  };
  peers.set(sessionId, peer);
  peer.timeout = setTimeout(() => {
    recordLan(mesh, "admissionTimeout", { trace, reason: GROUP_LAN_REASONS.timeout });
    socket.close(4408, "Secure LAN admission timed out");
    endLanPeer(mesh, peer);
  }, ADMISSION_MS);
  socket.onopen = () => takeIntoUse(mesh, peer);
  socket.onerror = ({ error }) =>
    recordLan(mesh, "secureFailed", { trace, reason: groupLanFailureReason(error.message) });
  socket.onclose = () => {
    recordLan(mesh, "closed", { trace, reason: GROUP_LAN_REASONS.closed });
    endLanPeer(mesh, peer);
  };
}

/** Takes a call from the local network. False when it must be refused: the socket is then still the caller's. */
export function acceptLanSocket(mesh: LanMesh, sessionId: string, raw: RawSocket): boolean {
  const { links, options, journal } = mesh;
  const members = membersOf(mesh);
  const route = journal.profiles.find(
    (known) =>
      known.profile.sessionId === sessionId &&
      known.profile.localDeviceId === options.localDeviceId &&
      routeIsCurrent(known, members),
  );
  const peer = links.lanPeers.get(sessionId);
  const isBusy = links.lanReplacements.has(sessionId) || peer?.opened === false;
  if (mesh.isClosed || !options.lanUrls?.length || !route || isBusy) return false;
  openLanPeer(mesh, route, { raw, isReplacement: peer !== undefined });
  return true;
}

/** Hangs up on a peer that is in none of the lists any more. */
export function dropLanPeer(peer: GroupMeshLanPeer, reason?: string): void {
  clearTimeout(peer.timeout);
  peer.stop?.();
  peer.socket.close(1000, reason);
}

/**
 * A link is over, or as good as that: a dead line is closed long after it was hung up. The member is called by other
 * ways now, and in the local network after a while. Calling it again does nothing.
 */
export function endLanPeer(mesh: LanMesh, peer: GroupMeshLanPeer): void {
  const { links } = mesh;
  const { sessionId } = peer.route.profile;
  clearTimeout(peer.timeout);
  peer.stop?.();
  if (links.lanReplacements.get(sessionId) === peer) links.lanReplacements.delete(sessionId);
  if (links.lanPeers.get(sessionId) !== peer) return;
  links.lanPeers.delete(sessionId);
  links.lanRetryAt.set(sessionId, readClock(mesh) + RETRY_MS);
  const { trace } = peer;
  recordLan(mesh, "retryScheduled", { trace, reason: GROUP_LAN_REASONS.closed, delayMs: RETRY_MS });
  if (!mesh.isClosed) mesh.calls.reconcile();
}

/** The other end is who it should be: the link is used, and has to show that it carries messages both ways. */
function takeIntoUse(mesh: LanMesh, peer: GroupMeshLanPeer): void {
  const { links, options, journal } = mesh;
  const { route, socket, trace } = peer;
  const { sessionId } = route.profile;
  const isReplacement =
    links.lanReplacements.get(sessionId) === peer &&
    journal.profiles.some((known) => sameHintRoute(known, route));
  const isWanted = isReplacement || links.lanPeers.get(sessionId) === peer;
  if (mesh.isClosed || !isWanted || !isUsable(mesh, peer)) {
    socket.close();
    return;
  }
  peer.opened = true;
  recordLan(mesh, "secureReady", { trace });
  links.lanRetryAt.delete(sessionId);
  peer.connection = socketConnection(socket, route.profile, options.onError);
  peer.stop = admit(mesh, peer.connection, "lan");
  sendLanReadiness(mesh, peer, peer.connection, "lan-ready", peer.admissionId);
}

function isUsable(mesh: LanMesh, { route, hint }: Pick<GroupMeshLanPeer, "route" | "hint">): boolean {
  const members = membersOf(mesh);
  return routeIsCurrent(route, members) && (!hint || hintIsCurrent(mesh, hint, members));
}
