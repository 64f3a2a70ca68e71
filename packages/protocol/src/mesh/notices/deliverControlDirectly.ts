import { socketConnection } from "../../group/channel/socketConnection.js";
import { noticesForMembers, withoutDelivered } from "../journal/controlOutbox.js";
import { save } from "../journal/saveJournal.js";
import { type MeshState, readClock } from "../mesh.js";
import { openSecureSocket } from "../openSecureSocket.js";
import { isMeshLinkMessage, MESH } from "../protocol.js";
import type { ControlOutboxEntry } from "../records.js";

const RETRY_MS = 30_000;
/** The recipient has so long to come to the relay, and to answer. */
const LONGEST_DELIVERY_MS = 30_000;
/**
 * Many may have been removed who never come back; this computer has only so many places at the cloud relay. Members are few,
 * and wait for none of those.
 */
const MAX_DELIVERIES_AT_ONCE = 8;

/**
 * Tries to hand a notice to its recipient on a connection of its own, which carries nothing else: the recipient may
 * belong to the group no longer. Does nothing while the last try is recent, or the ordinary link is being made.
 */
export function deliverControlDirectly(mesh: MeshState, entry: ControlOutboxEntry): void {
  const { options, notices, links } = mesh;
  const { notice, commitDigest: id, route } = entry;
  const { profile } = route;
  const { sessionId } = profile;
  const now = readClock(mesh);
  const isBusy =
    links.peers.has(sessionId) ||
    notices.connections.has(sessionId) ||
    (notices.connections.size >= MAX_DELIVERIES_AT_ONCE && !isForMember(mesh, entry));
  if (!notice || mesh.isClosed || isBusy || now < (notices.dialRetryAt.get(sessionId) ?? 0)) return;
  notices.dialRetryAt.set(sessionId, now + RETRY_MS);

  const socket = openSecureSocket(mesh, { target: { mode: "peer", profile } });
  notices.connections.set(sessionId, socket);
  const timer = setTimeout(() => socket.close(), LONGEST_DELIVERY_MS);
  socket.onerror = () => socket.close();
  socket.onclose = () => {
    clearTimeout(timer);
    notices.connections.delete(sessionId);
  };
  socket.onopen = () => {
    const connection = socketConnection(socket, profile, options.onError);
    connection.onMessage((message) => {
      if (!isMeshLinkMessage(message) || message.kind !== "control-notice-ack" || message.id !== id) return;
      finishNotice(mesh, entry)
        // It is sent again then, which does no harm.
        .catch(() => {})
        .finally(() => connection.close());
    });
    connection.send({ protocol: MESH, kind: "control-notice", id, notice }).catch(() => connection.close());
  };
}

const isForMember = ({ options }: MeshState, entry: ControlOutboxEntry): boolean =>
  noticesForMembers([entry], options.node.shared).length > 0;

/** The recipient has the notice, or finds it. */
export function finishNotice(mesh: MeshState, entry: ControlOutboxEntry): Promise<void> {
  if (isForMember(mesh, entry)) mesh.notices.knownDigest = entry.commitDigest;
  return save(mesh, (journal) => withoutDelivered(journal, entry));
}

/** Ends all deliveries under way. Their notices stay in the journal. */
export function closeNotices({ notices }: MeshState): void {
  for (const socket of notices.connections.values()) socket.close();
  notices.connections.clear();
}
