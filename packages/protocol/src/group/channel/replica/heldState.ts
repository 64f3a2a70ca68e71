import { findStateDelta, type GroupStateDelta } from "../../delta/groupStateDelta.js";
import { GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES, jsonBytes, safeJson, sameJson } from "../../delta/json.js";
import { freezeDeep } from "./freezeDeep.js";

/**
 * A state as the channel keeps it, frozen: whoever has it may keep it, too. What isn't known of it is worked out when somebody asks,
 * as a letter changes little of a large state.
 */
export class HeldState<State = unknown> {
  #bytes: number | undefined;
  #isSnapshot: boolean | undefined;

  constructor(
    readonly value: State,
    known: { readonly bytes?: number; readonly isSnapshot?: boolean } = {},
  ) {
    freezeDeep(value);
    this.#bytes = known.bytes;
    this.#isSnapshot = known.isSnapshot;
  }

  /** Of its text. */
  get bytes(): number {
    this.#bytes ??= jsonBytes(this.value);
    return this.#bytes;
  }

  /** Whether a difference can start from it. */
  get isSnapshot(): boolean {
    this.#isSnapshot ??= this.bytes <= GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES && safeJson(this.value);
    return this.#isSnapshot;
  }

  /** Whether both have the same text. */
  isSameAs(other: HeldState): boolean {
    return this === other || sameJson(this.value, other.value);
  }

  /** The way here from another state, where it is short. It also tells how long the text is. */
  findDeltaFrom(base: HeldState): GroupStateDelta | null {
    const delta = base.isSnapshot ? findStateDelta(base, this.value) : null;
    if (delta) {
      this.#bytes = delta.nextBytes;
      this.#isSnapshot = true;
    }
    return delta;
  }
}
