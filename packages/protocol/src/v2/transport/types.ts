import type { VantorelNativeCrypto } from "../crypto/nativeCryptoTypes.js";
import type { ManualPairingRequest } from "../invitation/manualApproval.js";
import type { SecurePairingInvitation } from "../invitation/pairingInvitation.js";
import type { NativeSecureChannel } from "../records/secureChannel.js";
import type { SecureJsonSession } from "../records/secureSession.js";
import type { RawSocket } from "../wire/rawSocket.js";
import type { SecureReconnectProfile } from "./reconnectProfile.js";

/** What to connect to, and by which handshake. */
export type SecureSocketTarget =
  | {
      readonly mode: "pairing";
      readonly invitation: SecurePairingInvitation;
      readonly localDeviceId: string;
      readonly relayUrl: string;
    }
  | {
      readonly mode: "manual-pairing";
      readonly pairingCode: string;
      readonly localDeviceId: string;
      readonly relayUrl: string;
      readonly deviceName?: string;
    }
  | { readonly mode: "reconnect"; readonly profile: SecureReconnectProfile }
  | { readonly mode: "peer"; readonly profile: SecureReconnectProfile };

export type SecureTransportKind = "lan" | "cloud";

export interface SecureRouteDiagnostic {
  /** "lan_" and a number, or "cloud_relay". */
  readonly candidateId: string;
  readonly kind: SecureTransportKind;
  readonly endpoint: string;
  readonly phase: "attempt" | "failed" | "authenticated" | "selected";
  /** Milliseconds since the race of the routes began. */
  readonly elapsedMs: number;
  /** With "failed" only. */
  readonly errorCode?: string;
}

export interface SecureClientSocketOptions {
  readonly native: VantorelNativeCrypto;
  readonly target: SecureSocketTarget;
  readonly createRawSocket: (url: string, protocols?: string[]) => RawSocket;
  /** Gives 16 to 128 characters of A-Z, a-z, 0-9, "_" and "-". */
  readonly createMessageId: () => string;
  /** Stores a new or refreshed profile; the socket opens only afterwards. */
  readonly saveProfile?: (profile: SecureReconnectProfile) => Promise<void>;
  /** Told when the wait for the other device's user begins, and with null when it ends. */
  readonly onManualPairingPending?: (request: ManualPairingRequest | null) => void;
  readonly onRouteDiagnostic?: (diagnostic: SecureRouteDiagnostic) => void;
  /** Called each time a route's raw socket has opened. */
  readonly onTransportOpen?: () => void;
  /** For each step of a handshake: 1000 to 60000, 12000 when absent. */
  readonly handshakeTimeoutMs?: number;
  /** Peer mode: never use the cloud relay. */
  readonly peerLanOnly?: boolean;
  /** Peer mode: the peer's own call, taken in place of dialling it. */
  readonly acceptedPeerSocket?: RawSocket;
}

/** What the routes and modes need of the socket that they connect. */
export interface ConnectingSocket {
  readonly options: SecureClientSocketOptions;
  /** The accepted peer socket, which keeps early frames. */
  readonly acceptedSocket: RawSocket | null;
  /** Fires when the socket is closed or fails. */
  readonly cancellation: AbortSignal;
  readonly isConnecting: () => boolean;
  readonly selectTransport: (kind: SecureTransportKind) => void;
}

/** An authenticated connection, as every mode hands it back. */
export interface EstablishedSecureConnection {
  readonly raw: RawSocket;
  readonly routeId: string;
  readonly channel: NativeSecureChannel;
  readonly session: SecureJsonSession;
  /** To be saved before the socket opens. */
  readonly profile?: SecureReconnectProfile;
  /** Sealed records to send before anything else; only the answering end of a peer connection has them. */
  readonly readyRecords?: readonly Uint8Array[];
}
