import type { NoteColor, NuvrelNote } from "../note/types.js";

export type AutoClearSeconds = 0 | 15 | 30 | 60;

/** The synchronised document of one room. */
export interface LiveDocument {
  /** The note open for editing: a copy of the live note or of a saved pin, by id. */
  active: NuvrelNote;
  /** The live pin, which the timer clears. */
  live: NuvrelNote;
  pins: NuvrelNote[];
  defaultColor: NoteColor;
  autoClearSeconds: AutoClearSeconds;
  /** Milliseconds since the epoch; null while nothing is due. */
  autoClearDeadline: number | null;
  version: number;
}

/** A cleared or deleted pin in a room's history. */
export interface AutoDeletedNote {
  id: string;
  note: NuvrelNote;
  deletedAt: number;
  autoClearSeconds: AutoClearSeconds;
  deletionReason?: "timer" | "manual";
}

export type DeviceKind = "desktop" | "mobile";

export interface PairingGroupMember {
  deviceId: string;
  deviceKind: DeviceKind;
  deviceName: string;
  /** When it was set up, or paired with a computer. */
  pairedAt: number;
  /** Its place among those of a group that has come together from several; in the unit of `pairedAt`. */
  groupJoinedAt?: number;
}

/** The devices paired into a room. */
export interface PairingGroupState {
  schemaVersion: 1;
  groupId: string;
  revision: number;
  members: PairingGroupMember[];
}
