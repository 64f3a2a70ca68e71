import type { AutoDeletedNote, DeviceKind, LiveDocument } from "../document/types.js";
import type { TextSelection } from "../note/types.js";
import type { SecurePairingInvitation } from "../v2/invitation/pairingInvitation.js";

export type ClientRole = "primary" | "auxiliary";

interface Envelope<Type extends string> {
  type: Type;
  /** Six digits: the room's code, or in a phone's hello a pairing invite code. */
  code: string;
  clientId: string;
}

export interface HelloMessage extends Envelope<"hello"> {
  deviceKind: DeviceKind;
  deviceName: string;
  deviceId?: string;
  deviceCredential?: string;
  clientRole?: ClientRole;
  auxiliaryToken?: string;
  reauthorize?: true;
  revokedDeviceIds?: string[];
}

export interface PingMessage {
  type: "ping";
}

export interface DocumentUpdateMessage extends Envelope<"document:update"> {
  document: LiveDocument;
  baseDocument?: LiveDocument;
  deletedPinIds?: string[];
  unknownBase?: true;
  transient?: true;
  autoClearIntervalMs?: 15000 | 30000 | 60000;
}

export interface PresenceUpdateMessage extends Envelope<"presence:update"> {
  isEditing: boolean;
  selection?: TextSelection;
  activeNoteId?: string;
}

export interface NoteAutoDeleteMessage extends Envelope<"note:auto-delete"> {
  expectedDeadline: number;
}

export interface HistoryRestoreMessage extends Envelope<"history:restore"> {
  historyId: string;
  restoredNoteId?: string;
}

export interface HistoryArchiveMessage extends Envelope<"history:archive"> {
  entry: AutoDeletedNote;
}

export interface HistoryDeleteMessage extends Envelope<"history:delete"> {
  historyId: string;
}

export interface DeviceNameMessage extends Envelope<"device:name"> {
  deviceName: string;
}

export interface DeviceRenameMessage extends Envelope<"device:rename"> {
  targetDeviceId: string;
  deviceName: string;
}

export interface DeviceRemovalCheckMessage extends Envelope<"device:removal-check"> {
  requestId: string;
  targetDeviceId: string;
}

/** At least one of the two targets is present. */
export interface DeviceRemoveMessage extends Envelope<"device:remove"> {
  targetClientId?: string;
  targetDeviceId?: string;
}

export interface PairingInviteMessage extends Envelope<"pairing:invite"> {
  inviteCode: string;
}

export type MobilePeersRequestMessage = Envelope<"mobile:peers:request">;
export type GroupBootstrapRequestMessage = Envelope<"group:bootstrap:request">;

export type GroupJoinMessage = Envelope<"group:join"> & { requestId?: string } & (
    | { pairingCode: string; invitation?: undefined }
    | { invitation: SecurePairingInvitation; pairingCode?: undefined }
  );

export interface GroupManualDecisionMessage extends Envelope<"group:manual:decision"> {
  attemptId: string;
  approve: boolean;
}

export interface GroupManualCancelMessage extends Envelope<"group:manual:cancel"> {
  requestId?: string;
}

export interface AssetHeadMessage extends Envelope<"asset:head"> {
  requestId: string;
  assetId: string;
}

export interface AssetDownloadStartMessage extends Envelope<"asset:download:start"> {
  requestId: string;
  assetId: string;
  acknowledgedChunks?: true;
  windowChunks?: number;
  startIndex?: number;
}

export interface AssetDownloadAckMessage extends Envelope<"asset:download:ack"> {
  requestId: string;
  transferId: string;
  nextIndex: number;
}

export interface AssetUploadStartMessage extends Envelope<"asset:upload:start"> {
  transferId: string;
  assetId: string;
  kind: "image" | "file";
  name: string;
  mimeType: string;
  byteLength: number;
  chunkBytes: number;
  chunkCount: number;
  resumable?: true;
}

export interface AssetUploadChunkMessage extends Envelope<"asset:upload:chunk"> {
  transferId: string;
  index: number;
  dataBase64: string;
}

export interface AssetUploadFinishMessage extends Envelope<"asset:upload:finish"> {
  transferId: string;
}

export interface AssetTransferCancelMessage extends Envelope<"asset:transfer:cancel"> {
  transferId: string;
}

export type AssetMessage =
  | AssetHeadMessage
  | AssetDownloadStartMessage
  | AssetDownloadAckMessage
  | AssetUploadStartMessage
  | AssetUploadChunkMessage
  | AssetUploadFinishMessage
  | AssetTransferCancelMessage;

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
  | AssetMessage;
