import { activeMembers } from "../control/replica.js";
import { firstNameOf, groupDocumentActor } from "../document/identities.js";
import { selectedGroupDocumentTimer } from "../document/materialize.js";
import type { GroupControlMember, GroupSyncCarrier, GroupSyncState } from "../records.js";
import { groupSyncDocumentActor } from "../syncState.js";
import type { GroupPeerClockSample } from "./clockSample.js";

/** After that, a newer sample counts for more than a better one. */
const SAMPLE_LIFETIME_MS = 60_000;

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

/** How the clocks of the other computers stand to this one's, by their fingerprints: whatever group they are in. */
export class PeerClocks {
  readonly #clocks = new Map<string, GroupPeerClockSample>();

  accept({ fingerprintBase64 }: GroupSyncCarrier, sample: GroupPeerClockSample): void {
    const known = this.#clocks.get(fingerprintBase64);
    const age = known ? sample.sampledAt - known.sampledAt : 0;
    const isKnownBetter =
      known && age >= 0 && age < SAMPLE_LIFETIME_MS && sample.roundTripMs > known.roundTripMs;
    if (!isKnownBetter) this.#clocks.set(fingerprintBase64, sample);
  }

  /** When the live note is cleared, in this computer's clock; the stored time stands in its author's. */
  projectDeadline(state: GroupSyncState, localDeviceId: string): number | null {
    const { actor, value } = selectedGroupDocumentTimer(state.document);
    if (value.autoClearDeadline === null || value.autoClearSeconds === 0) return null;
    const author = findActiveMember(state, (member) => isNameOf(state, member, actor));
    const clock = author && author.deviceId !== localDeviceId && this.#clocks.get(author.fingerprintBase64);
    return value.autoClearDeadline - (clock ? clock.offsetMs : 0);
  }
}
