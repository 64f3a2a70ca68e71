import { activeMembers } from "../../group/control/replica.js";
import type { GroupControlMember, GroupSyncState } from "../../group/records.js";
import { digest } from "../../values/canonicalJson.js";
import type { ControlOutboxEntry, GroupControlState, GroupMeshJournal } from "../records.js";
import { MAX_CONTROL_OUTBOX } from "./isGroupMeshJournal.js";
import { emptyGroupMeshJournal } from "./lists.js";
import { isRemoteOf, routeIsCurrent } from "./routes.js";

/** Former members may never come back. What waits for them is stored once more with every change of the journal. */
const MAX_KEPT_NOTICES_LENGTH = 2 ** 20;

export const controlState = ({ control, merges }: GroupControlState): GroupControlState => ({
  version: 1,
  control,
  merges,
});

const digests = new WeakMap<object, { merges: GroupControlState["merges"]; digest: string }>();

/** Names one state of the membership. It is asked for all the time, and takes long where many have come and gone. */
export function controlDigest(state: GroupControlState): string {
  const { control, merges } = state;
  const known = digests.get(control);
  if (known?.merges === merges) return known.digest;
  const named = { merges, digest: digest(controlState(state)) };
  digests.set(control, named);
  return named.digest;
}

type Members = readonly GroupControlMember[];

/** The admission under which the recipient belongs to the group now, or nothing. */
const admissionOf = ({ route }: ControlOutboxEntry, members: Members): string | undefined =>
  members.find((member) => isRemoteOf(route.profile, member))?.enrollmentId;

const isForMember = (entry: ControlOutboxEntry, members: Members): boolean =>
  admissionOf(entry, members) === entry.route.remoteEnrollmentId;

/** Whether the recipient has paired again since: what became of his earlier admission is no news to him. */
export const isEnrolledAgain = (entry: ControlOutboxEntry, members: Members): boolean =>
  admissionOf(entry, members) !== undefined && !isForMember(entry, members);

/**
 * The notices that still have something to tell. Between members only the newest state counts. When either end is a
 * member no longer, nothing more is said between them: the last notice counts, however much has changed since.
 */
export function dueNotices(
  outbox: readonly ControlOutboxEntry[],
  state: GroupControlState,
): ControlOutboxEntry[] {
  if (outbox.length === 0) return [];
  const commitDigest = controlDigest(state);
  const members = activeMembers(state.control);
  const newest = new Map<string, number>();
  for (const { route, generation } of outbox) {
    const { sessionId } = route.profile;
    newest.set(sessionId, Math.max(generation, newest.get(sessionId) ?? 0));
  }
  return outbox.filter((entry) => {
    if (isEnrolledAgain(entry, members)) return false;
    return !entry.retired && routeIsCurrent(entry.route, members)
      ? entry.commitDigest === commitDigest
      : entry.generation === newest.get(entry.route.profile.sessionId);
  });
}

/** Those among them whose recipient belongs to the group, or to the one that this computer has left. */
export function noticesForMembers(
  outbox: readonly ControlOutboxEntry[],
  state: GroupControlState,
): ControlOutboxEntry[] {
  const members = activeMembers(state.control);
  return dueNotices(outbox, state).filter((entry) => entry.retired || isForMember(entry, members));
}

/** The journal without a notice that has arrived, and without the earlier ones for the same recipient. */
export const withoutDelivered = (
  journal: GroupMeshJournal,
  { route, generation }: ControlOutboxEntry,
): GroupMeshJournal => ({
  ...journal,
  controlOutbox: journal.controlOutbox?.filter(
    (entry) => entry.route.profile.sessionId !== route.profile.sessionId || entry.generation > generation,
  ),
});

/** Adds new notices to older ones, of which the oldest go when they are too many or too long. */
export function joinNotices(
  older: readonly ControlOutboxEntry[],
  added: readonly ControlOutboxEntry[],
): ControlOutboxEntry[] {
  const kept: ControlOutboxEntry[] = [];
  let length = 0;
  for (const entry of older.toReversed()) {
    length += entry.record?.data.length ?? JSON.stringify(entry.notice).length;
    if (kept.length + added.length === MAX_CONTROL_OUTBOX || length > MAX_KEPT_NOTICES_LENGTH) break;
    kept.unshift(entry);
  }
  return [...kept, ...added];
}

/** What is left of the journal when this computer goes on alone: notices that still have to leave. */
export function retireGroupMeshJournal(journal: GroupMeshJournal, state: GroupSyncState): GroupMeshJournal {
  const { controlGeneration = 0, controlOutbox = [], endpointMailboxes = [] } = journal;
  const members = activeMembers(state.control);
  const kept = dueNotices(controlOutbox, state).map((entry) =>
    isForMember(entry, members) ? { ...entry, retired: true as const } : entry,
  );
  const sessions = new Set(kept.map(({ route }) => route.profile.sessionId));
  return {
    ...emptyGroupMeshJournal(),
    controlGeneration,
    endpointMailboxes: endpointMailboxes.filter(({ sessionId }) => sessions.has(sessionId)),
    controlOutbox: kept,
  };
}
