import type { SecurePairingListener } from "../v2/listener/types.js";
import type { SecureClientSocket } from "../v2/transport/clientSocket.js";
import type { SecureReconnectProfile } from "../v2/transport/reconnectProfile.js";
import type { RawSocket } from "../v2/wire/rawSocket.js";
import type { GroupTransportSummary } from "./options.js";
import type { GroupJoinTarget } from "./pairing/joinPairing.js";
import type { GroupMeshDelivery, GroupMeshJournal } from "./records.js";

/** This computer's side of the links between all computers and phones of its group. */
export interface GroupMesh {
  /** A copy of what is stored, for reading; after `close` too. */
  readonly privateState: GroupMeshJournal;
  readonly transportSummary: GroupTransportSummary;
  start(): Promise<void>;
  close(): Promise<void>;
  /** Waits for another computer, by a link and six digits; these may differ from the requested ones. */
  host(pairingCode?: string): Promise<SecurePairingListener>;
  /** Resolves when both groups are one. */
  join(target: GroupJoinTarget): Promise<void>;
  /** The same over a socket that is open already. */
  joinPairedSocket(socket: SecureClientSocket, profile: SecureReconnectProfile): Promise<void>;
  cancelJoin(): void;
  /** False when nobody waits for this decision. */
  decideManualPairing(attemptId: string, approve: boolean): boolean;
  /** True when the socket was taken, and is closed by the mesh. */
  acceptPairingLanSocket(invitationId: string, socket: RawSocket): boolean;
  acceptLanSocket(sessionId: string, socket: RawSocket): boolean;
  isDeviceReady(deviceId: string): Promise<boolean>;
  /** This computer is in another network now. */
  networkChanged(): void;
  introduce(deliveries: readonly GroupMeshDelivery[]): Promise<void>;
  /** The group's state has changed; cheap when only its document did. */
  reconcileNodeChange(): void;
  reconcile(): void;
  /** Leaves nobody without news of this computer's going, for as long as the limit allows. */
  prepareForDataReset(limitMs?: number): Promise<void>;
}
