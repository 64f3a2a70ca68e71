import { selectedGroupDocumentTimer } from "../document/materialize.js";
import type { GroupSyncCarrier, GroupSyncState } from "../records.js";
import type { GroupPeerClockSample } from "./clockSample.js";
import { findActiveMember, isNameOf } from "./memberNames.js";

/** After that, a newer sample counts for more than a better one. */
const SAMPLE_LIFETIME_MS = 60_000;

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
