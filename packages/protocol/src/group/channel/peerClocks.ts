import { activeMembers } from "../control/replica.js";
import { firstNameOf, groupDocumentActor } from "../document/identities.js";
import { selectedGroupDocumentTimer } from "../document/materialize.js";
import type { GroupControlMember, GroupSyncCarrier, GroupSyncState } from "../records.js";
import { groupSyncDocumentActor } from "../syncState.js";
import type { GroupPeerClockSample } from "./clockSample.js";

/** After that, a newer sample counts for more than a better one. */
const SAMPLE_LIFETIME_MS = 60_000;

interface PeerClock extends GroupPeerClockSample {
  readonly groupId: string;
  readonly enrollmentId: string;
  readonly fingerprintBase64: string;
}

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
function isNameOf({ control, document }: GroupSyncState, member: GroupControlMember, actor: string): boolean {
  const scopes = [document.groupId, ...control.aliases.map(({ groupId }) => groupId)];
  const names = [groupSyncDocumentActor(member), member.deviceId];
  return scopes.some((scope) => names.some((name) => groupDocumentActor(scope, name) === firstNameOf(actor)));
}

/** How the clocks of the other computers stand to this one's. */
export class PeerClocks {
  readonly #clocks = new Map<string, PeerClock>();

  accept(state: GroupSyncState, carrier: GroupSyncCarrier, sample: GroupPeerClockSample): void {
    const member = findCarrier(state, carrier);
    if (!member) return;
    const known = this.#clocks.get(member.deviceId);
    const age = known ? sample.sampledAt - known.sampledAt : 0;
    if (
      known &&
      isClockOf(known, state, member) &&
      age >= 0 &&
      age < SAMPLE_LIFETIME_MS &&
      sample.roundTripMs > known.roundTripMs
    )
      return;
    const { enrollmentId, fingerprintBase64 } = member;
    const { groupId } = state.control;
    this.#clocks.set(member.deviceId, { ...sample, groupId, enrollmentId, fingerprintBase64 });
  }

  /** Forgets the clocks of those who are no members any more. */
  prune(state: GroupSyncState): void {
    for (const [deviceId, clock] of this.#clocks)
      if (
        !findActiveMember(state, (member) => member.deviceId === deviceId && isClockOf(clock, state, member))
      )
        this.#clocks.delete(deviceId);
  }

  /** When the live note is cleared, in this computer's clock; the stored time stands in its author's. */
  projectDeadline(state: GroupSyncState, localDeviceId: string): number | null {
    const { actor, value } = selectedGroupDocumentTimer(state.document);
    if (value.autoClearDeadline === null || value.autoClearSeconds === 0) return null;
    const author = findActiveMember(state, (member) => isNameOf(state, member, actor));
    const clock = author && author.deviceId !== localDeviceId && this.#clocks.get(author.deviceId);
    if (!clock || !isClockOf(clock, state, author)) return value.autoClearDeadline;
    return value.autoClearDeadline - clock.offsetMs;
  }
}

const isClockOf = (clock: PeerClock, { control }: GroupSyncState, member: GroupControlMember): boolean =>
  clock.groupId === control.groupId &&
  clock.enrollmentId === member.enrollmentId &&
  clock.fingerprintBase64 === member.fingerprintBase64;
