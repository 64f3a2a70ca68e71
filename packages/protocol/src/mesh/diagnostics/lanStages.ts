import type { MeshState } from "../mesh.js";
import type { GroupLanTrace } from "../options.js";

/** The steps in the life of links and pairings as the diagnostics number them, from 1 on. */
const STAGES = [
  "dial",
  "accept",
  "endpointAttempt",
  "authenticated",
  "endpointFailed",
  "selected",
  "transportOpen",
  "secureReady",
  "localReadySent",
  "remoteReady",
  "ackSent",
  "ackReceived",
  "admissionTimeout",
  "closed",
  "retryScheduled",
  "cloudRetired",
  "hintReceived",
  "hintSaveSettled",
  "hintSent",
  "hintWithoutRoute",
  "readySendFailed",
  "secureFailed",
  "hintSaveQueued",
  "hintSaveStarted",
  "hintPersistStarted",
  "hintPersisted",
  "cloudDialInitiator",
  "cloudDialResponder",
  "cloudReady",
  "cloudClosed",
  "cloudRetryScheduled",
  "cloudSecureFailed",
  "pairingRefreshReused",
  "pairingRefreshDuringJoin",
  "pairingListenerRotated",
  "pairingCommittedReceived",
  // The next three are the phone's.
  "mobileJoinStarted",
  "mobileDraftReady",
  "mobileJoinableReady",
  "pairingNativeStarted",
  "pairingAdmissionPersistStarted",
  "pairingAdmissionPersisted",
  "pairingNativeReady",
  "pairingProposalStarted",
  "pairingPrepared",
  "pairingPublicCommitStarted",
  "pairingPublicCommitted",
  "pairingPrivateCommitted",
  "pairingCleanupStarted",
  "pairingCleanupFinished",
] as const;

export type GroupLanStage = (typeof STAGES)[number];

export const GROUP_LAN_STAGE_COUNT = STAGES.length;

/** Why a step failed, as the diagnostics number it. */
export const GROUP_LAN_REASONS = {
  none: 0,
  unknown: 1,
  timeout: 2,
  rejected: 3,
  aborted: 4,
  closed: 5,
  unavailable: 6,
  sendFailed: 7,
} as const;

export type GroupLanReason = (typeof GROUP_LAN_REASONS)[keyof typeof GROUP_LAN_REASONS];

const { timeout, rejected, aborted, closed, unavailable, unknown } = GROUP_LAN_REASONS;
const REASONS_OF_CODES: ReadonlyMap<unknown, GroupLanReason> = new Map<string, GroupLanReason>([
  ["secure_handshake_timeout", timeout],
  ["secure_transport_timeout", timeout],
  ["secure_ready_timeout", timeout],
  ["secure_peer_ready_timeout", timeout],
  ["secure_profile_timeout", timeout],
  ["secure_handshake_rejected", rejected],
  ["secure_reconnect_rejected", rejected],
  ["reconnect_failed", rejected],
  ["secure_transport_aborted", aborted],
  ["secure_socket_closed", closed],
  ["secure_socket_not_open", closed],
  ["secure_listener_closed", closed],
  ["secure_transport_unavailable", unavailable],
  ["secure_peer_unavailable", unavailable],
]);

/** What kind of failure an error code of the secure transport stands for. */
export const groupLanFailureReason = (code: unknown): GroupLanReason => REASONS_OF_CODES.get(code) ?? unknown;

/** Takes a step down when somebody watches. Never throws. */
export function recordLan(
  { options }: MeshState,
  stage: GroupLanStage,
  {
    trace,
    reason = GROUP_LAN_REASONS.none,
    delayMs = 0,
  }: { trace?: GroupLanTrace; reason?: GroupLanReason; delayMs?: number } = {},
): void {
  try {
    options.lanDiagnostics?.record(trace, STAGES.indexOf(stage) + 1, reason, delayMs);
  } catch {
    // Who watches must not disturb.
  }
}

/** Begins a trace with its first step; nothing when nobody watches. Never throws. */
export function beginLan({ options }: MeshState, stage: GroupLanStage): GroupLanTrace | undefined {
  try {
    return options.lanDiagnostics?.begin(STAGES.indexOf(stage) + 1);
  } catch {
    return undefined;
  }
}
