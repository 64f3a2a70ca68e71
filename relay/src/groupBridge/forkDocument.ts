import {
  forkGroupDocumentReplica,
  type GroupSyncState,
  repairGroupDocumentReplicaOrigins,
} from "@vantorel/protocol/group";

/** The notes of one group for another, and how their ids change on the way. */
export function forkDocument({ control, document }: GroupSyncState, targetGroupId: string) {
  const scopes = control.aliases.map(({ groupId }) => groupId);
  return forkGroupDocumentReplica(repairGroupDocumentReplicaOrigins(document, scopes), targetGroupId);
}
