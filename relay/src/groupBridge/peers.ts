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

/** The other computers of the group that are there. */
export class GroupPeers {
  /** The open ones, each with the member that the other end was when it came up. */
  readonly #links = new Map<PresenceConnection, GroupControlMemberRef | null>();
  /** Those on which nobody answers at the moment. */
  readonly #silent = new Set<PresenceConnection>();
  /** By device id. */
  readonly #presence = new Map<string, GroupPresenceState>();
  #told: readonly RoomPeer[] = [];

  constructor(
    readonly findMembers: () => readonly PairingGroupMember[],
    /** The list is another one. */
    readonly onChange: () => void,
  ) {}

  /** As the room lists them. */
  get online(): RoomPeer[] {
    const answering = [...this.#links.keys()].filter((link) => !this.#silent.has(link));
    const present = new Set(answering.map(({ remoteDeviceId }) => remoteDeviceId));
    return [...present].flatMap((deviceId) => {
      const member = this.findMembers().find((candidate) => candidate.deviceId === deviceId);
      return member ? { ...createPeer(member), ...this.#presence.get(deviceId) } : [];
    });
  }

  /** To be called when members may have changed. */
  follow(): void {
    const { online } = this;
    if (deepEqualSameKeys(this.#told, online)) return;
    this.#told = online;
    this.onChange();
  }

  /** A link has come up or gone. */
  noteConnection(connection: GroupPeerConnection, isOnline: boolean, control: GroupControlReplica): void {
    const { remoteDeviceId, remoteFingerprintBase64 } = connection;
    this.#silent.delete(connection);
    if (!isOnline) this.#links.delete(connection);
    else this.#links.set(connection, groupControlMemberRef(control, remoteDeviceId, remoteFingerprintBase64));
    this.follow();
  }

  /** The other end of a link has fallen silent, or answers again. */
  noteSilence(connection: PresenceConnection, isSilent: boolean): void {
    if (isSilent) this.#silent.add(connection);
    else this.#silent.delete(connection);
    this.follow();
  }

  notePresence(deviceId: string, presence: GroupPresenceState): void {
    this.#presence.set(deviceId, presence);
    this.follow();
  }

  /** Whether both ends of a link are still the members that they were when it came up. */
  isAdmitted(
    connection: PresenceConnection,
    control: GroupControlReplica,
    local: GroupSyncIdentity,
  ): boolean {
    const enrollment = this.#links.get(connection);
    return (
      enrollment != null &&
      groupControlMemberRef(control, local.deviceId, local.fingerprintBase64) !== null &&
      activeGroupControlMembers(control).some((member) => sameRef(member, enrollment))
    );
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
