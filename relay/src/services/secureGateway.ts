import type { IncomingMessage } from "node:http";
import type { PairingGroupState } from "@vantorel/protocol";
import type {
  ManualPairingApproval,
  SecurePairingInvitation,
  SecureReconnectProfile,
} from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import type { DeploymentEnvironment } from "../options.js";
import type { ApplicationSocket } from "./applicationSocket.js";

/**
 * The door for secure clients: it authenticates the sockets of "/sync/v2" and hands each one over as a plain
 * message socket. The relay knows it only through this file.
 */
export interface SecureGateway {
  /** Loads the paired peers; a failure keeps the relay from starting. */
  initialize(): Promise<void>;
  /** Owns the socket from then on. */
  accept(socket: WebSocket, request: IncomingMessage): void;
  createInvitation(
    roomCode: string,
    manualCode?: string,
  ): Promise<{ pairingUrl: string; invitation: SecurePairingInvitation }>;
  removePeer(deviceId: string): Promise<void>;
  /** Never fails. */
  close(): Promise<void>;
  decideManualPairing(attemptId: string, approve: boolean): boolean;
  mobilePeerProfiles(roomCode: string, group: PairingGroupState, deviceId: string): SecureReconnectProfile[];
}

/** What the main process passes for the gateway. The relay reads the named members and passes all on. */
export interface SecureTransportOptions {
  localBootstrap?: { initiatorDeviceId: string; [field: string]: unknown };
  onListenerRemovalCommitted?(deviceId: string): void;
  [option: string]: unknown;
}

/** What the relay adds to those options. */
export interface SecureGatewayHost {
  /** The one approval of six-digit pairings, shared with the group mesh. */
  manualApproval: ManualPairingApproval;
  environment: DeploymentEnvironment;
  onApplicationConnection(socket: ApplicationSocket, request: ApplicationRequest): void;
  onManualPairingCodeChanged(roomCode: string, previousCode: string, newCode: string): void;
  onListenerRemovalCommitted(deviceId: string): void;
}

/** The part of an upgrade request that the connection handler uses; a cloud socket has a substitute. */
export interface ApplicationRequest {
  socket: {
    remoteAddress?: string;
    setKeepAlive(on: boolean, initialDelayMs?: number): unknown;
    /** Holds back what is written until `uncork`, so that it leaves in one go. */
    cork?(): void;
    uncork?(): void;
  };
}

export type CreateSecureGateway = (options: SecureTransportOptions & SecureGatewayHost) => SecureGateway;
