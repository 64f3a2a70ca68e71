import { activeMembers } from "../../group/control/replica.js";
import type { GroupSyncState } from "../../group/records.js";
import { digest } from "../../values/canonicalJson.js";
import type { ControlOutboxEntry, GroupControlState, GroupMeshJournal } from "../records.js";
import { MAX_CONTROL_OUTBOX } from "./isGroupMeshJournal.js";
import { emptyGroupMeshJournal } from "./lists.js";
import { isRemoteOf } from "./routes.js";

/** Former members may never come back. What waits for them must not fill the journal, whose file has a bound. */
const MAX_KEPT_NOTICES_LENGTH = 8 * 2 ** 20;

export const controlState = ({ control, merges }: GroupControlState): GroupControlState => ({
  version: 1,
  control,
  merges,
});

/** Names one state of the membership. */
export const controlDigest = (state: GroupControlState): string => digest(controlState(state));

type Standing = "member" | "enrolledAgain" | "formerMember";

/** What the recipient of a notice is by now. */
function standingOf({ route }: ControlOutboxEntry, members: ReturnType<typeof activeMembers>): Standing {
  const known = members.find((member) => isRemoteOf(route.profile, member));
  if (!known) return "formerMember";
  return known.enrollmentId === route.remoteEnrollmentId ? "member" : "enrolledAgain";
}

/**
 * The notices that still have something to tell. Members need only the newest state. Whoever is a member no longer
 * gets the last one that was meant for him, however much has changed since: nobody else tells him.
 */
export function dueNotices(
  outbox: readonly ControlOutboxEntry[],
  state: GroupControlState,
  commitDigest = controlDigest(state),
): ControlOutboxEntry[] {
  const members = activeMembers(state.control);
  const newest = new Map<string, number>();
  for (const { route, generation } of outbox) {
    const { sessionId } = route.profile;
    newest.set(sessionId, Math.max(generation, newest.get(sessionId) ?? 0));
  }
  return outbox.filter((entry) => {
    const standing = standingOf(entry, members);
    if (standing === "enrolledAgain") return false;
    if (standing === "member") return entry.retired || entry.commitDigest === commitDigest;
    return entry.generation === newest.get(entry.route.profile.sessionId);
  });
}

/** Those among them that somebody waits for who still belongs to the group. */
export function noticesForMembers(
  outbox: readonly ControlOutboxEntry[],
  state: GroupControlState,
): ControlOutboxEntry[] {
  const members = activeMembers(state.control);
  return dueNotices(outbox, state).filter((entry) => standingOf(entry, members) === "member");
}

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
  const kept = dueNotices(controlOutbox, state).map((entry) => ({ ...entry, retired: true as const }));
  const sessions = new Set(kept.map(({ route }) => route.profile.sessionId));
  return {
    ...emptyGroupMeshJournal(),
    controlGeneration,
    endpointMailboxes: endpointMailboxes.filter(({ sessionId }) => sessions.has(sessionId)),
    controlOutbox: kept,
  };
}
