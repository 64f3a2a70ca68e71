import type {
  ClientRole,
  LiveDocument,
  PairingGroupState,
  RelayMessage,
  RoomDocumentState,
  RoomPeer,
  TextSelection,
} from "@vantorel/protocol";
import type { GroupDocumentView } from "@vantorel/protocol/group";
import type { Submission } from "../merging/submissions.js";
import type { TextHistory } from "../merging/textHistory.js";
import type { ApplicationSocket } from "./applicationSocket.js";
import type { GroupSyncBridge } from "./group.js";

/**
 * Everything the relay knows of one room. The fields from `clients` on are never stored, but for the two marked. Its
 * document and what belongs to it change through `changeRoom` alone. What the disk learns is replaced, never changed in place:
 * so whoever has kept the room as it was sees by the objects what is new.
 */
export interface RelayRoom extends Readonly<RoomDocumentState> {
  /** Six digits; the key among the rooms. */
  code: string;
  group: PairingGroupState;
  /** Device id to the hash of its credential. */
  deviceCredentials: ReadonlyMap<string, string>;
  /** Client id to connection, in the order of admission. */
  clients: Map<string, RoomConnection>;
  /** What each client submitted last, also on an earlier connection, under the name that `submitterOf` gives it. */
  submissions: ReadonlyMap<string, ClientSubmission>;
  /** Follows the document. */
  textHistory: TextHistory;
  /**
   * What the room and its group had in common before the room changed and the group couldn't follow: by that the next
   * opening tells whose change is whose. Undefined while both have the same, null when nobody knows. Noted with each change.
   */
  groupBase?: GroupDocumentView | null;
  /** What has changed in the group since its checkpoint was written, as JSON that only the group reads. The room's log tells it. */
  groupChanges: readonly string[];
  /** Device ids and client ids. Stored. */
  revokedDeviceIds: ReadonlySet<string>;
  /** Milliseconds since the epoch. Stored. */
  lastActiveAt: number;
  autoClearTimer?: NodeJS.Timeout;
  /** Why the other computers don't get what the room has, in a sentence for people. */
  unsharedReason?: string | undefined;
  sharing?: Sharing | undefined;
}

/** What a room knows of its group, as long as that is open. */
export interface Sharing {
  readonly bridge: GroupSyncBridge;
  /** Present while a change waits to be written into the group: what to send afterwards. */
  heldMessages?: RelayMessage[] | undefined;
  /** Present until the group has that change: the room as it was before. The disk learns of both parts of it at once. */
  before?: RelayRoom | undefined;
  /** Code of the local desktop's open invitation into its group. */
  inviteCode?: string | undefined;
}

/** Under their codes. */
export type Rooms = ReadonlyMap<string, RelayRoom>;

export interface ClientSubmission extends Submission {
  deviceId: string;
  /** Missing after a restart, as what follows. */
  connection?: RoomConnection;
  /** The document as the client sent it: also with notes that the room has forgotten since. */
  sent?: LiveDocument;
}

/** A six-digit code that leads a phone to a room. */
export interface RelayPairingInvite {
  roomCode: string;
  /** The primary desktop connection that asked for it. */
  ownerClientId: string;
  /** Milliseconds since the epoch. */
  expiresAt: number;
}

/** One admitted client of a room. */
export interface RoomConnection {
  socket: ApplicationSocket;
  /** Authorises this connection's attachment requests. */
  assetToken: string;
  deviceId: string;
  clientRole: ClientRole;
  /** Given by a desktop's main window; its second window must present the same. */
  auxiliaryToken?: string;
  /** Its snapshot is still to come, and tells all that happens until then. */
  isEntering?: boolean;
  lastSeenAt: number;
  relocateToRoom(room: RelayRoom): void;
  peer: RoomPeer;
  /** What its user had selected just before the place that `peer` tells. */
  selected?: TextSelection | undefined;
}
