import { activeMembers, sameRef } from "../../group/control/replica.js";
import type { GroupControlMemberRef } from "../../group/records.js";
import { recordSyncWireDiagnostic, syncWireChangeMask } from "../../syncTiming.js";
import { deepCopy } from "../../values/deepCopy.js";
import { deepEqual } from "../../values/equality.js";
import { recordLan } from "../diagnostics/lanStages.js";
import type { MeshState } from "../mesh.js";
import type { GroupLanTrace } from "../options.js";
import type { GroupEndpointMailbox, GroupMeshJournal } from "../records.js";
import { isGroupMeshJournal } from "./isGroupMeshJournal.js";

const MEASURED_FIELDS = [
  "endpointMailboxes",
  "profiles",
  "deliveries",
  "introductions",
  "controlOutbox",
  "pendingMerges",
  "controlGeneration",
  "receivedDeliveryIds",
  "receivedIntroductions",
] as const satisfies readonly (keyof GroupMeshJournal)[];

/** Whether the keys may still be needed: for a notice that waits, or between two members. */
export const endpointIsReferenced = (
  { controlOutbox = [] }: GroupMeshJournal,
  { sessionId, local, remote }: GroupEndpointMailbox,
  members: readonly GroupControlMemberRef[],
): boolean =>
  controlOutbox.some(({ route }) => route.profile.sessionId === sessionId) ||
  [local, remote].every((end) => members.some((member) => sameRef(member, end)));

/**
 * Changes the journal: the one way to do it. The function gets what all earlier changes have left and returns the
 * next journal, without altering anything. Resolves when that is stored, or nothing is different; when it fails, the
 * journal is as before.
 */
export function save(
  mesh: MeshState,
  update: (journal: GroupMeshJournal) => GroupMeshJournal,
  trace?: GroupLanTrace,
): Promise<void> {
  return mesh.writes.run(async () => {
    const { options } = mesh;
    if (trace) recordLan(mesh, "hintSaveStarted", { trace });
    if (mesh.isClosed) throw new Error("Group synchronization is closed.");
    const next = dropUnusedKeys(mesh, update(mesh.journal));
    if (!isGroupMeshJournal(next)) throw new Error("The secure group journal exceeds its safe limit.");
    if (deepEqual(next, mesh.journal)) return;
    recordSyncWireDiagnostic("wire.private", () => ({
      privateChanges: syncWireChangeMask(mesh.journal, next, MEASURED_FIELDS),
    }));
    if (trace) recordLan(mesh, "hintPersistStarted", { trace });
    await options.persist(deepCopy(next));
    if (trace) recordLan(mesh, "hintPersisted", { trace });
    mesh.journal = next;
  });
}

function dropUnusedKeys({ options }: MeshState, journal: GroupMeshJournal): GroupMeshJournal {
  const { endpointMailboxes } = journal;
  if (!endpointMailboxes) return journal;
  const members = activeMembers(options.node.shared.control);
  const kept = endpointMailboxes.filter((mailbox) => endpointIsReferenced(journal, mailbox, members));
  return kept.length === endpointMailboxes.length ? journal : { ...journal, endpointMailboxes: kept };
}
