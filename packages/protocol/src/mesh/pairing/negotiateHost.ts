/*
 * Handles the host's side of a merge, driven by the joiner's messages on one connection. An
 * "offer" makes it work out and store a proposal that goes back as "prepare"; "ready", or "resume"
 * on a later connection, carries the merge out and answers "commit"; "committed" closes the matter
 * and hands the connection on. The steps share one `HostNegotiation`, whose `offeredId` and
 * `committedId` decide which messages still count. An error in a step is reported and goes to the
 * joiner as a "reject" with its text.
 */
import { groupSyncMember, prepareGroupSyncMerge } from "../../group/syncState.js";
import type { ListenerPeerConnection } from "../../v2/listener/types.js";
import { MAX_SECURE_APPLICATION_MESSAGE_BYTES } from "../../v2/records/frame.js";
import { encodeUtf8 } from "../../v2/strictText.js";
import { recordLan } from "../diagnostics/lanStages.js";
import { readClock } from "../mesh.js";
import { isMeshJoinerMessage, MESH, type MeshJoinerMessage, type MeshPrepare } from "../protocol.js";
import type { PendingMerge } from "../records.js";
import { answerBootstrap } from "./answerBootstrap.js";
import {
  commitMerge,
  discardUnusedAdmission,
  findHostMerge,
  finishPending,
  MERGE_UNKNOWN,
  retireUndecided,
  storePending,
} from "./commitMerge.js";
import type { HostNegotiation, PairingMesh } from "./negotiation.js";

/**
 * Reaches the joiner as the text of a "reject". The joiner has stored nothing by then, since
 * "prepare" was never sent.
 */
const ONE_STATE_TOO_MANY = "These groups exceed the sync limit. Both groups were kept.";

/** Talks with a computer that has come in until the two groups are one. `finished` is called when that ends. */
export function negotiateHost(
  mesh: PairingMesh,
  connection: ListenerPeerConnection,
  finished: () => void,
): void {
  recordLan(mesh, "pairingNativeReady");
  // The connection waits with the next message until this one is done.
  const stopListening = connection.onMessage(async (value) => {
    if (mesh.isClosed || !isMeshJoinerMessage(value)) return;
    try {
      await handle(mesh, negotiation, value);
    } catch (error) {
      // Unlike `negotiation.end()`, this leaves the message handler in place, so later messages on
      // the connection are still handled.
      finished();
      const failure = error instanceof Error ? error : new Error("Group synchronization failed.");
      // A computer that has hung up is no failure of this one.
      if (connection.isOpen) mesh.options.onError(failure);
      const { id } = value;
      // The joiner compares this text with its `FINAL_REFUSALS`. `MERGE_UNKNOWN`, for example,
      // makes it retire its stored merge, so a change to the wording changes what the joiner does.
      connection.send({ protocol: MESH, kind: "reject", id, message: failure.message }).catch(() => {});
      await discardUnusedAdmission(mesh, connection.profile.sessionId).catch(() => {});
    }
  });
  // Comes after the handler because `end` needs `stopListening`. The handler can use it only once
  // this line has run, so `onMessage` must not deliver anything before it returns.
  const negotiation: HostNegotiation = {
    connection,
    hasAskedForBootstrap: false,
    end() {
      stopListening();
      finished();
    },
  };
}

async function handle(
  mesh: PairingMesh,
  negotiation: HostNegotiation,
  message: MeshJoinerMessage,
): Promise<void> {
  const { connection } = negotiation;
  const { id } = message;
  switch (message.kind) {
    case "bootstrap":
      return answerBootstrap(mesh, negotiation, id);
    case "offer": {
      if (!connection.freshPairing || negotiation.offeredId !== undefined)
        throw new Error("A new group connection requires a fresh pairing code. Both groups were kept.");
      // Set before `prepare` is awaited: an offer that fails is used up too, and a second one on
      // this connection is refused.
      negotiation.offeredId = id;
      return connection.send(await prepare(mesh, connection, id, message.source));
    }
    case "reject": {
      const isOwnOffer = connection.freshPairing && id === negotiation.offeredId;
      if (message.code !== "proposal-not-accepted" || !isOwnOffer) return;
      if (!findHostMerge(mesh, id, connection)) return;
      await retireUndecided(mesh, id);
      // `retireUndecided` may leave the merge where it is. Then there is no "rejected", which
      // would tell the joiner that nothing comes of it.
      if (findHostMerge(mesh, id, connection)) return;
      await connection.send({ protocol: MESH, kind: "rejected", id });
      negotiation.end();
      return;
    }
    case "ready":
    case "resume": {
      // "resume" is exempt because a joiner that has reconnected made no offer on this connection.
      // For it, `findHostMerge` alone decides.
      if (message.kind === "ready" && (!connection.freshPairing || id !== negotiation.offeredId))
        throw new Error("This connection has not accepted a new group proposal.");
      const merge = findHostMerge(mesh, id, connection);
      if (!merge) throw new Error(MERGE_UNKNOWN);
      // Comes before the "commit" message, so the joiner never hears of a merge that failed here.
      // If only the sending fails, the joiner still has its stored merge and can ask again with
      // "resume".
      await commitMerge(mesh, merge);
      negotiation.committedId = id;
      const { proposal, deliveries } = merge;
      return connection.send({ protocol: MESH, kind: "commit", id, proposal, deliveries });
    }
    case "committed": {
      // The merge may be gone: between two members, a link that was there before has shown it to be done.
      if (id !== negotiation.committedId) return;
      recordLan(mesh, "pairingCommittedReceived");
      await finishPending(mesh, id, true);
      // The handler is gone before `admitPairing` gets the connection, so later traffic no longer
      // passes through this negotiation.
      negotiation.end();
      mesh.calls.admitPairing(connection);
      mesh.options.onPaired?.();
    }
  }
}

/** Works out the one group, and stores that before the joiner hears of it. */
async function prepare(
  mesh: PairingMesh,
  { remoteDeviceId, remoteFingerprintBase64, profile }: ListenerPeerConnection,
  id: string,
  source: PendingMerge["proposal"],
): Promise<MeshPrepare> {
  const { node, localDeviceId } = mesh.options;
  recordLan(mesh, "pairingProposalStarted");
  const remote = groupSyncMember(source, remoteDeviceId, remoteFingerprintBase64);
  // Read once, so that the proposal, the deliveries and the `source` sent to the joiner all rest
  // on the same state. The joiner repeats the calculation from that `source`.
  const state = node.safe;
  const localMember = groupSyncMember(state, localDeviceId);
  const proposal = prepareGroupSyncMerge(
    state,
    source,
    { localMember, remoteMember: remote },
    readClock(mesh),
  );
  const deliveries = mesh.calls.createMergeDeliveries(state, source, proposal);
  const message: MeshPrepare = { protocol: MESH, kind: "prepare", id, source: state, proposal, deliveries };
  // It holds two whole groups, more than the link may be able to carry.
  if (encodeUtf8(JSON.stringify(message)).length > MAX_SECURE_APPLICATION_MESSAGE_BYTES)
    throw new Error(ONE_STATE_TOO_MANY);
  const { clock: remoteClock } = source.document;
  const merge = { id, remote, remoteClock, profile, proposal, deliveries };
  await storePending(mesh, { ...merge, role: "host", phase: "prepared" });
  recordLan(mesh, "pairingPrepared");
  return message;
}
