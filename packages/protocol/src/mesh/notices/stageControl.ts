import { listNewsFor } from "../../group/control/receipts.js";
import { activeMembers } from "../../group/control/replica.js";
import type { GroupControlMember, GroupSyncState } from "../../group/records.js";
import { deepEqual } from "../../values/equality.js";
import { controlDigest, controlState, dueNotices, joinNotices } from "../journal/controlOutbox.js";
import { endpointMailboxOf } from "../journal/lists.js";
import { isRemoteOf, localMemberOf, routeIsCurrent } from "../journal/routes.js";
import { save } from "../journal/saveJournal.js";
import { sealEndpointControl } from "../mailbox/endpointControl.js";
import type { MeshState } from "../mesh.js";
import type { ControlOutboxEntry, GroupControlNotice, GroupMeshJournal } from "../records.js";

/**
 * Stores what others have to hear of a change of the membership, before the change itself is stored. Resolves at once
 * when only the document is different; when it fails, the change must not take place.
 */
export async function stageControl(mesh: MeshState, next: GroupSyncState): Promise<void> {
  const { shared: previous } = mesh.options.node;
  if (deepEqual(controlState(previous), controlState(next))) return;
  const members = activeMembers(previous.control);
  const sender = localMemberOf(mesh, members);
  if (!sender) return;
  await save(mesh, (journal) => {
    const { profiles, controlOutbox = [], controlGeneration = 0 } = journal;
    if (profiles.length === 0 && controlOutbox.length === 0) return journal;
    const generation = controlGeneration + 1;
    const added = createNotices(journal, members, sender, next).map((notice) =>
      sealNotice({ ...notice, generation }, journal, mesh.options.randomBytes),
    );
    return {
      ...journal,
      controlGeneration: generation,
      // Should the change fail after all, these are the ones that hold.
      controlOutbox: joinNotices(dueNotices(controlOutbox, previous), added),
    };
  });
}

/** One notice for each member before the change that there is a way to, so that whoever it removes gets one too. */
function createNotices(
  { profiles }: GroupMeshJournal,
  members: readonly GroupControlMember[],
  sender: GroupControlMember,
  next: GroupSyncState,
): Omit<ControlOutboxEntry, "generation">[] {
  const commitDigest = controlDigest(next);
  return profiles
    .filter((route) => routeIsCurrent(route, members))
    .map((route) => {
      const recipient = members.find((member) => isRemoteOf(route.profile, member))!;
      // A notice may wait for ever, and is stored with each change of the journal: it tells no merge that is known there.
      const state = controlState({ ...next, merges: listNewsFor(recipient, next.merges) });
      const notice: GroupControlNotice = { version: 1, kind: "control", sender, recipient, state };
      return { route, commitDigest, notice };
    });
}

/** The notice sealed for its recipient's mailbox; as it is while that has no key, or when it is too long for one. */
export function sealNotice(
  entry: ControlOutboxEntry,
  journal: GroupMeshJournal,
  randomBytes: (count: number) => Uint8Array,
): ControlOutboxEntry {
  const { notice, ...others } = entry;
  const mailbox = endpointMailboxOf(journal, entry.route);
  if (!notice || !mailbox?.sendKey) return entry;
  try {
    return { ...others, record: sealEndpointControl(notice, mailbox, randomBytes) };
  } catch {
    return entry;
  }
}
