import type { SecurePairingListener } from "../v2/listener/types.js";
import type { SecureClientSocket } from "../v2/transport/clientSocket.js";
import type { SecureReconnectProfile } from "../v2/transport/reconnectProfile.js";
import type { RawSocket } from "../v2/wire/rawSocket.js";
import { deepCopy } from "../values/deepCopy.js";
import { createMeshState } from "./createMeshState.js";
import { acceptOwnDeliveriesIn } from "./deliveries/acceptOwnDeliveries.js";
import { flushDeliveries } from "./deliveries/announceRoutes.js";
import { ensureCompleteMesh } from "./deliveries/completeMesh.js";
import { createMergeDeliveries } from "./deliveries/createDeliveries.js";
import { publishIntroductions } from "./deliveries/publishIntroductions.js";
import { closeMailboxWatches, pollIntroductions } from "./deliveries/readMailboxes.js";
import { introduce, receiveRouteMessage } from "./deliveries/receiveRoutes.js";
import { save } from "./journal/saveJournal.js";
import { checkLinks } from "./links/checkLinks.js";
import { closeLinks, flushLinks } from "./links/closeLinks.js";
import { redialMember, wakeWaitingCloudPeer } from "./links/cloud/callNow.js";
import { countTransports } from "./links/connections/admit.js";
import { admitPairing } from "./links/connections/admitPairing.js";
import { requestPendingMergeState } from "./links/connections/pendingMergeState.js";
import { isDeviceReady } from "./links/isDeviceReady.js";
import { acceptLanSocket, receiveLanMessage, sendLanEndpoints } from "./links/lan/index.js";
import { networkChanged } from "./links/networkChanged.js";
import { reconcile, reconcileNodeChange } from "./links/reconcile.js";
import { watchNetwork } from "./links/watchNetwork.js";
import type { Mesh, MeshCalls } from "./mesh.js";
import { closeNotices } from "./notices/deliverControlDirectly.js";
import { flushControls, prepareForDataReset } from "./notices/flushControls.js";
import { receiveControlNotice } from "./notices/receiveControlNotice.js";
import { stageControl } from "./notices/stageControl.js";
import type { GroupMeshOptions, GroupTransportSummary } from "./options.js";
import { stopHosting, stopJoining } from "./pairing/closePairing.js";
import { finishPending } from "./pairing/commitMerge.js";
import { endStuckNegotiations, hostPairing } from "./pairing/hostPairing.js";
import { cancelJoin, type GroupJoinTarget, joinPairedSocket, joinPairing } from "./pairing/joinPairing.js";
import { forgetFormerAdmissions, hostPendingMerges, resumePending } from "./pairing/resumePairing.js";
import type { GroupMeshDelivery, GroupMeshJournal } from "./records.js";

const TICK_MS = 15_000;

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

type WholeMesh = Mesh<keyof MeshCalls>;

/** Makes the mesh of a computer from what it has stored. Nothing is connected before `start`. */
export function createGroupMesh(options: GroupMeshOptions): GroupMesh {
  const mesh = joinFolders(options);
  options.node.setControlCommitHandler((next) => stageControl(mesh, next));
  let timer: ReturnType<typeof setInterval> | undefined;
  let stopWatching: (() => void) | undefined;
  return {
    get privateState() {
      return deepCopy(mesh.journal);
    },
    get transportSummary() {
      return countTransports(mesh);
    },
    async start() {
      await forgetFormerAdmissions(mesh);
      await save(mesh, (journal) => acceptOwnDeliveriesIn(mesh, journal));
      reconcile(mesh);
      void pollIntroductions(mesh);
      if (!mesh.isClosed) {
        timer ??= setInterval(() => tick(mesh), options.tickMs ?? TICK_MS);
        stopWatching ??= watchNetwork(mesh);
      }
      // A network that swallows everything would hold up the start until that is noticed.
      void hostPendingMerges(mesh);
    },
    close() {
      clearInterval(timer);
      stopWatching?.();
      return closeMesh(mesh);
    },
    host: (pairingCode) => hostPairing(mesh, pairingCode),
    join: (target) => joinPairing(mesh, target),
    joinPairedSocket: (socket, profile) => joinPairedSocket(mesh, socket, profile),
    cancelJoin: () => cancelJoin(mesh),
    decideManualPairing: (attemptId, approve) =>
      mesh.pairing.listener?.decideManualPairing(attemptId, approve) ?? false,
    acceptPairingLanSocket: (invitationId, socket) =>
      !mesh.isClosed && (mesh.pairing.listener?.acceptLanSocket(invitationId, socket) ?? false),
    acceptLanSocket: (sessionId, socket) => acceptLanSocket(mesh, sessionId, socket),
    isDeviceReady: (deviceId) => isDeviceReady(mesh, deviceId),
    networkChanged: () => networkChanged(mesh),
    introduce: (deliveries) => introduce(mesh, deliveries),
    reconcileNodeChange: () => reconcileNodeChange(mesh),
    reconcile: () => reconcile(mesh),
    prepareForDataReset: (limitMs) => prepareForDataReset(mesh, limitMs),
  };
}

/** Each folder works on the same state and reaches the others through these calls alone. */
function joinFolders(options: GroupMeshOptions): WholeMesh {
  const mesh: WholeMesh = {
    ...createMeshState(options),
    calls: {
      reconcile: () => reconcile(mesh),
      admitPairing: (connection) => admitPairing(mesh, connection),
      requestPendingMergeState: (connection) => requestPendingMergeState(mesh, connection),
      redialMember: (member) => redialMember(mesh, member),
      wakeWaitingCloudPeer: (profile) => wakeWaitingCloudPeer(mesh, profile),
      sendLanEndpoints: (connection) => sendLanEndpoints(mesh, connection),
      receiveLanMessage: (connection, message) => receiveLanMessage(mesh, connection, message),
      flushDeliveries: (connection) => flushDeliveries(mesh, connection),
      receiveRouteMessage: (connection, message) => receiveRouteMessage(mesh, connection, message),
      introduce: (deliveries) => introduce(mesh, deliveries),
      pollIntroductions: () => void pollIntroductions(mesh),
      ensureCompleteMesh: () => void ensureCompleteMesh(mesh),
      createMergeDeliveries: (local, remote, proposal) =>
        createMergeDeliveries(local, remote, proposal, options),
      publishIntroductions: (merge) => publishIntroductions(mesh, merge),
      acceptOwnDeliveriesIn: (journal) => acceptOwnDeliveriesIn(mesh, journal),
      receiveControlNotice: (notice, route) => receiveControlNotice(mesh, notice, route),
      flushControls: () => void flushControls(mesh),
      resumePending: () => resumePending(mesh),
      finishPending: (mergeId) => finishPending(mesh, mergeId),
    },
  };
  return mesh;
}

function tick(mesh: WholeMesh): void {
  mesh.options.node.refresh();
  reconcile(mesh);
  void pollIntroductions(mesh);
  checkLinks(mesh);
  endStuckNegotiations(mesh);
  // Without a network at the start, joiners may still wait for this.
  void hostPendingMerges(mesh);
}

async function closeMesh(mesh: WholeMesh): Promise<void> {
  mesh.isClosed = true;
  cancelJoin(mesh);
  closeMailboxWatches(mesh);
  await flushLinks(mesh);
  closeLinks(mesh);
  stopJoining(mesh);
  closeNotices(mesh);
  await stopHosting(mesh);
  await mesh.writes.settled();
}
