/*
 * Shares between devices who is editing which note and where. Publishing numbers the local state
 * and sends it over one usable link per device; receiving checks each packet, drops repeats and
 * late ones, and hands the rest to the callback. Both rest on the links that attaching registers,
 * and a link that joins later is sent the last published packet at once.
 */
import type { GroupPeerConnection } from "../../v2/transport/peerConnection.js";
import { isAbsentOr, isBoolean, isRecord, isWholeNumber } from "../../values/primitives.js";

const MAX_ID_LENGTH = 128;
const MAX_OFFSET = 10_000_000;
/** Late packets of earlier runs are told by their session. */
const MAX_RETIRED_SESSIONS = 8;

/** What somebody does on a computer. */
export interface GroupPresenceState {
  readonly isEditing: boolean;
  readonly activeNoteId?: string;
  /** UTF-16 offsets in the note's text. */
  readonly selection?: { readonly start: number; readonly end: number };
}

export interface GroupPresencePacket extends GroupPresenceState {
  readonly type: "group:presence";
  /** One run of the sender. */
  readonly session: string;
  readonly sequence: number;
}

/** What presence needs of a link. */
export type PresenceConnection = Pick<GroupPeerConnection, "remoteDeviceId" | "onMessage"> & {
  send(value: unknown): unknown;
  readonly isOpen?: boolean;
};

export interface GroupPresenceOptions {
  readonly session: string;
  /** Whether presence may pass over a link at this moment. */
  readonly admitted: (connection: PresenceConnection) => boolean;
  readonly onPresence: (deviceId: string, presence: GroupPresenceState) => void;
}

export interface GroupPresence {
  /** Tells the others, once each; nothing when it is what they know. */
  publish(presence: GroupPresenceState): void;
  attach(connection: PresenceConnection): void;
  /** A device without any link left counts as not editing. */
  detach(connection: PresenceConnection): void;
  close(): void;
}

const isText = (value: unknown): boolean =>
  typeof value === "string" && value.length > 0 && value.length <= MAX_ID_LENGTH;

/**
 * The end is checked first because it then serves as the upper limit of the start: start 5 with
 * end 3 is refused.
 */
const isSelection = (value: unknown): boolean =>
  isRecord(value) && isWholeNumber(value.end, MAX_OFFSET) && isWholeNumber(value.start, value.end as number);

export const isGroupPresencePacket = (value: unknown): value is GroupPresencePacket =>
  isRecord(value) &&
  value.type === "group:presence" &&
  isText(value.session) &&
  isWholeNumber(value.sequence) &&
  value.sequence > 0 &&
  isBoolean(value.isEditing) &&
  isAbsentOr(value.activeNoteId, isText) &&
  isAbsentOr(value.selection, isSelection);

/**
 * Compares by value, so a new object with equal fields counts as unchanged. Two absent selections
 * are equal too.
 */
const isSame = (left: GroupPresenceState, right: GroupPresenceState): boolean =>
  left.isEditing === right.isEditing &&
  left.activeNoteId === right.activeNoteId &&
  left.selection?.start === right.selection?.start &&
  left.selection?.end === right.selection?.end;

interface ReceivedPresence {
  readonly session: string;
  readonly sequence: number;
  /**
   * Oldest first, without the current session.
   */
  readonly retiredSessions: readonly string[];
}

/** Who is there and writing, on all computers of the group. */
export function createGroupPresence({ session, admitted, onPresence }: GroupPresenceOptions): GroupPresence {
  const connections = new Map<PresenceConnection, () => void>();
  const received = new Map<string, ReceivedPresence>();
  let sequence = 0;
  let last: GroupPresencePacket | null = null;

  // True means that the send was begun, not that it arrived. The promise around it catches a throw
  // as well as a rejection, so one bad link can't stop the loop in `publish`.
  function trySend(connection: PresenceConnection, packet: GroupPresencePacket): boolean {
    if (!admitted(connection) || connection.isOpen === false) return false;
    // Whatever fails is made good by the next packet.
    new Promise((resolve) => resolve(connection.send(packet))).catch(() => {});
    return true;
  }

  function receive(connection: PresenceConnection, packet: unknown): void {
    if (!isGroupPresencePacket(packet) || !admitted(connection)) return;
    // The sender is taken from the link; the packet itself names no device.
    const { remoteDeviceId } = connection;
    const known = received.get(remoteDeviceId);
    const isKnownSession = known?.session === packet.session;
    if (known?.retiredSessions.includes(packet.session)) return;
    // Numbers compare only within one session, since a new run starts again at 1. After 7, a
    // second 7 or a late 6 is dropped, while 9 passes: gaps are allowed.
    if (isKnownSession && packet.sequence <= known.sequence) return;
    // A new session retires the one before. With eight retired already this makes nine, and the
    // slice below drops the oldest.
    const retired = known ? [...known.retiredSessions, ...(isKnownSession ? [] : [known.session])] : [];
    received.set(remoteDeviceId, {
      session: packet.session,
      sequence: packet.sequence,
      retiredSessions: retired.slice(-MAX_RETIRED_SESSIONS),
    });
    const { isEditing, selection, activeNoteId } = packet;
    onPresence(remoteDeviceId, {
      isEditing,
      ...(selection && { selection: { start: selection.start, end: selection.end } }),
      ...(activeNoteId !== undefined && { activeNoteId }),
    });
  }

  return {
    publish(presence) {
      if (last && isSame(last, presence)) return;
      // The spread comes first so that the fixed fields win over anything extra in `presence`.
      const packet = { ...presence, type: "group:presence", session, sequence: ++sequence };
      if (!isGroupPresencePacket(packet)) return;
      // Set even when no link is there, because `attach` sends it later.
      last = packet;
      // A device is marked only after a begun send, so a closed or unadmitted link leaves its next
      // link to be tried.
      const told = new Set<string>();
      for (const connection of connections.keys())
        if (!told.has(connection.remoteDeviceId) && trySend(connection, packet))
          told.add(connection.remoteDeviceId);
    },
    attach(connection) {
      if (connections.has(connection)) return;
      connections.set(
        connection,
        connection.onMessage((value) => receive(connection, value)),
      );
      if (last) trySend(connection, last);
    },
    detach(connection) {
      connections.get(connection)?.();
      connections.delete(connection);
      const { remoteDeviceId } = connection;
      if ([...connections.keys()].some((other) => other.remoteDeviceId === remoteDeviceId)) return;
      // A device that comes back unchanged sends its last packet again with the same number, which
      // `receive` would drop if the old entry were still here.
      received.delete(remoteDeviceId);
      onPresence(remoteDeviceId, { isEditing: false });
    },
    close() {
      for (const unsubscribe of connections.values()) unsubscribe();
      connections.clear();
      received.clear();
      last = null;
    },
  };
}
