import { activeMembers } from "../../../group/control/replica.js";
import type { GroupSyncState } from "../../../group/records.js";
import { groupSyncMember } from "../../../group/syncState.js";
import type { GroupPeerConnection } from "../../../v2/transport/peerConnection.js";
import { introducedControl } from "../../deliveries/introducedControl.js";
import { hasReceipts } from "../../journal/hasReceipts.js";
import { routeIsCurrent } from "../../journal/routes.js";
import type { Mesh, MeshState } from "../../mesh.js";
import type { GroupIntroduction, GroupMeshRoute } from "../../records.js";
import { readOfferedState } from "../connections/pendingMergeState.js";
import { sendQuietly } from "../connections/sendQuietly.js";

// While this computer was away, another member's group and its own became one. An introduction tells of that and brings
// routes to the newcomers, who are called although they are no members here yet.

interface IntroducedRoute {
  readonly route: GroupMeshRoute;
  readonly introduction: GroupIntroduction;
}

/** The routes to everybody who belongs to the group once the introductions are carried out. */
export const findIntroducedRoutes = ({ journal, options }: MeshState): IntroducedRoute[] =>
  (journal.introductions ?? []).flatMap((introduction) => {
    const control = introducedControl(options.node.shared.control, introduction);
    if (!control) return [];
    const members = activeMembers(control);
    return introduction.deliveries
      .filter(({ route }) => routeIsCurrent(route, members))
      .map(({ route }) => ({ route, introduction }));
  });

/**
 * Takes the group over from a newcomer as soon as he shows what the introduction tells of, and the routes into use; then
 * calls `onJoined`. Closes the link when that fails. The result ends the wait.
 */
export function joinIntroduced(
  mesh: Mesh<"introduce">,
  connection: GroupPeerConnection,
  { merges, deliveries }: GroupIntroduction,
  onJoined: () => void,
): () => void {
  const { options, calls } = mesh;
  const join = async (state: GroupSyncState) => {
    const { remoteDeviceId, remoteFingerprintBase64 } = connection;
    const remote = groupSyncMember(state, remoteDeviceId, remoteFingerprintBase64);
    await options.node.commitPairing(state, remote);
    await calls.introduce(deliveries);
    onJoined();
  };
  const stop = connection.onMessage((value) => {
    const state = readOfferedState(value);
    if (!state || !hasReceipts(state.control, merges)) return;
    stop();
    join(state).catch((error) => {
      if (!mesh.isClosed) options.onError(error);
      connection.close();
    });
  });
  sendQuietly(connection, { kind: "introduction-state-request" });
  return stop;
}
