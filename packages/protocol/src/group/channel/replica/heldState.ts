import { findStateDelta, type GroupStateDelta } from "../../delta/groupStateDelta.js";
import {
  GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES,
  groupStateDeltaBytes,
  isGroupStateDeltaSnapshot,
  safeJson,
  sameJson,
} from "../../delta/json.js";

interface KnownParts {
  readonly text?: string;
  readonly value?: unknown;
  readonly bytes?: number;
  readonly isSnapshot?: boolean;
}

/**
 * A state as the channel keeps it. What isn't known of it is worked out when somebody asks: a letter changes little of a
 * large state, and needs its text only where a whole state is sent.
 */
export class HeldState {
  /** What the state says, frozen. Undefined where everybody reads the text for himself. */
  readonly value: unknown;
  #text: string | undefined;
  #bytes: number | undefined;
  #isSnapshot: boolean | undefined;

  constructor({ text, value, bytes, isSnapshot }: KnownParts) {
    this.value = value;
    this.#text = text;
    this.#bytes = bytes;
    this.#isSnapshot = isSnapshot;
  }

  get text(): string {
    this.#text ??= JSON.stringify(this.value);
    return this.#text;
  }

  /** Of the text. */
  get bytes(): number {
    this.#bytes ??= groupStateDeltaBytes(this.text);
    return this.#bytes;
  }

  /** Whether a difference can start from it. */
  get isSnapshot(): boolean {
    this.#isSnapshot ??=
      this.value === undefined
        ? isGroupStateDeltaSnapshot(this.text)
        : this.bytes <= GROUP_STATE_DELTA_MAX_SNAPSHOT_BYTES && safeJson(this.value);
    return this.#isSnapshot;
  }

  read(): unknown {
    return this.value ?? JSON.parse(this.text);
  }

  /** Whether both have the same text. */
  isSameAs(other: HeldState): boolean {
    if (this === other) return true;
    // Only what can take part in a difference is sure to be written as it is.
    const isWritten = ({ value, isSnapshot }: HeldState) => value !== undefined && isSnapshot;
    return isWritten(this) && isWritten(other) ? sameJson(this.value, other.value) : this.text === other.text;
  }

  /** The way here from another state, where it is short. It also tells how long the text is. */
  findDeltaFrom(base: HeldState): GroupStateDelta | null {
    if (this.value === undefined || base.value === undefined || !base.isSnapshot) return null;
    const delta = findStateDelta(base, this.value);
    if (delta) {
      this.#bytes = delta.nextBytes;
      this.#isSnapshot = true;
    }
    return delta;
  }
}
