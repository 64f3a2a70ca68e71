import { isRecord, isSixDigits } from "@vantorel/protocol";
import {
  type GroupDocumentImportMapping,
  type GroupSyncState,
  isGroupSyncState,
} from "@vantorel/protocol/group";

/** A desktop's copy of its group as it is stored, readable for everybody on this account: it holds no secrets. */
export interface GroupSyncCheckpoint {
  readonly version: 1;
  readonly localDeviceId: string;
  readonly roomCode: string;
  readonly state: GroupSyncState;
  // These three stand together or not at all.
  readonly sandboxDocumentImport?: GroupDocumentImportMapping;
  readonly sandboxDocumentImportArchive?: string;
  readonly sandboxDocumentImportSourceHash?: string;
  /** How ids changed when this desktop left a group and took its notes along, newest last. A new group's state can't tell. */
  readonly documentImports?: readonly GroupDocumentImportMapping[];
}

export const isGroupSyncCheckpoint = (value: unknown): value is GroupSyncCheckpoint =>
  isRecord(value) &&
  value.version === 1 &&
  typeof value.localDeviceId === "string" &&
  isSixDigits(value.roomCode) &&
  isGroupSyncState(value.state);
