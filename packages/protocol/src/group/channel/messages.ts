import { isRecord } from "../../values/primitives.js";
import { GROUP_STATE_DELTA_CAPABILITY } from "../delta/groupStateDelta.js";

/** Tells these messages from the others that share the link. */
export const GROUP_PROTOCOL = "vantorel.group.v1";

const MAX_ID_LENGTH = 128;
const MAX_ERROR_LENGTH = 1000;
const MAX_CAPABILITIES = 16;
/** The last moment that a `Date` can tell. */
const MAX_CLOCK_TIME = 8_640_000_000_000_000;

interface Envelope<Kind extends string> {
  readonly protocol: typeof GROUP_PROTOCOL;
  readonly kind: Kind;
  /** An answer has the id of what it answers. */
  readonly id: string;
}

/** Numbers and times of the sender, for its own use and for measurements. */
interface Offer {
  readonly revision?: unknown;
  readonly sentAt?: unknown;
}

/** The first message on a link. */
export interface GroupHello extends Envelope<"hello">, Offer {
  readonly state?: unknown;
  readonly capabilities?: unknown;
}

/** A whole state that the other end lacks. */
export interface GroupState extends Envelope<"state">, Offer {
  readonly state?: unknown;
}

/** The way to such a state from one that the other end has said to keep. */
export interface GroupDelta extends Envelope<"delta">, Offer {
  readonly baseId: string;
  readonly patch?: unknown;
}

/** The offered state has been merged, and the result is stored. */
export interface GroupAck extends Envelope<"ack"> {
  readonly receivedAt?: unknown;
  readonly sentAt?: unknown;
  readonly capabilities?: unknown;
  /** The state is kept, and a delta may start from it. */
  readonly deltaBase?: unknown;
}

/** The base of a delta is no longer there. */
export type GroupResync = Envelope<"resync">;

/** The offered state was not taken. */
export interface GroupFailure extends Envelope<"error"> {
  readonly message: string;
}

export type GroupOffer = GroupHello | GroupState | GroupDelta;

/** Every message of the protocol. What is `unknown` is judged where it is used. */
export type GroupReplicaMessage = GroupOffer | GroupAck | GroupResync | GroupFailure;

const isId = (value: unknown): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= MAX_ID_LENGTH;

const KINDS: Readonly<Record<string, (message: Record<string, unknown>) => boolean>> = {
  hello: () => true,
  state: () => true,
  delta: ({ baseId }) => isId(baseId),
  ack: () => true,
  resync: () => true,
  error: ({ message }) => typeof message === "string" && message.length <= MAX_ERROR_LENGTH,
};

export const isGroupReplicaMessage = (value: unknown): value is GroupReplicaMessage =>
  isRecord(value) &&
  value.protocol === GROUP_PROTOCOL &&
  isId(value.id) &&
  typeof value.kind === "string" &&
  Object.hasOwn(KINDS, value.kind) &&
  KINDS[value.kind]!(value);

export const validClockTime = (value: unknown): value is number =>
  typeof value === "number" && Math.abs(value) <= MAX_CLOCK_TIME;

/** Whether a list of capabilities announces that its sender takes deltas. */
export const announcesDeltas = (capabilities: unknown): boolean =>
  Array.isArray(capabilities) &&
  capabilities.length <= MAX_CAPABILITIES &&
  capabilities.includes(GROUP_STATE_DELTA_CAPABILITY);

export const createFailure = (id: string, message: string): GroupFailure => ({
  protocol: GROUP_PROTOCOL,
  kind: "error",
  id,
  message: message.slice(0, MAX_ERROR_LENGTH),
});
