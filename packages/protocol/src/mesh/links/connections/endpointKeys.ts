import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { sha256HexOfText } from "../../../values/incrementalSha256.js";
import { endpointMailboxOf, withEndpointMailbox } from "../../journal/lists.js";
import { isRemoteOf, localMemberOf, membersOf, routeForConnection } from "../../journal/routes.js";
import { save } from "../../journal/saveJournal.js";
import {
  acceptGroupEndpointMailboxKey,
  ensureGroupEndpointMailbox,
} from "../../mailbox/groupEndpointMailbox.js";
import type { Mesh, MeshState } from "../../mesh.js";
import type { MeshEndpointMailboxKey, MeshEndpointMailboxKeyAck } from "../../protocol.js";
import type { GroupEndpointMailbox, GroupMeshJournal, GroupMeshRoute } from "../../records.js";
import { sendQuietly } from "./sendQuietly.js";

// Each end of a route draws the key for the notices that it receives, and tells it the other one on every link until
// that has acknowledged it there.

/** Tells the other end this end's key, unless it has acknowledged it on this link. Never fails. */
export async function exchangeEndpointKey(mesh: MeshState, connection: GroupPeerConnection): Promise<void> {
  const route = routeForConnection(mesh, connection);
  const sessionId = route?.profile.sessionId;
  const isKnown = () => mesh.links.connections.get(connection)?.endpointKeyAcks.has(sessionId!) ?? true;
  if (!route || !sessionId || isKnown()) return;
  try {
    const { receiveKey } = await saveMailbox(mesh, route);
    if (!isKnown()) sendQuietly(connection, { kind: "endpoint-mailbox-key", sessionId, key: receiveKey });
  } catch {
    // The next tick tries again.
  }
}

/** Keeps the other end's key and acknowledges it. A key that must not be taken gets no answer. Never fails. */
export async function receiveEndpointKey(
  mesh: Mesh<"flushControls">,
  connection: GroupPeerConnection,
  { sessionId, key }: MeshEndpointMailboxKey,
): Promise<void> {
  const route = routeForConnection(mesh, connection);
  if (route?.profile.sessionId !== sessionId) return;
  try {
    await saveMailbox(mesh, route, (mailbox) => acceptGroupEndpointMailboxKey(mailbox, key, mailbox.remote));
  } catch {
    return;
  }
  sendQuietly(connection, { kind: "endpoint-mailbox-key-ack", sessionId, id: sha256HexOfText(key) });
  mesh.calls.flushControls();
}

export function receiveEndpointKeyAck(
  { journal, links }: MeshState,
  connection: GroupPeerConnection,
  { sessionId, id }: MeshEndpointMailboxKeyAck,
): void {
  const mailbox = journal.endpointMailboxes?.find(
    (known) => known.sessionId === sessionId && isRemoteOf(connection, known.remote),
  );
  if (mailbox && id === sha256HexOfText(mailbox.receiveKey))
    links.connections.get(connection)?.endpointKeyAcks.add(sessionId);
}

/** Stores the keys of a route, drawn now if there are none. Fails when an end is no member any more. */
async function saveMailbox(
  mesh: MeshState,
  route: GroupMeshRoute,
  change = (mailbox: GroupEndpointMailbox) => mailbox,
): Promise<GroupEndpointMailbox> {
  let saved: GroupEndpointMailbox | undefined;
  await save(mesh, (journal) => {
    saved = change(ensureMailbox(mesh, journal, route));
    return withEndpointMailbox(journal, saved);
  });
  return saved!;
}

function ensureMailbox(
  mesh: MeshState,
  journal: GroupMeshJournal,
  route: GroupMeshRoute,
): GroupEndpointMailbox {
  const { profile } = route;
  const { sessionId } = profile;
  const members = membersOf(mesh);
  const local = localMemberOf(mesh, members);
  const remote = members.find((member) => isRemoteOf(profile, member));
  if (!local || !remote) throw new Error("An end of the route is no longer a member of the group.");
  const scope = { sessionId, local, remote };
  return ensureGroupEndpointMailbox(endpointMailboxOf(journal, route), scope, mesh.options.randomBytes);
}
