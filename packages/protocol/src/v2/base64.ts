import { decodeUtf8, encodeUtf8 } from "./strictText.js";

const LETTERS_AND_DIGITS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

/** Bytes encoded at a time, a multiple of 3: the characters of a large message are never all held twice. */
const BLOCK_BYTES = 12_288;

/** Marks characters outside the alphabet; above every 6-bit value, so that one test covers a whole text. */
const FOREIGN = 0x80;

const codesOf = (alphabet: string) => Uint8Array.from(alphabet, (character) => character.charCodeAt(0));

function valuesOf(codes: Uint8Array): Uint8Array {
  const values = new Uint8Array(256).fill(FOREIGN);
  codes.forEach((code, value) => {
    values[code] = value;
  });
  return values;
}

const STANDARD_CODES = codesOf(`${LETTERS_AND_DIGITS}+/`);
const URL_SAFE_CODES = codesOf(`${LETTERS_AND_DIGITS}-_`);
const STANDARD_VALUES = valuesOf(STANDARD_CODES);
const URL_SAFE_VALUES = valuesOf(URL_SAFE_CODES);
const PADDING = "=".charCodeAt(0);

interface BuiltInBytes extends Uint8Array {
  subarray(start: number): BuiltInBytes;
  toString(encoding?: "base64" | "latin1"): string;
}
interface BuiltInCodec {
  from(bytes: ArrayBufferLike, start: number, length: number): BuiltInBytes;
  from(text: string, encoding: "base64"): BuiltInBytes;
}

/**
 * The main process has a codec that is ten times as fast as the loops below, which matters to the relay: it seals
 * every document for each of its phones. It reads nonsense as well, so what it reads is tested.
 */
const builtIn = (globalThis as { readonly Buffer?: BuiltInCodec }).Buffer;

/** Newer browsers have this method, which takes a thirtieth of the time: a large file passes here twice. */
type EncodableBytes = Uint8Array & { toBase64?(): string };

/** Padded standard base64. */
export const encodeNativeBase64 = (bytes: EncodableBytes): string =>
  builtIn?.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("base64") ??
  bytes.toBase64?.() ??
  encode(bytes, STANDARD_CODES);

/** Unpadded base64url. */
export const encodeBase64Url = (bytes: Uint8Array): string =>
  encode(bytes, URL_SAFE_CODES).replace(/=+$/, "");

function encode(bytes: Uint8Array, codes: Uint8Array): string {
  let text = "";
  for (let start = 0; start < bytes.length; start += BLOCK_BYTES)
    text += encodeBlock(bytes.subarray(start, start + BLOCK_BYTES), codes);
  return text;
}

/** Characters are written as bytes and read as UTF-8 at once: eight times as fast as one by one. */
function encodeBlock(bytes: Uint8Array, codes: Uint8Array): string {
  const characters = new Uint8Array(Math.ceil(bytes.length / 3) * 4);
  const rest = bytes.length % 3;
  const whole = bytes.length - rest;
  let out = 0;
  for (let at = 0; at < whole; at += 3) {
    const group = (bytes[at]! << 16) | (bytes[at + 1]! << 8) | bytes[at + 2]!;
    characters[out++] = codes[group >> 18]!;
    characters[out++] = codes[(group >> 12) & 63]!;
    characters[out++] = codes[(group >> 6) & 63]!;
    characters[out++] = codes[group & 63]!;
  }
  if (rest) {
    const group = (bytes[whole]! << 16) | ((bytes[whole + 1] ?? 0) << 8);
    characters[out++] = codes[group >> 18]!;
    characters[out++] = codes[(group >> 12) & 63]!;
    characters[out++] = rest === 2 ? codes[(group >> 6) & 63]! : PADDING;
    characters[out++] = PADDING;
  }
  return decodeUtf8(characters);
}

/**
 * The bytes of a padded standard base64 text. Throws a `TypeError` for anything else, the empty text and
 * a last character with spare bits set included, so that every byte array has exactly one text.
 */
export function decodeNativeBase64(text: string): Uint8Array {
  if (typeof text !== "string" || text.length % 4 !== 0) throw invalidMessage();
  // A character outside ASCII becomes several bytes, each of them foreign.
  return decodeBase64Characters(encodeUtf8(text));
}

/** The same for a text that lies in a message, as its bytes. */
export function decodeBase64Characters(characters: Uint8Array): Uint8Array {
  const { length } = characters;
  if (length === 0 || length % 4 !== 0) throw invalidMessage();
  const padding = characters[length - 1] !== PADDING ? 0 : characters[length - 2] === PADDING ? 2 : 1;
  const size = (length / 4) * 3 - padding;
  const known = builtIn && decodeBuiltIn(builtIn, characters, size);
  if (known) return known;
  const bytes = new Uint8Array(size);
  const end = length - padding;
  let foreign = 0;
  let group = 0;
  let out = 0;
  for (let at = 0; at < end; at += 4) {
    const isWhole = at + 4 <= end;
    const first = STANDARD_VALUES[characters[at]!]!;
    const second = STANDARD_VALUES[characters[at + 1]!]!;
    const third = isWhole || padding === 1 ? STANDARD_VALUES[characters[at + 2]!]! : 0;
    const fourth = isWhole ? STANDARD_VALUES[characters[at + 3]!]! : 0;
    foreign |= first | second | third | fourth;
    group = (first << 18) | (second << 12) | (third << 6) | fourth;
    // Writes past the end are dropped: the array has exactly the bytes that the padding leaves.
    bytes[out++] = group >> 16;
    bytes[out++] = group >> 8;
    bytes[out++] = group;
  }
  if (foreign & FOREIGN) throw invalidMessage();
  const spareBits = padding === 2 ? 0xffff : padding === 1 ? 0xff : 0;
  if (group & spareBits) throw new TypeError("Non-canonical native cryptographic message.");
  return bytes;
}

/** Undefined where the text may be none: the loop above finds out what is wrong with it. */
function decodeBuiltIn(codec: BuiltInCodec, characters: Uint8Array, size: number): Uint8Array | undefined {
  const text = codec.from(characters.buffer, characters.byteOffset, characters.length).toString("latin1");
  const bytes = codec.from(text, "base64");
  // It leaves out what it can't read, but takes the other alphabet's characters and spare bits.
  const isWhole = bytes.length === size && !text.includes("-") && !text.includes("_");
  const lastGroup = bytes.subarray(size - (size % 3 || 3));
  if (!isWhole || lastGroup.toString("base64") !== text.slice(-4)) return undefined;
  // Short ones lie in a buffer that they share with others.
  return bytes.buffer.byteLength === size ? new Uint8Array(bytes.buffer) : new Uint8Array(bytes);
}

const invalidMessage = () => new TypeError("Invalid native cryptographic message.");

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
