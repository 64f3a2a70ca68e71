import { activeMembers } from "../control/replica.js";
import { firstNameOf, groupDocumentActor } from "../document/identities.js";
import type { GroupControlMember, GroupSyncCarrier, GroupSyncState } from "../records.js";
import { groupSyncDocumentActor } from "../syncState.js";

export const findActiveMember = (
  { control }: GroupSyncState,
  isWanted: (member: GroupControlMember) => boolean,
): GroupControlMember | undefined => activeMembers(control).find(isWanted);

export const findCarrier = (
  state: GroupSyncState,
  { deviceId, fingerprintBase64 }: GroupSyncCarrier,
): GroupControlMember | undefined =>
  findActiveMember(
    state,
    (member) => member.deviceId === deviceId && member.fingerprintBase64 === fingerprintBase64,
  );

/** Whether a member goes by this name in the document, or did so in an earlier group. */
export function isNameOf(
  { control, document }: GroupSyncState,
  member: GroupControlMember,
  actor: string,
): boolean {
  const scopes = [document.groupId, ...control.aliases.map(({ groupId }) => groupId)];
  const names = [groupSyncDocumentActor(member), member.deviceId];
  return scopes.some((scope) => names.some((name) => groupDocumentActor(scope, name) === firstNameOf(actor)));
}

/** As whom a member writes in the document: the last of its names has the highest number behind it. */
export function findActorId({ document }: GroupSyncState, member: GroupControlMember): string {
  const id = groupSyncDocumentActor(member);
  const numbered = `${groupDocumentActor(document.groupId, id)}:`;
  const numbers = Object.keys(document.clock).flatMap((actor) =>
    actor.startsWith(numbered) ? Number(actor.slice(numbered.length)) : [],
  );
  return numbers.length > 0 ? `${id}:${Math.max(...numbers)}` : id;
}
