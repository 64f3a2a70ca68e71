const STANDARD = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
const URL_SAFE = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

/** Bytes encoded at a time: a multiple of 3, and few enough characters to pass as arguments of one call. */
const BLOCK_BYTES = 12_288;

/** Marks characters outside the alphabet; above every 6-bit value, so that one test covers a whole text. */
const FOREIGN = 0x80;

const codesOf = (alphabet: string) => Uint8Array.from(alphabet, (character) => character.charCodeAt(0));

function valuesOf(alphabet: string): Uint8Array {
  const values = new Uint8Array(128).fill(FOREIGN);
  codesOf(alphabet).forEach((code, value) => {
    values[code] = value;
  });
  return values;
}

const STANDARD_CODES = codesOf(STANDARD);
const STANDARD_VALUES = valuesOf(STANDARD);
const PADDING = "=".charCodeAt(0);

/** Padded standard base64. */
export function encodeNativeBase64(bytes: Uint8Array): string {
  let text = "";
  for (let start = 0; start < bytes.length; start += BLOCK_BYTES)
    text += encodeBlock(bytes, start, Math.min(start + BLOCK_BYTES, bytes.length));
  return text;
}

function encodeBlock(bytes: Uint8Array, start: number, end: number): string {
  const codes = new Uint8Array(Math.ceil((end - start) / 3) * 4);
  let out = 0;
  for (let at = start; at < end; at += 3) {
    const group = (bytes[at]! << 16) | ((bytes[at + 1] ?? 0) << 8) | (bytes[at + 2] ?? 0);
    codes[out++] = STANDARD_CODES[group >> 18]!;
    codes[out++] = STANDARD_CODES[(group >> 12) & 63]!;
    codes[out++] = at + 1 < end ? STANDARD_CODES[(group >> 6) & 63]! : PADDING;
    codes[out++] = at + 2 < end ? STANDARD_CODES[group & 63]! : PADDING;
  }
  return String.fromCharCode.apply(null, codes as unknown as number[]);
}

/**
 * The bytes of a padded standard base64 text. Throws a `TypeError` for anything else, the empty text and
 * a last character with spare bits set included, so that every byte array has exactly one text.
 */
export function decodeNativeBase64(text: string): Uint8Array {
  if (typeof text !== "string" || text.length === 0 || text.length % 4 !== 0) throw invalidMessage();
  const padding = text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0;
  const bytes = new Uint8Array((text.length / 4) * 3 - padding);
  const whole = text.length - (padding ? 4 : 0);
  let foreign = 0;
  let out = 0;
  const valueAt = (at: number) => {
    const code = text.charCodeAt(at);
    foreign |= code > 127 ? FOREIGN : STANDARD_VALUES[code]!;
    return STANDARD_VALUES[code & 127]! & 63;
  };
  for (let at = 0; at < whole; at += 4) {
    const group = (valueAt(at) << 18) | (valueAt(at + 1) << 12) | (valueAt(at + 2) << 6) | valueAt(at + 3);
    bytes[out++] = group >> 16;
    bytes[out++] = group >> 8;
    bytes[out++] = group;
  }
  let spareBits = 0;
  if (padding) {
    const group =
      (valueAt(whole) << 12) | (valueAt(whole + 1) << 6) | (padding === 1 ? valueAt(whole + 2) : 0);
    bytes[out++] = group >> 10;
    if (padding === 1) bytes[out++] = group >> 2;
    spareBits = padding === 1 ? group & 3 : (group >> 6) & 15;
  }
  if (foreign & FOREIGN) throw invalidMessage();
  if (spareBits) throw new TypeError("Non-canonical native cryptographic message.");
  return bytes;
}

const invalidMessage = () => new TypeError("Invalid native cryptographic message.");

/** Unpadded base64url. */
export function encodeBase64Url(bytes: Uint8Array): string {
  let text = "";
  for (let at = 0; at < bytes.length; at += 3) {
    const group = (bytes[at]! << 16) | ((bytes[at + 1] ?? 0) << 8) | (bytes[at + 2] ?? 0);
    text += URL_SAFE[group >> 18]! + URL_SAFE[(group >> 12) & 63]!;
    if (at + 1 < bytes.length) text += URL_SAFE[(group >> 6) & 63]!;
    if (at + 2 < bytes.length) text += URL_SAFE[group & 63]!;
  }
  return text;
}

const URL_SAFE_VALUES = valuesOf(URL_SAFE);

/**
 * The bytes of an unpadded base64url text, or null for any other text. Spare bits of the last character
 * are ignored: a caller that needs the canonical form encodes the result again and compares.
 */
export function decodeBase64Url(text: string): Uint8Array | null {
  if (!/^[A-Za-z0-9_-]*$/.test(text) || text.length % 4 === 1) return null;
  const bytes = new Uint8Array(Math.floor((text.length * 3) / 4));
  let bits = 0;
  let held = 0;
  let out = 0;
  for (let at = 0; at < text.length; at++) {
    held = ((held << 6) | URL_SAFE_VALUES[text.charCodeAt(at)]!) & 0xffff;
    bits += 6;
    if (bits < 8) continue;
    bits -= 8;
    bytes[out++] = held >> bits;
  }
  return bytes;
}
