import type { AutoDeletedNote, DeviceKind, LiveDocument, PairingGroupState } from "../document/types.js";
import type { TextSelection } from "../note/types.js";
import type { TextRun } from "../texts/textRuns.js";
import type { SecureReconnectProfile } from "../v2/transport/reconnectProfile.js";
import type { AssetRelayMessage } from "./assetTransfer.js";
import type { ClientRole } from "./clientMessage.js";

/** What the other clients of a room see of one connection. */
export interface RoomPeer {
  clientId: string;
  deviceId: string;
  clientRole: ClientRole;
  deviceKind: DeviceKind;
  deviceName: string;
  appActive: boolean;
  isEditing: boolean;
  selection?: TextSelection;
  activeNoteId?: string;
}

/** What an admitted client receives first. */
export interface RoomSnapshot {
  type: "snapshot";
  /** Absent, like the import, where the client's room has just been merged into another. */
  sandboxPairingRequired?: boolean;
  /** Opaque to the relay: the group bridge's mapping of an imported document. */
  sandboxDocumentImport?: object;
  /** As in "group:unshared". */
  unsharedReason?: string | undefined;
  /** The room's code, which may differ from the one that the hello carried. */
  code: string;
  autoClearRemainingMs: number | null;
  assetToken: string;
  document: LiveDocument;
  autoDeletedNotes: AutoDeletedNote[];
  consumedHistoryIds: string[];
  deletedPinIds: string[];
  peers: RoomPeer[];
  group: PairingGroupState;
  /** The answer to a hello with the same: from here on, the window may tell only what the relay lacks. */
  sharesDocuments?: true;
}

export const RELAY_ERROR_CODES = [
  "invalid_message",
  "room_not_found",
  "device_already_connected",
  "device_limit_reached",
  "device_removed",
  "room_full",
  "removal_verification_required",
] as const;
export type RelayErrorCode = (typeof RELAY_ERROR_CODES)[number];

export interface RelayError {
  type: "error";
  code: RelayErrorCode;
  message: string;
}

/** A six-digit pairing that waits for the user's decision; `expiresAt` by the wall clock. */
export interface PendingManualPairing {
  attemptId: string;
  deviceName: string;
  expiresAt: number;
}

/** Every JSON message that the relay sends to a client, told apart by `type`. Absent fields are omitted. */
export type RelayMessage =
  | RoomSnapshot
  | RelayError
  | { type: "pong" }
  | {
      type: "document:updated";
      document: LiveDocument;
      /** The room's tombstones, oldest first. */
      deletedPinIds: string[];
      /** A client id, "relay" for the timer, "group:mesh" for a change of another desktop. */
      updatedBy: string;
      autoClearRemainingMs: number | null;
      transient?: true;
      /** To windows: by note id, what the texts have of those that the receiver shows, where these are others. */
      keptTexts?: [noteId: string, runs: readonly TextRun[]][];
    }
  | {
      type: "presence:updated";
      clientId: string;
      isEditing: boolean;
      selection?: TextSelection;
      activeNoteId?: string;
    }
  | { type: "history:updated"; autoDeletedNotes: AutoDeletedNote[] }
  | {
      type: "history:restored";
      historyId: string;
      restoredNoteId: string;
      document: LiveDocument;
      autoDeletedNotes: AutoDeletedNote[];
      updatedBy: string;
    }
  | {
      type: "history:archived" | "history:deleted";
      historyId: string;
      autoDeletedNotes: AutoDeletedNote[];
      updatedBy: string;
    }
  | { type: "peers:updated"; peers: RoomPeer[] }
  | { type: "group:updated"; group: PairingGroupState; updatedBy: string }
  /** Records of the group, whose own guards read them. */
  | { type: "group:bootstrap"; state: object; profiles: readonly object[] }
  /** To this desktop's windows: why the group doesn't take what the room has; absent when it does again. */
  | { type: "group:unshared"; reason?: string | undefined }
  | { type: "group:join:started" | "group:join:ended"; attemptId: string }
  | { type: "group:join:result"; requestId?: string; accepted: boolean; message?: string }
  | { type: "group:manual:request"; pending: PendingManualPairing | null }
  | { type: "group:manual:waiting"; pending: PendingManualPairing | null; requestId?: string }
  | { type: "group:manual:code"; pairingCode: string }
  | {
      type: "pairing:invite:ready";
      inviteCode: string;
      accepted: boolean;
      pairingUrl?: string;
      /** What keeps others from coming, for the user; absent where another code helps. */
      reason?: string;
    }
  | { type: "mobile:peers"; profiles: SecureReconnectProfile[] }
  | { type: "device:removal-check"; requestId: string; ready: boolean }
  | { type: "device:removal-pending"; targetDeviceId: string }
  | {
      type: "device:removed";
      targetClientId: string;
      targetDeviceId: string;
      removedBy: string;
      disposition: "revoked";
    }
  | {
      type: "sandbox:pairing:prepared";
      requestId: string;
      accepted: boolean;
      sandboxPairingRequired: boolean;
      message?: string;
    }
  | AssetRelayMessage;
