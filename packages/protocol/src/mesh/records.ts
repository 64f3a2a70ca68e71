import type { CausalClock } from "../group/document/registers.js";
import type { GroupControlMember, GroupControlMemberRef, GroupSyncState } from "../group/records.js";
import type { SecureListenerEnrollment } from "../v2/listener/types.js";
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

/**
 * What one computer alone knows: whom it can reach and how, and what it still owes them. It holds secrets; no other
 * device ever gets it, and it is never stored in the clear. Each list has a bound (see `isGroupMeshJournal`).
 */
export interface GroupMeshJournal {
  readonly version: 1;
  /** The routes in use: one to each member, and a second one until it has its half of the first. */
  readonly profiles: readonly GroupMeshRoute[];
  /** Computers that have paired here and may come back to complete their merge. */
  readonly enrollments: readonly SecureListenerEnrollment[];
  readonly pendingMerges: readonly PendingMerge[];
  /** Routes on their way to the members that will use them. */
  readonly deliveries: readonly GroupMeshDelivery[];
  readonly receivedDeliveryIds: readonly string[];
  /** How this computer gets back to those where it has paired, at most one for each. */
  readonly outboundAdmissions?: readonly SecureReconnectProfile[];
  readonly introductions?: readonly GroupIntroduction[];
  /** Introductions that still have to leave. */
  readonly mailboxOutbox?: readonly MailboxOutboxEntry[];
  /** Keys of those that have left. */
  readonly publishedIntroductions?: readonly string[];
  /** Ids of the mailbox records that were taken in. */
  readonly receivedIntroductions?: readonly string[];
  /** How many changes of the membership were announced. */
  readonly controlGeneration?: number;
  readonly endpointMailboxes?: readonly GroupEndpointMailbox[];
  readonly controlOutbox?: readonly ControlOutboxEntry[];
}

/** A route for another member, who may be away: whoever meets him hands it over. */
export interface GroupMeshDelivery {
  /** The route's session, a colon and the recipient. */
  readonly id: string;
  /** The device that will use the route. */
  readonly recipient: string;
  readonly route: GroupMeshRoute;
}

/** Two groups on their way to become one. */
export interface PendingMerge {
  /** Chosen by the joiner. */
  readonly id: string;
  readonly role: "host" | "joiner";
  /** A prepared merge may still come to nothing; a committed one is done here and waits for the other end. */
  readonly phase: "prepared" | "committed";
  /** The other computer as its own group knows it. */
  readonly remote: GroupControlMember;
  /** The way back to it. */
  readonly profile: SecureReconnectProfile;
  /** The one group that both have agreed on. */
  readonly proposal: GroupSyncState;
  readonly deliveries: readonly GroupMeshDelivery[];
  /** What the other group had seen until then; earlier releases didn't note it. */
  readonly remoteClock?: CausalClock;
  /** Milliseconds since the epoch; earlier releases didn't note it. */
  readonly preparedAt?: number;
}

/** Tells a member that was away that its group has become a larger one, and how to reach the newcomers. */
export interface GroupIntroduction {
  readonly version: 1;
  readonly sender: GroupControlMember;
  readonly recipient: GroupControlMember;
  readonly merges: GroupSyncState["merges"];
  readonly deliveries: readonly GroupMeshDelivery[];
}

/** A sealed value as the cloud relay keeps it. */
export interface GroupMailboxRecord {
  /** SHA-256 of the sealed bytes, in hexadecimal. */
  readonly id: string;
  /** The bytes in unpadded base64url. */
  readonly data: string;
}

export interface MailboxOutboxEntry {
  /** The merge, a colon and the route's session. */
  readonly key: string;
  readonly route: GroupMeshRoute;
  readonly record: GroupMailboxRecord;
}

/** The keys for notices between the two ends of a route; each end draws the one for what it receives. */
export interface GroupEndpointMailbox {
  readonly sessionId: string;
  readonly local: GroupControlMemberRef;
  readonly remote: GroupControlMemberRef;
  readonly receiveKey: string;
  /** The other end's, once it has told it. */
  readonly sendKey?: string;
}

/** Who belongs to the group, without what they write in. */
export type GroupControlState = Pick<GroupSyncState, "version" | "control" | "merges">;

/** Tells a member that can't be reached otherwise, or is one no longer, what has become of the group. */
export interface GroupControlNotice {
  readonly version: 1;
  readonly kind: "control";
  readonly sender: GroupControlMember;
  readonly recipient: GroupControlMember;
  readonly state: GroupControlState;
}

/** A notice that still has to leave: sealed, or as it is while the recipient's key isn't known. */
export interface ControlOutboxEntry {
  readonly route: GroupMeshRoute;
  /** The `controlGeneration` of the change that it announces. */
  readonly generation: number;
  /** Of the control state that it carries. */
  readonly commitDigest: string;
  readonly record?: GroupMailboxRecord;
  readonly notice?: GroupControlNotice;
  /** For somebody who belonged to a group when this computer left it. */
  readonly retired?: true;
}
