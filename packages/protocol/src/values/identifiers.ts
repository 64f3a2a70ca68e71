import { sha256HexOfText } from "./incrementalSha256.js";
import { MAX_SYNC_IDENTIFIER_LENGTH } from "./primitives.js";

const RANDOM_CHARACTERS = 8;
/** Half a SHA-256: no two ids of one room will ever share it. */
const HASH_CHARACTERS = 32;

export const UINT32_CARDINALITY = 2 ** 32;
/** Room codes run from 100000 to 999999. */
export const ROOM_CODE_RANGE = 900_000;
const FIRST_ROOM_CODE = 100_000;
/** Random numbers from here on are drawn again, or the low codes would come up more often. */
export const ROOM_CODE_REJECTION_LIMIT = UINT32_CARDINALITY - (UINT32_CARDINALITY % ROOM_CODE_RANGE);

/** A new label such as "note-mb2k1x0c-4f7z0q1d". It names things and keeps no secret. */
export function createId(prefix = "client", now: number = Date.now()): string {
  let random = "";
  while (random.length < RANDOM_CHARACTERS) random += Math.floor(Math.random() * 36).toString(36);
  return `${prefix}-${now.toString(36)}-${random}`;
}

/**
 * The id of something that follows from something else, the same on every device: prefix, source id, a colon
 * and a number. Where that would outgrow an identifier, the source id is cut and its hash tells it apart.
 */
export function createDerivedId(prefix: string, sourceId: string, suffix: number): string {
  const id = `${prefix}${sourceId}:${suffix}`;
  if (id.length <= MAX_SYNC_IDENTIFIER_LENGTH) return id;
  const ending = `:${sha256HexOfText(sourceId).slice(0, HASH_CHARACTERS)}:${suffix}`;
  const kept = sourceId.slice(0, MAX_SYNC_IDENTIFIER_LENGTH - prefix.length - ending.length);
  return `${prefix}${kept}${ending}`;
}

/** Where secure random numbers come from. */
export interface SecureRandomSource {
  getRandomValues(target: Uint32Array<ArrayBuffer>): unknown;
}

/** A new six-digit code, each equally likely. Throws where no secure random source exists. */
export function createRoomCode(source: SecureRandomSource | undefined = globalThis.crypto): string {
  if (typeof source?.getRandomValues !== "function")
    throw new Error("Secure random number generation is required to create a pairing code.");
  const drawn = new Uint32Array(1);
  do source.getRandomValues(drawn);
  while (drawn[0]! >= ROOM_CODE_REJECTION_LIMIT);
  return String(FIRST_ROOM_CODE + (drawn[0]! % ROOM_CODE_RANGE));
}

/** -1, 0 or 1 by UTF-16 code units, so that every device orders alike whatever its language. */
export function compareStableIdentifiers(left: string, right: string): -1 | 0 | 1 {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}
