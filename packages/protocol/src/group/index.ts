// The state that the computers of a group share, and the channel that carries it between them.

export * from "./channel/index.js";
export * from "./control/changes.js";
export * from "./control/errors.js";
export { mergeKnown } from "./control/join.js";
export {
  createGroupControlMergeReceipt,
  createPairedGroupControlMerge,
  findNextAdmission,
  MAX_ADMISSION_AHEAD_MS,
  mergePairedCore,
  mergePairedGroupControlReplicas,
} from "./control/pairing.js";
export {
  applyGroupControlMergeReceipt,
  isGroupControlMergeReceipt,
  mergeCommittedGroupControlReplica,
  mergeGroupControlReplicaWithReceipts,
} from "./control/receipts.js";
export {
  activeGroupControlMembers,
  canonicalize,
  createGroupControlReplica,
  groupControlMemberRef,
  isGroupControlMemberRef,
  materializeGroupControlReplica,
  memberKey,
  type NewGroupControlMember,
  parseGroupControlReplica,
  sameRef,
} from "./control/replica.js";
export * from "./delta/groupStateDelta.js";
export {
  GROUP_STATE_DELTA_MAX_DEPTH,
  GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES,
  groupStateDeltaBytes,
} from "./delta/json.js";
export { GROUP_STATE_DELTA_MAX_BYTES, GROUP_STATE_DELTA_MAX_OPS } from "./delta/operations.js";
export { repairGroupDocumentReplicaOrigins } from "./document/aliases.js";
export * from "./document/errors.js";
export { groupDocumentActor } from "./document/identities.js";
export * from "./document/import.js";
export { mergeGroupDocumentReplicas } from "./document/join.js";
export {
  composeGroupDocumentImportMappings,
  importMapping,
  isGroupDocumentImportMapping,
  leavingMapping,
  mapGroupDocumentImportedId,
  mergeGroupDocumentImportMappings,
} from "./document/mappings.js";
export { noteVariants, selectedGroupDocumentTimer } from "./document/materialize.js";
export { type CausalClock, MAX_GROUP_DOCUMENT_REPLICA_CONCURRENT_VALUES } from "./document/registers.js";
export { MAX_GROUP_DOCUMENT_REPLICA_TOMBSTONES } from "./document/tombstones.js";
export * from "./document/update.js";
export {
  assertState,
  isGroupDocumentReplicaState,
  MAX_GROUP_DOCUMENT_REPLICA_ACTORS,
  MAX_GROUP_DOCUMENT_REPLICA_BYTES,
  materializeGroupDocumentReplica,
} from "./document/validate.js";
export type { ObservedGroupDocument } from "./document/writeEdit.js";
export type * from "./records.js";
export * from "./syncState.js";
