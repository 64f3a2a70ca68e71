import type { AutoClearSeconds, AutoDeletedNote, DeviceKind, LiveDocument } from "../document/types.js";
import type { Attachment, DrawingPath, NoteColor, NoteLayout, RichText } from "../note/types.js";
import type { TextLetters } from "../texts/letters.js";

/**
 * What the computers of a group hold in common. Each of them compares, stores and sends it as exact JSON text, so the
 * order of the fields counts.
 */
export interface GroupSyncState {
  readonly version: 1;
  readonly control: GroupControlReplica;
  /** Its group id is that of `control`. */
  readonly document: GroupDocumentReplicaState;
  readonly merges: readonly GroupControlMergeReceipt[];
  readonly documentMappings: readonly GroupDocumentImportMapping[];
}

// Who belongs to the group

export interface GroupControlReplica {
  readonly version: 1;
  readonly groupId: string;
  /** Tells groups apart that have the same id. */
  readonly incarnationId: string;
  /** Every group that was merged into this one, itself included. */
  readonly aliases: readonly GroupControlAlias[];
  /** The highest counter of all stamps. */
  readonly clock: number;
  /** Everybody ever admitted. */
  readonly members: readonly GroupControlMember[];
  readonly removals: readonly GroupControlRemoval[];
  readonly committedMergeIds: readonly string[];
  /** Changes that are in here already. */
  readonly operations: readonly GroupControlOperation[];
}

export interface GroupControlAlias {
  readonly groupId: string;
  readonly incarnationId: string;
}

/** One admission of a device; after a removal it gets another. */
export interface GroupControlMemberRef {
  readonly deviceId: string;
  readonly enrollmentId: string;
  readonly fingerprintBase64: string;
}

export interface GroupControlMember extends GroupControlMemberRef {
  readonly deviceKind: DeviceKind;
  readonly deviceName: string;
  readonly pairedAt: number;
  readonly nameStamp: GroupControlStamp;
  /** Order of admission in a merged group. */
  readonly groupJoinedAt?: number;
}

export interface GroupControlRemoval extends GroupControlMemberRef {
  readonly stamp: GroupControlStamp;
}

/** Orders what members did without knowing of each other. */
export interface GroupControlStamp {
  readonly counter: number;
  readonly actorId: string;
  readonly operationId: string;
}

export interface GroupControlOperation {
  readonly id: string;
  readonly payloadHash: string;
}

/** Two groups became one. Whoever holds one of them can work out the same. */
export interface GroupControlMergeReceipt {
  readonly version: 1;
  readonly receiptId: string;
  readonly admission: { readonly at: number; readonly membershipOrder?: 1 };
  readonly sources: readonly [GroupControlReplica, GroupControlReplica];
  /** The devices that were paired, one of each source. */
  readonly pairing: GroupControlPairing;
  readonly result: GroupControlReplica;
}

/** Two devices that have proved to each other who they are. */
export interface GroupControlPairing {
  readonly localMember: GroupControlMemberRef;
  readonly remoteMember: GroupControlMemberRef;
}

/** Who sent a state: the identity that the connection proved. */
export interface GroupSyncCarrier {
  readonly deviceId: string;
  readonly fingerprintBase64: string;
}

// What they write in

/** A value with who wrote it, and that writer's how-manieth it was. */
export interface CausalVersion<Value> {
  readonly actor: string;
  readonly counter: number;
  readonly value: Value;
  /** Of a note's text; missing where a writer doesn't tell. */
  readonly letters?: TextLetters;
}

/** More than one version: they were written at the same time. The last one is shown. */
export type CausalRegister<Value> = readonly CausalVersion<Value>[];

export interface GroupDocumentReplicaState {
  readonly schemaVersion: 1;
  readonly groupId: string;
  /** Of each actor, the newest counter that is in here. */
  readonly clock: Readonly<Record<string, number>>;
  readonly liveId: CausalRegister<string>;
  readonly defaultColor: CausalRegister<NoteColor>;
  readonly timer: CausalRegister<{
    readonly autoClearSeconds: AutoClearSeconds;
    readonly autoClearDeadline: number | null;
  }>;
  readonly notes: Readonly<Record<string, ReplicatedNote>>;
  readonly history: Readonly<Record<string, CausalRegister<AutoDeletedNote>>>;
  readonly deletedPinIds: readonly string[];
  readonly deletedHistoryIds: readonly string[];
  readonly importedPinIds?: readonly string[];
  readonly documentVersion: number;
}

export interface ReplicatedNote {
  /** What the note is in every group, whatever id it has there. */
  readonly origin: string;
  readonly content: CausalRegister<{
    readonly text: string;
    readonly attachments: readonly Attachment[];
    readonly richText?: RichText;
  }>;
  readonly color: CausalRegister<NoteColor | null>;
  readonly layout: CausalRegister<NoteLayout | null>;
  readonly metadata: CausalRegister<{ readonly createdAt: number; readonly createdByClientId?: string }>;
  readonly pinned: CausalRegister<boolean>;
  /** Null: deleted. */
  readonly drawings: Readonly<Record<string, CausalRegister<DrawingPath | null>>>;
  readonly updatedAt: number;
}

export type TextVersion = ReplicatedNote["content"][number];

/** The shared document as the relay and its clients know it. */
export interface GroupDocumentView {
  readonly document: LiveDocument;
  /** Newest first. */
  readonly history: AutoDeletedNote[];
  readonly deletedPinIds: string[];
}

/** How ids of notes and history entries changed on the way from one group into another. */
export interface GroupDocumentImportMapping {
  readonly sourceGroupId: string;
  readonly targetGroupId: string;
  readonly steps: readonly {
    readonly sourceGroupId: string;
    readonly targetGroupId: string;
    /** False for a step that stays in its group. */
    readonly remap: boolean;
  }[];
}
