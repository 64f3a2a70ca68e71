import type { IncomingMessage } from "node:http";
import type { PairingGroupState } from "@vantorel/protocol";
import type {
  DeploymentEnvironment,
  ManualPairingApproval,
  ManualPairingRequest,
  SecurePairingInvitation,
  SecurePeerRecord,
  SecureReconnectProfile,
  VantorelNativeCrypto,
} from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import type { ApplicationSocket, Transport } from "./applicationSocket.js";

/**
 * The door for secure clients: it authenticates the sockets of "/sync/v2" and hands each one over as a plain
 * message socket. The relay knows it only through this file.
 */
export interface SecureGateway {
  /** Loads the paired peers; a failure keeps the relay from starting. */
  initialize(): Promise<void>;
  /** Owns the socket from then on. */
  accept(socket: WebSocket, request: IncomingMessage): void;
  /** Resolves once a phone can come by the link, and by the six digits when given, from anywhere. */
  createInvitation(roomCode: string, manualCode?: string): Promise<PublishedInvitation>;
  /** Forgets a device and closes its connections. A device that isn't paired is no failure. */
  removePeer(deviceId: string): Promise<void>;
  /**
   * The same for a device that a room has removed, with all by which it could come back as another: the room's open
   * invitations, and whoever has paired and was let into no room yet.
   */
  revokePeer(deviceId: string, roomCode: string): Promise<void>;
  /** Never fails. */
  close(): Promise<void>;
  /** The user's answer to a phone; true when it came in time. */
  decideManualPairing(attemptId: string, approve: boolean): boolean;
  /** How the phone reaches each other phone of the group while this desktop is away. */
  mobilePeerProfiles(roomCode: string, group: PairingGroupState, deviceId: string): SecureReconnectProfile[];
}

export interface PublishedInvitation {
  readonly pairingUrl: string;
  readonly invitation: SecurePairingInvitation;
}

/** What the main process passes for the gateway. */
export interface SecureTransportOptions {
  readonly native: VantorelNativeCrypto;
  /** Told to everybody who asks, so it says nothing of the desktop's credential; see `createServerDeviceId`. */
  readonly serverDeviceId: string;
  readonly serverFingerprintBase64: string;
  readonly cloudRelayUrl: string;
  /** This desktop's addresses in the local network. */
  readonly lanUrls: readonly string[];
  readonly localBootstrap: LocalBootstrap;
  readonly loadPeers?: () => Promise<readonly SecurePeerRecord[]>;
  readonly savePeers: (peers: readonly SecurePeerRecord[]) => Promise<void>;
  /** Told why a handshake failed; the other end never learns that. */
  readonly onDiagnostic?: (diagnostic: SecureDiagnostic) => void;
  readonly onListenerRemovalCommitted?: (deviceId: string) => void;
  readonly invitationTtlMs?: number;
  readonly cloudHeartbeatIntervalMs?: number;
  readonly cloudHeartbeatTimeoutMs?: number;
}

/** The reconnect session of the desktop's own windows, made anew at every start. */
export interface LocalBootstrap {
  readonly sessionId: string;
  readonly initiatorDeviceId: string;
  readonly responderDeviceId: string;
  readonly expectedPeerFingerprintBase64: string;
  readonly groupEpoch: number;
}

export interface SecureDiagnostic {
  readonly flow: "pairing" | "reconnect" | "unknown";
  readonly code: string;
}

/** What the relay adds to those options. */
export interface SecureGatewayHost {
  /** The one approval of six-digit pairings, shared with the group mesh. Absent: the gateway has one of its own. */
  readonly manualApproval?: ManualPairingApproval;
  readonly environment?: DeploymentEnvironment;
  /** Whether a desktop of the relay's rooms has this id, which no phone may take. */
  isDesktopDevice(deviceId: string): boolean;
  /** Whether no room has let the paired device in. */
  isStranger(peer: SecurePeerRecord): boolean;
  onApplicationConnection(socket: ApplicationSocket, request: ApplicationRequest): void;
  /** Only for an approval of the gateway's own. */
  onManualPairingRequest?(request: ManualPairingRequest | null, roomCode: string | undefined): void;
  onManualPairingCodeChanged(roomCode: string, previousCode: string, newCode: string): void;
  /** A phone has ended its pairing at the cloud relay. */
  onListenerRemovalCommitted(deviceId: string): void | Promise<void>;
}

/** The part of an upgrade request that the connection handler uses. */
export interface ApplicationRequest {
  socket: Transport;
}

export type SecureGatewayOptions = SecureTransportOptions & SecureGatewayHost;
export type CreateSecureGateway = (options: SecureGatewayOptions) => SecureGateway;
