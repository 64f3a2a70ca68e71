export type GroupDocumentReplicaErrorCode =
  "invalid_replica" | "dot_conflict" | "replica_limit" | "wrong_group";

/** Why a group's document stays as it was; the message is for the user. */
export class GroupDocumentReplicaError extends Error {
  override readonly name = "GroupDocumentReplicaError";

  constructor(
    message: string,
    readonly code: GroupDocumentReplicaErrorCode = "invalid_replica",
  ) {
    super(message);
  }
}
