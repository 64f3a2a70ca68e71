import type {
  AutoDeletedNote,
  KeptTexts,
  LiveDocument,
  NoteRenames,
  NuvrelNote,
  PairingGroupState,
  PendingManualPairing,
  RoomPeer,
  TextSelection,
} from "@vantorel/protocol";
import type { KnownDevice } from "../devices/knownDevices.js";

/** What the user is told when the session can't keep a change. */
export const CHANGE_TOO_LARGE = "This change is too large for Vantorel. It was not applied.";

export type SyncStatus = "connecting" | "connected" | "disconnected" | "error";

/** Given by the window when it creates its session. The callbacks are called in their latest form. */
export interface SyncSessionOptions {
  /** The pin board passes the `code` of its page address. */
  roomCode?: string;
  deviceName?: string;
  /** The pin board: a second client of this desktop. */
  auxiliary?: boolean;
  /** False stops the connection. */
  enabled?: boolean;
  /** The group records another name for this desktop. */
  onCanonicalDeviceName?(name: string): void;
  onPairingCommitted?(): void;
  onPairingAccepted?(): void;
  onPairingStarted?(attemptId?: string): void;
  onPairingEnded?(attemptId: string): void;
}

/** A member of the group as the list of devices shows it. */
export interface ConnectedDevice
  extends Pick<RoomPeer, "clientId" | "deviceId" | "deviceKind" | "deviceName" | "isEditing"> {
  isLive: boolean;
  selection?: TextSelection;
  activeNoteId?: string;
}

/** What the session shows. Whatever did not change keeps its identity. */
export interface SyncSessionState {
  readonly clientId: string;
  readonly deviceId: string;
  /** For attachment transfers on the connection; null without one. */
  readonly assetToken: string | null;
  readonly code: string;
  /** The six digits that others type to pair. */
  readonly pairingInviteCode: string;
  readonly pairingInviteReady: boolean;
  /** Why the digits aren't of use yet, where that lasts. */
  readonly pairingInviteError: string | null;
  /** The pairing link; empty while there is none. */
  readonly pairingUrl: string;
  readonly document: LiveDocument;
  /** Notes that got other ids since the window opened, as when their group became part of another one: old id to new id. */
  readonly renamedNotes: NoteRenames;
  /** What the document has of the texts that stood there before others' came in, where the texts alone can't tell. */
  readonly keptTexts: KeptTexts;
  /** By this computer's clock; null while nothing is due. */
  readonly autoClearPresentationDeadline: number | null;
  /** Newest first. */
  readonly autoDeletedNotes: readonly AutoDeletedNote[];
  /** The user is in the middle of a sentence: the open note stays open, also where others save or delete it. */
  readonly isWriting: boolean;
  /** What was written a moment ago is still on its way to the others. */
  readonly isBehind: boolean;
  readonly peers: readonly RoomPeer[];
  readonly status: SyncStatus;
  readonly error: string | null;
  readonly pairingError: string | null;
  readonly deviceRemovalError: string | null;
  readonly sandboxPairingRequired: boolean;
  readonly publicRelayUrl: string;
  readonly stableRelayUrl?: string;
  readonly relayInfoReady: boolean;
  readonly connectedDevices: readonly ConnectedDevice[];
  readonly pendingDeviceRemovalIds: readonly string[];
  readonly group: PairingGroupState;
  /** Raised each time the pin board takes over a document of the main window. */
  readonly primaryJournalArrivalRevision: number;
  /** Raised whenever a device was removed. */
  readonly deviceRemovalRevision: number;
  /** This desktop was removed from its group and has moved to a room of its own. */
  readonly selfRemoved: boolean;
  /** A six-digit pairing that waits for this user's decision. */
  readonly manualPairingRequest: PendingManualPairing | null;
  /** This desktop's own joining, which waits for the other device's yes. */
  readonly manualPairingWaiting: PendingManualPairing | null;
  readonly groupJoining: boolean;
}

/** What the screens can ask for. None of the document's and history's operations ever throws. */
export interface SyncSessionOperations {
  /**
   * The updater gets the current document, which may be newer than what the screens show, and the notes that have other ids
   * in it. Returning it unchanged records and sends nothing.
   */
  setDocument(
    next: LiveDocument | ((current: LiveDocument, renamedNotes: NoteRenames) => LiveDocument),
  ): LiveDocument;
  /** For a window that closes: waits for what is on its way, though not for long. */
  finishSending(): Promise<void>;
  setEditing(isEditing: boolean, selection?: TextSelection, activeNoteId?: string): void;
  /** Clears the live note if it is due at that deadline. */
  requestAutoDelete(deadline: number): void;
  /** The new entries of the history: blank pins have none, nor have more than it keeps. Null: they could not be stored. */
  archiveDeletedNotes(notes: readonly NuvrelNote[]): AutoDeletedNote[] | null;
  /** Puts back what newer entries have pushed out of the history, as far as there is room again. */
  returnToHistory(entries: readonly AutoDeletedNote[]): void;
  /** `updatedAt`: when the pin counts as changed, else now. */
  restoreAutoDeletedNote(historyId: string, updatedAt?: number): NuvrelNote | null;
  deleteAutoDeletedNote(historyId: string): void;
  clearError(): void;
  renameDevice(device: KnownDevice | ConnectedDevice, name: string): void;
  removeDevice(deviceId: string): void;
  clearPairedDevices(): Promise<void>;
  /** Six digits or a pairing link, as the user typed or pasted it. */
  joinGroup(input: string): void;
  decideManualPairing(attemptId: string, approve: boolean): void;
  cancelManualPairing(): void;
  /** Fails with a sentence for the user. */
  prepareSandboxPairing(): Promise<void>;
}

/** The one object through which a window's screens see and change what is shared. */
export interface DesktopSyncSession extends SyncSessionState, SyncSessionOperations {}
