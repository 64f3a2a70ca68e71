import type { VantorelNativeCrypto } from "../crypto/nativeCryptoTypes.js";
import type { ManualPairingApproval, ManualPairingRequest } from "../invitation/manualApproval.js";
import type { SecurePairingInvitation } from "../invitation/pairingInvitation.js";
import type { GroupPeerConnection } from "../transport/peerConnection.js";
import type { SecureReconnectProfile } from "../transport/reconnectProfile.js";
import type { RawSocket } from "../wire/rawSocket.js";

/** A computer that has paired with this one and may come back. */
export interface SecureListenerEnrollment {
  readonly version: 1;
  readonly profile: SecureReconnectProfile;
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
}

/** A computer that has come in. It speaks first: what is sent to it earlier waits. */
export interface ListenerPeerConnection extends GroupPeerConnection {
  readonly localDeviceId: string;
  /** It has just paired, in place of coming back. */
  readonly freshPairing: boolean;
  /** It did so by the six digits. */
  readonly manualPairing: boolean;
  /** Each message waits until all handlers are done with the one before. */
  onMessage(handler: (value: unknown) => void | Promise<void>): () => void;
}

export type SecureListenerDiagnostic =
  /** Somebody came and wasn't let in, or a connection broke. */
  | "secure_listener_connection_failed"
  /** No socket could be made for the cloud relay. */
  | "secure_listener_open_failed"
  /** The user had said yes, and the computer isn't in all the same. */
  | "secure_listener_manual_commit_failed"
  /** The digits that a stranger may know are still those on the screen. */
  | "secure_listener_manual_rotation_failed";

export interface SecurePairingListenerOptions {
  readonly native: VantorelNativeCrypto;
  /** 16 to 128 characters of A-Z, a-z, 0-9, "_" and "-". */
  readonly localDeviceId: string;
  readonly roomCode: string;
  /** The cloud relay. */
  readonly relayUrl: string;
  /** Where this computer is reached in the local network; what is no such address is left out. */
  readonly lanUrls?: readonly string[];
  readonly createRawSocket: (url: string, protocols: string[]) => RawSocket;
  readonly randomBytes: (count: number) => Uint8Array;
  /** Gives 16 to 128 characters of A-Z, a-z, 0-9, "_" and "-". */
  readonly createMessageId: () => string;
  /** The first six digits; drawn when absent. */
  readonly pairingCode?: string;
  readonly enrolledPeers?: readonly SecureListenerEnrollment[];
  /** Stores a new computer durably, before it learns how to come back. */
  readonly persistPeer: (enrollment: SecureListenerEnrollment) => Promise<void>;
  /** Takes that back: the computer has hung up before it learned it. */
  readonly forgetPeer?: (sessionId: string) => Promise<void>;
  readonly onConnection: (connection: ListenerPeerConnection) => void;
  /** The reason is a code too, and never holds a secret. */
  readonly onDiagnostic?: (code: SecureListenerDiagnostic, reason: string) => void;
  /** Shared with whoever else asks the user; made by the listener when absent. */
  readonly manualApproval?: ManualPairingApproval;
  /** Told by the approval that the listener makes. */
  readonly onManualPairingRequest?: (request: ManualPairingRequest | null) => void;
  /** New digits are to be shown: somebody can come by them now. */
  readonly onManualPairingCodeChanged?: (code: string, previousCode: string) => void;
  /** For each step of a handshake and for the whole of it: 1 to 60000, 12000 when absent. */
  readonly handshakeTimeoutMs?: number;
  /** 1 to 600000, which is also what holds when absent. */
  readonly invitationTtlMs?: number;
  /** By link and digits together: 1 to 5, 5 when absent. */
  readonly maxAttempts?: number;
}

/** A desktop that waits for one new computer, and for those that know it already. */
export interface SecurePairingListener {
  readonly invitation: SecurePairingInvitation;
  /** The link that the QR code shows. */
  readonly pairingUrl: string;
  /** The six digits to show. */
  readonly pairingCode: string;
  /** 0 when nobody new can come any more. */
  readonly remainingAttempts: number;
  /** The user is being asked about a computer that came by the digits. */
  readonly manualPairingPending: boolean;
  /** The user's answer; false when it came too late. */
  decideManualPairing(attemptId: string, approve: boolean): boolean;
  /** Takes a socket from the local network that names the link's invitation; else leaves it to the caller. */
  acceptLanSocket(invitationId: string, socket: RawSocket): boolean;
  /** Ends all but these connections, and those after the time that a handshake may take. */
  retire(kept: readonly GroupPeerConnection[]): void;
  close(): Promise<void>;
  /** Forgets a computer and ends its connections. */
  removePeer(sessionId: string): void;
}
