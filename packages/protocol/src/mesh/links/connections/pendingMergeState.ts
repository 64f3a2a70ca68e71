import { GROUP_PROTOCOL } from "../../../group/channel/messages.js";
import type { GroupSyncState } from "../../../group/records.js";
import { isGroupSyncState } from "../../../group/syncState.js";
import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { isRecord } from "../../../values/primitives.js";
import { hasReceipts } from "../../journal/hasReceipts.js";
import { isRemoteOf } from "../../journal/routes.js";
import { type Mesh, type MeshState, readClock } from "../../mesh.js";
import type { PendingMerge } from "../../records.js";
import { sendQuietly } from "./sendQuietly.js";

const REQUEST_INTERVAL_MS = 10_000;

/** The group's state in a message of the replica channel; null when there is none, or no valid one. */
export const readOfferedState = (value: unknown): GroupSyncState | null =>
  isRecord(value) && value.protocol === GROUP_PROTOCOL && isGroupSyncState(value.state) ? value.state : null;

const findCommitted = ({ journal }: MeshState, connection: GroupPeerConnection): PendingMerge[] =>
  journal.pendingMerges.filter(
    ({ phase, remote }) => phase === "committed" && isRemoteOf(connection, remote),
  );

/** Asks the other end for its state when a merge with it is done here and its own word for that never came. */
export function requestPendingMergeState(mesh: MeshState, connection: GroupPeerConnection): void {
  const admitted = mesh.links.connections.get(connection);
  if (!admitted || findCommitted(mesh, connection).length === 0) return;
  const now = readClock(mesh);
  const { requestedPendingStateAt: last } = admitted;
  if (last !== undefined && now - last < REQUEST_INTERVAL_MS) return;
  admitted.requestedPendingStateAt = now;
  sendQuietly(connection, { kind: "introduction-state-request" });
}

/** Finishes the merges that the other end's state shows to be done there too. */
export function finishShownMerges(
  mesh: Mesh<"finishPending">,
  connection: GroupPeerConnection,
  value: unknown,
): void {
  const merges = findCommitted(mesh, connection);
  // Reading a whole state takes long; hardly ever is there a merge to read it for.
  const state = merges.length > 0 ? readOfferedState(value) : null;
  if (!state) return;
  for (const { id, proposal } of merges)
    if (hasReceipts(state.control, proposal.merges))
      mesh.calls.finishPending(id).catch((error) => mesh.isClosed || mesh.options.onError(error));
}
