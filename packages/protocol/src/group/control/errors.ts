export type GroupControlErrorCode =
  | "invalid-replica"
  | "untrusted-carrier"
  | "unknown-enrollment"
  | "removed-enrollment"
  | "enrollment-conflict"
  | "group-mismatch"
  | "capacity-exceeded";

/** Why a group's members stay as they were; the message is for the user. */
export class GroupControlError extends Error {
  override readonly name = "GroupControlError";

  constructor(
    readonly code: GroupControlErrorCode,
    message: string,
  ) {
    super(message);
  }
}
