/*
 * Handles the joiner's side of a merge, from the first "offer", or a "resume" for a stored merge,
 * to an `outcome` that settles once. Host messages pass through a serial queue into `handle`:
 * "prepare" is recalculated and stored by `accept` before "ready" goes out, and "commit" is
 * checked against the journal before it is carried out. A proposal that differs is declined, and
 * then only the host's "rejected", a failed connection or the timeout ends the wait.
 */
import { groupSyncMember, prepareGroupSyncMerge } from "../../group/syncState.js";
import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import { SerialQueue } from "../../values/serialQueue.js";
import { recordLan } from "../diagnostics/lanStages.js";
import { readClock } from "../mesh.js";
import { isMeshHostMessage, MESH, type MeshHostMessage, type MeshPrepare } from "../protocol.js";
import type { PendingMerge } from "../records.js";
import { commitMerge, MERGE_REMOVED, MERGE_UNKNOWN, retireUndecided, storePending } from "./commitMerge.js";
import { NEGOTIATION_TIMEOUT_MS, type PairingMesh } from "./negotiation.js";
import { isSameProposal } from "./pendingMerges.js";

/** After these words a host will never carry the merge out. */
const FINAL_REFUSALS: readonly string[] = [
  MERGE_UNKNOWN,
  MERGE_REMOVED,
  "This pending group enrollment was removed or changed. Scan a fresh pairing code.",
];

export interface JoinerNegotiation {
  /** Resolves when the two groups are one on this computer; fails with a text for the user. */
  readonly outcome: Promise<void>;
  /** The connection has failed: so does this, unless what has arrived already ends it otherwise. */
  readonly fail: (error: Error) => void;
}

/** Talks with a host until the two groups are one: from the beginning, or to go on with a merge. */
export function negotiateJoiner(
  mesh: PairingMesh,
  connection: GroupPeerConnection,
  mergeId: string,
  isResumed: boolean,
): JoinerNegotiation {
  recordLan(mesh, "pairingNativeReady");
  // Kept for the whole negotiation: the offer carries this state, and `accept` calculates from it
  // again. If the node's state were read anew, a change in between could make the two proposals
  // differ.
  const source = mesh.options.node.safe;
  const messages = new SerialQueue();
  let resolve = () => {};
  let reject: (error: Error) => void = () => {};
  const outcome = new Promise<void>((onDone, onFailed) => {
    resolve = onDone;
    reject = onFailed;
  });
  // Keeps an early failure from counting as an unhandled rejection. Whoever awaits `outcome` still
  // gets the error.
  outcome.catch(() => {});
  let declined: Error | undefined;

  const timer = setTimeout(() => {
    // Rejects before closing, so this text wins over an error that the closing brings through
    // `fail`: a promise settles only once.
    reject(declined ?? new Error("Group connection timed out. A committed merge will resume on reconnect."));
    connection.close();
  }, NEGOTIATION_TIMEOUT_MS);
  // After this no timer ends an idle negotiation, so whoever owns the connection has to call
  // `fail` when it closes.
  connection.onClose(() => clearTimeout(timer));
  const stopListening = connection.onMessage((value) => {
    if (!isMeshHostMessage(value) || value.id !== mergeId) return;
    messages
      .run(() => handle(value))
      .catch((error: Error) => {
        clearTimeout(timer);
        reject(error);
        if (!mesh.isClosed) mesh.options.onError(error);
      });
  });

  async function handle(message: MeshHostMessage): Promise<void> {
    // After declining, even a "commit" is ignored. "rejected" confirms that the host has dropped
    // the merge, and throwing then settles `outcome` with the original reason.
    if (declined) {
      if (message.kind === "rejected") throw declined;
      return;
    }
    if (message.kind === "reject") {
      const { message: reason = "The groups could not be merged." } = message;
      // Other reasons leave a stored merge in the journal, so that it can be resumed later.
      if (FINAL_REFUSALS.includes(reason)) await retireUndecided(mesh, mergeId);
      throw new Error(reason);
    }
    if (message.kind === "prepare") {
      // `accept` has stored the merge before "ready" is sent. If the link breaks after that, the
      // journal still knows which merge to ask the host about.
      if (await accept(mesh, connection, source, message)) await tell("ready");
      else {
        // Set before the "reject" goes out, so that the host's answer already finds it.
        declined = new Error("The devices could not agree on the group merge. Both groups were kept.");
        await tell("reject", { code: "proposal-not-accepted" });
      }
    }
    if (message.kind === "commit") {
      // Looked up in the journal rather than remembered from "prepare", because after a "resume"
      // the proposal was accepted on an earlier connection.
      const merge = mesh.journal.pendingMerges.find(({ id }) => id === mergeId);
      if (!merge || !isSameProposal(merge.proposal, message.proposal))
        throw new Error("The group commit does not match its accepted proposal.");
      if (merge.role !== "joiner")
        throw new Error("Only a joining device can complete its admission with the host commit.");
      await commitMerge(mesh, merge);
      await tell("committed").catch((error) => {
        // The host finds out from this computer's state.
        if (connection.isOpen) throw error;
      });
      clearTimeout(timer);
      stopListening();
      mesh.calls.admitPairing(connection);
      mesh.options.onPaired?.();
      resolve();
    }
  }

  const tell = (kind: string, fields: object = {}) =>
    connection.send({ protocol: MESH, kind, id: mergeId, ...fields });
  // The handler is registered by now, so a quick answer isn't missed. A resumed merge sends only
  // its id, since both sides have stored the rest.
  (isResumed ? tell("resume") : tell("offer", { source })).catch(reject);
  // Waits for messages that have already arrived. If "commit" came just before the connection
  // failed, `handle` resolves `outcome` first and this rejection has no effect.
  return { outcome, fail: (error) => void messages.settled().then(() => reject(declined ?? error)) };
}

/** Stores the host's proposal when this computer comes to the same one; false when it doesn't. */
async function accept(
  mesh: PairingMesh,
  { remoteDeviceId, remoteFingerprintBase64, profile }: GroupPeerConnection,
  source: PendingMerge["proposal"],
  { id, source: hostSource, proposal: proposed, deliveries }: MeshPrepare,
): Promise<boolean> {
  recordLan(mesh, "pairingProposalStarted");
  const remote = groupSyncMember(hostSource, remoteDeviceId, remoteFingerprintBase64);
  const localMember = groupSyncMember(source, mesh.options.localDeviceId);
  // The host makes the same call with both states and both members swapped, so the result must not
  // depend on which side is local. A difference ends in a declined merge.
  const proposal = prepareGroupSyncMerge(
    source,
    hostSource,
    { localMember, remoteMember: remote },
    readClock(mesh),
  );
  // Returns before `storePending`, so a declined proposal leaves no trace in this journal.
  if (!isSameProposal(proposal, proposed)) return false;
  const { clock: remoteClock } = hostSource.document;
  const merge = { id, remote, remoteClock, profile, proposal, deliveries };
  await storePending(mesh, { ...merge, role: "joiner", phase: "prepared" });
  recordLan(mesh, "pairingPrepared");
  return true;
}
