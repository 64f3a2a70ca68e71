import { xchacha20poly1305 } from "@noble/ciphers/chacha.js";
import { decodeBase64Url, encodeBase64Url } from "../../v2/base64.js";
import { decodeUtf8, encodeUtf8 } from "../../v2/strictText.js";
import { IncrementalSha256 } from "../../values/incrementalSha256.js";
import type { GroupMailboxRecord } from "../records.js";

/** The cloud relay keeps no larger record. */
export const MAX_GROUP_MAILBOX_BYTES = 2 * 2 ** 20;
const KEY_BYTES = 32;
const NONCE_BYTES = 24;
const TAG_BYTES = 16;
const SEAL_BYTES = NONCE_BYTES + TAG_BYTES;

/** The key's bytes, or null when there aren't 32. */
function decodeKey(key: string): Uint8Array | null {
  const bytes = decodeBase64Url(key);
  return bytes?.length === KEY_BYTES ? bytes : null;
}

const idOf = (sealed: Uint8Array): string => new IncrementalSha256().update(sealed).digestHex();

/** Seals a JSON value. It opens only with the same key and the same context. Throws when it is too large. */
export function sealGroupMailbox(
  value: unknown,
  key: string,
  context: string,
  randomBytes: (count: number) => Uint8Array,
): GroupMailboxRecord {
  const keyBytes = decodeKey(key);
  if (!keyBytes) throw new Error("Invalid group introduction key.");
  const text = encodeUtf8(JSON.stringify(value));
  if (text.length > MAX_GROUP_MAILBOX_BYTES - SEAL_BYTES)
    throw new Error("The group introduction exceeds its storage limit.");
  const nonce = randomBytes(NONCE_BYTES);
  if (nonce.length !== NONCE_BYTES) throw new Error("Invalid group introduction nonce.");
  const sealed = new Uint8Array(text.length + SEAL_BYTES);
  sealed.set(nonce);
  sealed.set(xchacha20poly1305(keyBytes, nonce, encodeUtf8(context)).encrypt(text), NONCE_BYTES);
  return { id: idOf(sealed), data: encodeBase64Url(sealed) };
}

/** The value in a record. Throws when it was sealed otherwise, or isn't whole. */
export function openGroupMailbox({ id, data }: GroupMailboxRecord, key: string, context: string): unknown {
  const keyBytes = decodeKey(key);
  const sealed = decodeBase64Url(data);
  const isWhole =
    sealed && sealed.length >= SEAL_BYTES && sealed.length <= MAX_GROUP_MAILBOX_BYTES && idOf(sealed) === id;
  if (!keyBytes || !isWhole) throw new Error("Invalid encrypted group introduction.");
  const nonce = sealed.subarray(0, NONCE_BYTES);
  const text = xchacha20poly1305(keyBytes, nonce, encodeUtf8(context)).decrypt(sealed.subarray(NONCE_BYTES));
  return JSON.parse(decodeUtf8(text));
}
