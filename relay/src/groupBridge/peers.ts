import { deepEqualSameKeys, type PairingGroupMember, type RoomPeer } from "@vantorel/protocol";
import {
  activeGroupControlMembers,
  type GroupControlMemberRef,
  type GroupControlReplica,
  type GroupPresenceState,
  groupControlMemberRef,
  type PresenceConnection,
  sameRef,
} from "@vantorel/protocol/group";
import type { GroupPeerConnection } from "@vantorel/protocol/v2";

/** The other computers of the group that are there, as the room lists them. */
export class GroupPeers {
  readonly #peers = new Map<string, RoomPeer>();
  readonly #connections = new Map<string, Set<GroupPeerConnection>>();
  /** As whom the other end was a member when the link came up. */
  readonly #enrollments = new WeakMap<PresenceConnection, GroupControlMemberRef>();

  get online(): RoomPeer[] {
    return [...this.#peers.values()].map((peer) => ({ ...peer }));
  }

  /** Runs `change` and tells whether the list is another one now. */
  isChangedBy(change: () => void): boolean {
    const before = this.online;
    change();
    return !deepEqualSameKeys(before, this.online);
  }

  /** A link has come up or gone. A device is there for as long as it has one. */
  noteConnection(
    connection: GroupPeerConnection,
    isOnline: boolean,
    members: readonly PairingGroupMember[],
    control: GroupControlReplica,
  ): void {
    const { remoteDeviceId: deviceId, remoteFingerprintBase64 } = connection;
    const links = this.#connections.get(deviceId) ?? new Set();
    if (isOnline) links.add(connection);
    else links.delete(connection);
    if (links.size > 0) this.#connections.set(deviceId, links);
    else this.#connections.delete(deviceId);

    const enrollment = isOnline && groupControlMemberRef(control, deviceId, remoteFingerprintBase64);
    if (enrollment) this.#enrollments.set(connection, enrollment);
    const member = members.find((candidate) => candidate.deviceId === deviceId);
    if (member && links.size > 0)
      this.#peers.set(deviceId, { ...createPeer(member), ...this.#peers.get(deviceId) });
    else this.#peers.delete(deviceId);
  }

  /** Takes over who belongs to the group, and under which name. */
  followMembers(members: readonly PairingGroupMember[]): void {
    const byId = new Map(members.map((member) => [member.deviceId, member]));
    for (const [deviceId, peer] of this.#peers) {
      const member = byId.get(deviceId);
      if (member) this.#peers.set(deviceId, { ...peer, deviceName: member.deviceName });
      else this.#peers.delete(deviceId);
    }
  }

  notePresence(deviceId: string, presence: GroupPresenceState): void {
    const peer = this.#peers.get(deviceId);
    if (!peer) return;
    const { selection: _selection, activeNoteId: _activeNoteId, ...rest } = peer;
    this.#peers.set(deviceId, { ...rest, ...presence });
  }

  /** Whether both ends of a link are still the members that they were when it came up. */
  isAdmitted(
    connection: PresenceConnection,
    control: GroupControlReplica,
    local: GroupSyncIdentity,
  ): boolean {
    const enrollment = this.#enrollments.get(connection);
    return (
      enrollment !== undefined &&
      groupControlMemberRef(control, local.deviceId, local.fingerprintBase64) !== null &&
      activeGroupControlMembers(control).some((member) => sameRef(member, enrollment))
    );
  }

  clear(): void {
    this.#peers.clear();
    this.#connections.clear();
  }
}

export interface GroupSyncIdentity {
  readonly deviceId: string;
  readonly fingerprintBase64: string;
}

const createPeer = ({ deviceId, deviceKind, deviceName }: PairingGroupMember): RoomPeer => ({
  clientId: deviceId,
  deviceId,
  clientRole: "primary",
  deviceKind,
  deviceName,
  appActive: true,
  isEditing: false,
});
