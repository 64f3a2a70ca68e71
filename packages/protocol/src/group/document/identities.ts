import { digest } from "../../values/canonicalJson.js";
import { MAX_SYNC_IDENTIFIER_LENGTH } from "../../values/primitives.js";

/** What ids of the shared document are made of, so that every member derives the same ones. */

export const IMPORTED_NOTE_PREFIX = "group-note:";
export const IMPORTED_HISTORY_PREFIX = "group-history:";
export const FALLBACK_LIVE_PREFIX = "group-live:";
const CONFLICT_PREFIX = "group-conflict:";
const HISTORY_PIN_PREFIX = "group-history-pin:";

const STABLE_NOTE_ID = /^(group-note:|group-conflict:|group-history-pin:)([0-9a-f]{64})$/;
const IMPORTED_NOTE_ID = /^group-note:[0-9a-f]{64}$/;
const IMPORTED_HISTORY_ID = /^group-history:[0-9a-f]{64}$/;

/** With which they all begin. Each letter asks for the ids of all pins, and to look for more takes longer. */
const OWN_PREFIX = "group-";

/** An actor, note, drawing or group: any text of 1 to 128 code units. */
export const isReplicaIdentifier = (value: unknown): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= MAX_SYNC_IDENTIFIER_LENGTH;

export const isImportedNoteId = (id: string): boolean =>
  id.startsWith(OWN_PREFIX) && IMPORTED_NOTE_ID.test(id);
export const isImportedHistoryId = (id: string): boolean => IMPORTED_HISTORY_ID.test(id);
/** Such a pin has the same id in every group, since its content made it. */
export const keepsIdInEveryGroup = (id: string): boolean =>
  id.startsWith(CONFLICT_PREFIX) || id.startsWith(HISTORY_PIN_PREFIX);

/** Every change asks for the ids of all pins again, and a hash takes far longer than a look. */
const known = new Map<string, Map<string, string>>();
const MAX_KNOWN = 20_000;
const MAX_KNOWN_GROUPS = 16;

/** `digest` of a group and an id in it. */
export function scopedHash(groupId: string, id: string): string {
  let hashes = known.get(groupId);
  const hash = hashes?.get(id) ?? digest([groupId, id]);
  if (!hashes || hashes.size >= MAX_KNOWN) {
    if (known.size >= MAX_KNOWN_GROUPS) known.clear();
    hashes = new Map();
    known.set(groupId, hashes);
  }
  hashes.set(id, hash);
  return hash;
}

export function groupDocumentActor(groupId: string, actorId: string): string {
  const [, member = actorId, number = ""] = NUMBERED_MEMBER.exec(actorId) ?? [];
  return `actor:${scopedHash(groupId, member)}${number}`;
}

const NUMBERED_MEMBER = /^(group-actor:[0-9a-f]{64})(:\d+)$/;
const NUMBERED_ACTOR = /^(actor:[0-9a-f]{64}):\d+$/;

/** The same without the number by which a computer goes on that may have lost what others heard of it. */
export const firstNameOf = (actor: string): string => NUMBERED_ACTOR.exec(actor)?.[1] ?? actor;

/** What a note is in every group, as far as its id alone tells it. */
export function stableImportedOrigin(id: string): string | undefined {
  if (!id.startsWith(OWN_PREFIX)) return undefined;
  const [, prefix, hash] = STABLE_NOTE_ID.exec(id) ?? [];
  if (prefix === CONFLICT_PREFIX) return digest(["promoted-conflict", id]);
  if (prefix === HISTORY_PIN_PREFIX) return digest(["imported-history-pin", id]);
  return hash;
}

export const noteOrigin = (groupId: string, id: string): string =>
  stableImportedOrigin(id) ?? scopedHash(groupId, id);

/** What a history entry is in every group. Its id changes when groups join, on some computers earlier than on others. */
export const historyOrigin = (groupId: string, id: string): string =>
  isImportedHistoryId(id) ? id.slice(IMPORTED_HISTORY_PREFIX.length) : scopedHash(groupId, id);
