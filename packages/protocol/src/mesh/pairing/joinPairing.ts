import { socketConnection } from "../../group/channel/socketConnection.js";
import { UNNAMED_DEVICE } from "../../v2/invitation/manualApproval.js";
import type { SecurePairingInvitation } from "../../v2/invitation/pairingInvitation.js";
import { SECURE_SOCKET_OPEN, type SecureClientSocket } from "../../v2/transport/clientSocket.js";
import {
  assertSecureReconnectProfile,
  type SecureReconnectProfile,
} from "../../v2/transport/reconnectProfile.js";
import type { SecureSocketTarget } from "../../v2/transport/types.js";
import { recordLan } from "../diagnostics/lanStages.js";
import { localMemberOf, membersOf } from "../journal/routes.js";
import { save } from "../journal/saveJournal.js";
import type { MeshState } from "../mesh.js";
import { openSecureSocket } from "../openSecureSocket.js";
import { discardUnusedAdmission, NOT_A_MEMBER } from "./commitMerge.js";
import { negotiateJoiner } from "./negotiateJoiner.js";
import type { PairingMesh } from "./negotiation.js";
import { withOutboundAdmission } from "./pendingMerges.js";

const CONNECTION_ENDED =
  "The connection ended. Any accepted merge will resume securely when the devices reconnect.";
const NOT_CONNECTED = "Could not securely connect to this device. Both groups were kept.";
const NO_SUCH_CODE = "No device found or incorrect code.";
/** The cloud relay was there, but nobody who waits for these digits. */
const UNANSWERED_CODES: ReadonlySet<string> = new Set([
  "secure_handshake_timeout",
  "secure_handshake_rejected",
]);
const EXPIRED = "Connection expired. Scan the current QR code.";

/** Another computer's link, or the six digits on its screen. */
export interface GroupJoinTarget {
  readonly invitation?: SecurePairingInvitation;
  readonly pairingCode?: string;
  /** Where it waits, when that is not this computer's cloud relay. */
  readonly relayUrl?: string;
}

/** Makes this computer's group and another one's into one. Resolves when that is done here; fails with a text for the user. */
export function joinPairing(mesh: PairingMesh, target: GroupJoinTarget): Promise<void> {
  return runJoin(mesh, async () => {
    const { options, pairing } = mesh;
    recordLan(mesh, "pairingNativeStarted");
    let profile: SecureReconnectProfile | undefined;
    const socket = openSecureSocket(mesh, {
      target: socketTarget(mesh, target),
      onManualPairingPending: options.onManualPairingWaiting,
      async saveProfile(received) {
        await saveAdmission(mesh, received);
        profile = received;
      },
    });
    pairing.joiningSocket = socket;
    try {
      await runOnSocket(mesh, socket, () => profile, target.invitation ? NOT_CONNECTED : undefined);
    } finally {
      pairing.joiningSocket = null;
    }
  });
}

/**
 * The same over a socket on which this device has paired already and has learned that the host doesn't know it. The
 * host takes an offer on this very connection only.
 */
export function joinPairedSocket(
  mesh: PairingMesh,
  socket: SecureClientSocket,
  profile: SecureReconnectProfile,
): Promise<void> {
  const isUsable = () => !mesh.isClosed && socket.readyState === SECURE_SOCKET_OPEN;
  return runJoin(
    mesh,
    async () => {
      await saveAdmission(mesh, profile);
      if (!isUsable()) throw new Error(EXPIRED);
      await runOnSocket(mesh, socket, () => profile, NOT_CONNECTED);
    },
    () => {
      assertSecureReconnectProfile(profile);
      if (!isUsable() || profile.localDeviceId !== mesh.options.localDeviceId) throw new Error(EXPIRED);
    },
  );
}

/** Ends the join that runs, if it still can be ended. */
export const cancelJoin = ({ pairing }: MeshState): void =>
  pairing.joiningSocket?.close(1000, "Pairing cancelled");

/** One at a time: two merges at once would both start from the same group. */
async function runJoin(mesh: MeshState, join: () => Promise<void>, check = () => {}): Promise<void> {
  const { pairing } = mesh;
  if (!localMemberOf(mesh, membersOf(mesh))) throw new Error(NOT_A_MEMBER);
  check();
  if (pairing.joining) throw new Error("Another group connection is already being completed.");
  pairing.joining = true;
  try {
    await join();
  } finally {
    pairing.joining = false;
  }
}

function socketTarget(
  mesh: MeshState,
  { invitation, pairingCode = "", relayUrl }: GroupJoinTarget,
): SecureSocketTarget {
  const { localDeviceId, relayUrl: ownRelayUrl } = mesh.options;
  const place = { localDeviceId, relayUrl: relayUrl ?? ownRelayUrl };
  if (invitation) return { mode: "pairing", invitation, ...place };
  const deviceName = localMemberOf(mesh, membersOf(mesh))?.deviceName || UNNAMED_DEVICE;
  return { mode: "manual-pairing", pairingCode, deviceName, ...place };
}

async function saveAdmission(mesh: MeshState, profile: SecureReconnectProfile): Promise<void> {
  recordLan(mesh, "pairingAdmissionPersistStarted");
  await save(mesh, (journal) => withOutboundAdmission(journal, profile));
  recordLan(mesh, "pairingAdmissionPersisted");
}

/** What a socket says is for the user when it is a sentence; the codes among its errors are for programs. */
function describeFailure(error: Error): Error {
  if (!/^\w+$/.test(error.message)) return error;
  return new Error(UNANSWERED_CODES.has(error.message) ? NO_SUCH_CODE : NOT_CONNECTED);
}

/**
 * Merges over a socket that is open or will be. `failure` stands in for what the socket says when it fails; without one
 * its own text is for the user.
 */
export async function runOnSocket(
  mesh: PairingMesh,
  socket: SecureClientSocket,
  readProfile: () => SecureReconnectProfile | undefined,
  failure?: string,
  { closed = CONNECTION_ENDED, resumedMergeId }: { closed?: string; resumedMergeId?: string } = {},
): Promise<void> {
  try {
    await new Promise<void>((resolve, reject) => {
      let fail: (error: Error) => void = reject;
      const begin = () => {
        const profile = readProfile();
        if (!profile) {
          reject(new Error("Secure pairing admission is missing."));
          return;
        }
        const connection = socketConnection(socket, profile, mesh.options.onError);
        const mergeId = resumedMergeId ?? mesh.options.createId();
        const negotiation = negotiateJoiner(mesh, connection, mergeId, resumedMergeId !== undefined);
        fail = negotiation.fail;
        negotiation.outcome.then(resolve, reject);
      };
      socket.onerror = ({ error }) =>
        fail(failure === undefined ? describeFailure(error) : new Error(failure));
      socket.onclose = () => fail(new Error(closed));
      socket.onopen = null;
      if (socket.readyState === SECURE_SOCKET_OPEN) begin();
      else socket.onopen = begin;
    });
  } catch (error) {
    socket.close();
    const sessionId = readProfile()?.sessionId;
    if (sessionId && !mesh.isClosed)
      await discardUnusedAdmission(mesh, sessionId).catch(
        (cause) => mesh.isClosed || mesh.options.onError(cause),
      );
    throw error;
  }
}
