import { SerialQueue } from "@vantorel/protocol";
import {
  type CloudListeners,
  ManualPairingApproval,
  type PairingAttemptBudget,
  type SecurePeerRecord,
  type SecureRelayAdmission,
  secureError,
} from "@vantorel/protocol/v2";
import type { WebSocket } from "ws";
import type { PublishedInvitation, SecureGatewayOptions } from "../model/secureGateway.js";
import type { CloudListenerSocket } from "./cloudListenerSocket.js";

/** One way in for a new phone: the secret of a QR code, or six digits. A link and its digits share their attempts. */
export interface PendingInvitation {
  readonly invitationId: string;
  readonly isManual: boolean;
  readonly secret: string;
  readonly commitment: string;
  /** The room that the phone joins. */
  readonly roomCode: string;
  /** What the phone's first hello must carry; it names the room only to this relay. */
  readonly helloCode: string;
  readonly expiresAt: number;
  readonly budget: PairingAttemptBudget;
  /** The link as it was built. */
  readonly published: PublishedInvitation;
  /** Where the invitation is reached through the cloud. */
  readonly admission: SecureRelayAdmission;
  /** The phone about which the user was asked, until its attempt has ended. */
  approvalSocket?: WebSocket;
  /** The digits that these replace, until the window has been told. */
  replacedCode?: string;
}

/** What one running gateway knows; the functions of this folder change it in place. */
export interface GatewayState {
  readonly options: SecureGatewayOptions;
  readonly approval: ManualPairingApproval;
  /** Under their ids, oldest first. */
  readonly invitations: Map<string, PendingInvitation>;
  /** One request for an invitation at a time, for each room. */
  readonly invitationRequests: Map<string, SerialQueue>;
  expiryTimer?: NodeJS.Timeout;
  /** Digits that somebody may have seen and that lead nowhere any more. */
  readonly retiredManualCodes: Set<string>;
  /** The room that the latest request for an approval belongs to. */
  approvalRoom?: string;
  /** Under their sessions. */
  readonly peers: Map<string, SecurePeerRecord>;
  /** Every change of the peers, stored before the next one begins. */
  readonly peerMutations: SerialQueue;
  /** One pairing at a time is completed. */
  readonly pairingCommits: SerialQueue;
  /** Sessions that a phone is being given; nobody else knows them yet. */
  readonly sessionsBeingPaired: Set<string>;
  /** The open connections of each session. */
  readonly activePeerSockets: Map<string, Set<WebSocket>>;
  /** Sockets that carry an application connection. */
  readonly promotedSockets: WeakSet<WebSocket>;
  readonly registeredListenerRemovalSessions: Set<string>;
  /** When to try again to register the listener of a session. */
  readonly registrationTimers: Map<string, NodeJS.Timeout>;
  /** Under what their phone names first: its session, or an invitation's id. */
  readonly listeners: CloudListeners<CloudListenerSocket>;
  closed: boolean;
}

export function createGatewayState(
  options: SecureGatewayOptions,
  createListeners: (state: GatewayState) => CloudListeners<CloudListenerSocket>,
): GatewayState {
  const state: Omit<GatewayState, "listeners"> = {
    options,
    approval:
      options.manualApproval ??
      new ManualPairingApproval((request) => options.onManualPairingRequest?.(request, state.approvalRoom)),
    invitations: new Map(),
    invitationRequests: new Map(),
    retiredManualCodes: new Set(),
    peers: new Map(),
    peerMutations: new SerialQueue(),
    pairingCommits: new SerialQueue(),
    sessionsBeingPaired: new Set(),
    activePeerSockets: new Map(),
    promotedSockets: new WeakSet(),
    registeredListenerRemovalSessions: new Set(),
    registrationTimers: new Map(),
    closed: false,
  };
  return Object.assign(state, { listeners: createListeners(state as GatewayState) });
}

/** Throws "secure_gateway_closed" once the gateway has shut down, which is for good. */
export function requireOpenGateway(state: GatewayState): void {
  if (state.closed) throw secureError("secure_gateway_closed");
}

/** Whether the id is this desktop's own, or another desktop's of its rooms. A phone with it would pass for that one. */
export const isDesktopIdentity = (
  { serverDeviceId, localBootstrap, isDesktopDevice }: SecureGatewayOptions,
  deviceId: string,
): boolean =>
  deviceId === serverDeviceId || deviceId === localBootstrap.initiatorDeviceId || isDesktopDevice(deviceId);
