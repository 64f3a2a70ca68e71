/*
 * Takes from the session's state the values that decide the screen, and answers questions about
 * the group and its connected peers. Nothing is kept here: readSessionFacts builds a fresh object
 * on each call, and usePairing hands it to its reducer only when hasSameFacts finds a difference
 * from the facts already there. The questions about new members compare with a baseline, a list of
 * device ids noted earlier.
 */
import type { PairingGroupMember, PendingManualPairing, RoomPeer } from "@vantorel/protocol";
import { knownDeviceKey } from "../../sync/devices/knownDevices.js";
import type { SyncSessionState } from "../../sync/session/desktopSyncSession.js";

/** What the main window goes by when it chooses its screen. Whatever hasn't changed is the same value. */
export interface SessionFacts {
  readonly deviceId: string;
  readonly members: readonly PairingGroupMember[];
  readonly peers: readonly RoomPeer[];
  readonly status: SyncSessionState["status"];
  readonly error: string | null;
  readonly pairingError: string | null;
  readonly isJoining: boolean;
  readonly request: PendingManualPairing | null;
  readonly waiting: PendingManualPairing | null;
  /**
   * Only whether there are pins: going from two to three leaves this true, so hasSameFacts sees no
   * change.
   */
  readonly hasPins: boolean;
  readonly hasDevices: boolean;
  readonly removalRevision: number;
  readonly isSelfRemoved: boolean;
}

export const readSessionFacts = (session: SyncSessionState): SessionFacts => ({
  deviceId: session.deviceId,
  members: session.group.members,
  peers: session.peers,
  status: session.status,
  error: session.error,
  pairingError: session.pairingError,
  isJoining: session.groupJoining,
  request: session.manualPairingRequest,
  waiting: session.manualPairingWaiting,
  hasPins: session.document.pins.length > 0,
  hasDevices: session.connectedDevices.length > 0,
  removalRevision: session.deviceRemovalRevision,
  isSelfRemoved: session.selfRemoved,
});

/**
 * Goes over the keys of the object, so a field added to the facts is compared as well. Arrays and
 * requests are compared by identity: a new array with the same members counts as a change. Null,
 * when no facts are there yet, is never the same.
 */
export const hasSameFacts = (facts: SessionFacts, others: SessionFacts | null): boolean =>
  others !== null &&
  (Object.keys(facts) as (keyof SessionFacts)[]).every((name) => facts[name] === others[name]);

export const memberIdsOf = (facts: Pick<SessionFacts, "members"> | null): string[] =>
  facts?.members.map(({ deviceId }) => deviceId) ?? [];

export const isMember = (facts: Pick<SessionFacts, "members">, id: string): boolean =>
  facts.members.some(({ deviceId }) => deviceId === id);

/**
 * An empty list, or one with only this desktop in it, gives false.
 */
export const hasRemoteMember = ({ deviceId: ownId, members }: SessionFacts): boolean =>
  members.some(({ deviceId }) => deviceId !== ownId);

/** Whether a device has joined the group since it had these members. */
export const hasNewMember = (facts: SessionFacts, baseline: readonly string[] | null): boolean =>
  baseline !== null && memberIdsOf(facts).some((id) => !baseline.includes(id));

/**
 * An auxiliary peer doesn't count, nor does one whose key is this desktop's own id.
 */
export const isPeerConnected = ({ deviceId, peers, status }: SessionFacts): boolean =>
  status === "connected" &&
  peers.some((peer) => peer.clientRole !== "auxiliary" && knownDeviceKey(peer) !== deviceId);

/** Whether a member of the group is connected that wasn't one before; without a baseline, any other member. */
export const hasNewPrimaryPeerJoined = (
  facts: Pick<SessionFacts, "deviceId" | "members" | "peers">,
  baseline: readonly string[] | null,
): boolean =>
  facts.peers.some(
    ({ clientRole, clientId, deviceId }) =>
      clientRole === "primary" &&
      deviceId === clientId &&
      deviceId !== facts.deviceId &&
      isMember(facts, deviceId) &&
      !baseline?.includes(deviceId),
  );
