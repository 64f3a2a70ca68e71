import type { SerialQueue } from "../../values/serialQueue.js";
import { diagnosticCodeOf } from "../errors.js";
import type { PairingAttemptBudget } from "../hosting/attempts.js";
import type { CloudListeners } from "../hosting/cloudListeners.js";
import type { ManualPairingApproval } from "../invitation/manualApproval.js";
import type { SecureJsonSession } from "../records/secureSession.js";
import type { SecureRelayAdmission } from "../transport/relayAdmission.js";
import type { EnvelopeInbox } from "../wire/envelopeInbox.js";
import type { RouteSocket } from "./routeSocket.js";
import type { ListenerLimits } from "./settings.js";
import type {
  ListenerPeerConnection,
  SecureListenerDiagnostic,
  SecureListenerEnrollment,
  SecurePairingListenerOptions,
} from "./types.js";

/** One way in for a new computer: the secret of the link, or the six digits. */
export interface ListenerInvitation {
  /** Marks every frame of a pairing by it. */
  readonly invitationId: string;
  readonly isManual: boolean;
  readonly secret: string;
  readonly commitment: string;
  /** Where it is reached through the cloud. */
  readonly admission: SecureRelayAdmission;
  readonly expiresAt: number;
}

/** A socket on which somebody may come in: by an invitation, or as one of the enrolled computers. */
export interface ListenerRoute {
  readonly socket: RouteSocket;
  readonly inbox: EnvelopeInbox;
  readonly transport: "lan" | "cloud";
  readonly entrance: ListenerInvitation | SecureListenerEnrollment;
  /** Ends a handshake that takes too long. */
  timer?: ReturnType<typeof setTimeout>;
  session?: SecureJsonSession;
  connection?: ListenerPeerConnection;
}

/** What one running listener knows; the functions of this folder change it in place. */
export interface ListenerState {
  readonly options: SecurePairingListenerOptions;
  readonly limits: ListenerLimits;
  readonly fingerprintBase64: string;
  readonly approval: ManualPairingApproval;
  readonly link: ListenerInvitation;
  /** Replaced when a stranger may know them; null while new ones are drawn. */
  digits: ListenerInvitation | null;
  /** The digits on the screen. */
  publishedCode: string;
  readonly retiredCodes: Set<string>;
  /** Of the link and all digits together. */
  readonly budget: PairingAttemptBudget;
  /** One pairing at a time is completed. */
  readonly commits: SerialQueue;
  /** Under their sessions. */
  readonly enrolled: Map<string, SecureListenerEnrollment>;
  readonly routes: Set<ListenerRoute>;
  /** Under the invitation's id or the computer's session. */
  readonly cloud: CloudListeners<RouteSocket>;
  /** The route of the computer about which the user is asked. */
  approvalRoute?: ListenerRoute;
  expiryTimer?: ReturnType<typeof setTimeout>;
  retirementTimer?: ReturnType<typeof setTimeout>;
  isRetired: boolean;
  isClosed: boolean;
}

export function report({ options }: ListenerState, code: SecureListenerDiagnostic, failure: unknown): void {
  try {
    options.onDiagnostic?.(code, diagnosticCodeOf(failure));
  } catch {
    // Who watches a listener must not break it.
  }
}
