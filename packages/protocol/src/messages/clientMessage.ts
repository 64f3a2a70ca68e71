import type { AutoDeletedNote, DeviceKind, LiveDocument } from "../document/types.js";
import type { TextSelection } from "../note/types.js";
import type { SecurePairingInvitation } from "../v2/invitation/pairingInvitation.js";
import type { AssetClientMessage } from "./assetTransfer.js";
import type { ClientEnvelope } from "./clientEnvelope.js";

export type ClientRole = "primary" | "auxiliary";

export interface HelloMessage extends ClientEnvelope<"hello"> {
  deviceKind: DeviceKind;
  deviceName: string;
  deviceId?: string;
  deviceCredential?: string;
  clientRole?: ClientRole;
  auxiliaryToken?: string;
  reauthorize?: true;
  revokedDeviceIds?: string[];
  /** This application's own windows: they and the relay tell of documents what the other end lacks (`SharedDocuments`). */
  sharesDocuments?: true;
}

export interface PingMessage {
  type: "ping";
}

export interface DocumentUpdateMessage extends ClientEnvelope<"document:update"> {
  document: LiveDocument;
  /**
   * What the document was made from. It may be missing where the relay surely has that: it is what it has answered last on
   * this connection, or what the client has sent under the same version since that answer.
   */
  baseDocument?: LiveDocument;
  deletedPinIds?: string[];
  /** Nobody can tell what the document was made from. */
  unknownBase?: true;
  transient?: true;
  autoClearIntervalMs?: 15000 | 30000 | 60000;
}

export interface PresenceUpdateMessage extends ClientEnvelope<"presence:update"> {
  isEditing: boolean;
  selection?: TextSelection;
  activeNoteId?: string;
}

export interface NoteAutoDeleteMessage extends ClientEnvelope<"note:auto-delete"> {
  expectedDeadline: number;
}

export interface HistoryRestoreMessage extends ClientEnvelope<"history:restore"> {
  historyId: string;
  restoredNoteId?: string;
}

export interface HistoryArchiveMessage extends ClientEnvelope<"history:archive"> {
  entry: AutoDeletedNote;
}

export interface HistoryDeleteMessage extends ClientEnvelope<"history:delete"> {
  historyId: string;
}

export interface DeviceNameMessage extends ClientEnvelope<"device:name"> {
  deviceName: string;
}

export interface DeviceRenameMessage extends ClientEnvelope<"device:rename"> {
  targetDeviceId: string;
  deviceName: string;
}

export interface DeviceRemovalCheckMessage extends ClientEnvelope<"device:removal-check"> {
  requestId: string;
  targetDeviceId: string;
}

/** At least one of the two targets is present. */
export interface DeviceRemoveMessage extends ClientEnvelope<"device:remove"> {
  targetClientId?: string;
  targetDeviceId?: string;
}

export interface PairingInviteMessage extends ClientEnvelope<"pairing:invite"> {
  inviteCode: string;
}

export type MobilePeersRequestMessage = ClientEnvelope<"mobile:peers:request">;
export type GroupBootstrapRequestMessage = ClientEnvelope<"group:bootstrap:request">;

export type GroupJoinMessage = ClientEnvelope<"group:join"> & { requestId?: string } & (
    | { pairingCode: string; invitation?: undefined }
    | { invitation: SecurePairingInvitation; pairingCode?: undefined }
  );

export interface GroupManualDecisionMessage extends ClientEnvelope<"group:manual:decision"> {
  attemptId: string;
  approve: boolean;
}

export interface GroupManualCancelMessage extends ClientEnvelope<"group:manual:cancel"> {
  requestId?: string;
}

/** Every JSON message that a client sends to the relay, told apart by `type`. */
export type ClientMessage =
  | HelloMessage
  | PingMessage
  | DocumentUpdateMessage
  | PresenceUpdateMessage
  | NoteAutoDeleteMessage
  | HistoryRestoreMessage
  | HistoryArchiveMessage
  | HistoryDeleteMessage
  | DeviceNameMessage
  | DeviceRenameMessage
  | DeviceRemovalCheckMessage
  | DeviceRemoveMessage
  | PairingInviteMessage
  | MobilePeersRequestMessage
  | GroupBootstrapRequestMessage
  | GroupJoinMessage
  | GroupManualDecisionMessage
  | GroupManualCancelMessage
  | AssetClientMessage;
