import type { GroupSyncState } from "../group/records.js";
import type { SecureReconnectProfile } from "../v2/transport/reconnectProfile.js";

/** One device's way to another member of its group. */
export interface GroupMeshRoute {
  readonly profile: SecureReconnectProfile;
  /** Those of both ends when the route was made; it is worth nothing once either is no member under it. */
  readonly localEnrollmentId: string;
  readonly remoteEnrollmentId: string;
  /** Of the mailbox that the two share. */
  readonly mailboxKey?: string;
}

/** What a phone needs to take part in the group itself. */
export interface GroupBootstrap {
  readonly state: GroupSyncState;
  readonly profiles: readonly GroupMeshRoute[];
}
