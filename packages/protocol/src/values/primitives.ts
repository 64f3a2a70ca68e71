/** The small rules that every record of the protocol is built from. They judge decoded JSON and repair nothing. */

export const MAX_SYNC_IDENTIFIER_LENGTH = 128;
export const MAX_STYLE_COLOR_LENGTH = 32;
const MAX_MIME_TYPE_LENGTH = 127;

/** Code units U+0000 to U+001F and U+007F. */
const CONTROL_CHARACTER = /[\x00-\x1f\x7f]/;
const MEDIA_ASSET_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;
const MIME_TYPE = /^[A-Za-z0-9!#$&^_.+-]+\/[A-Za-z0-9!#$&^_.+-]+$/;

/** A JSON object: neither null nor a list. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

export const isBoolean = (value: unknown): value is boolean => typeof value === "boolean";

/** For flags that are left out when they are off. */
export const isTrue = (value: unknown): value is true => value === true;

/** A string of 1 to `maximum` code units without control characters. */
export const isBoundedText = (value: unknown, maximum: number): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= maximum && !CONTROL_CHARACTER.test(value);

export const isBoundedIdentifier = (value: unknown): value is string =>
  isBoundedText(value, MAX_SYNC_IDENTIFIER_LENGTH);

/** A room code or pairing code; leading zeros count. */
export const isSixDigits = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9]{6}$/.test(value);

/** A SHA-256 in lower-case hexadecimal. */
export const isSha256Hex = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{64}$/.test(value);

/** A number from 0 to `maximum`, fractions included. */
export const isFiniteNonNegative = (
  value: unknown,
  maximum: number = Number.MAX_SAFE_INTEGER,
): value is number => typeof value === "number" && value >= 0 && value <= maximum;

/** A whole number from 0 to `maximum`. */
export const isWholeNumber = (value: unknown, maximum: number = Number.MAX_SAFE_INTEGER): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= maximum;

/** A colour for the windows, which alone read what it says. */
export const isValidStyleColor = (value: unknown): value is string =>
  isBoundedText(value, MAX_STYLE_COLOR_LENGTH) && value.trim() !== "";

export const isValidMediaAssetId = (value: unknown): value is string =>
  typeof value === "string" && MEDIA_ASSET_ID.test(value);

/** Type and subtype alone, without parameters. */
export const isValidMediaMimeType = (value: unknown): value is string =>
  typeof value === "string" && value.length <= MAX_MIME_TYPE_LENGTH && MIME_TYPE.test(value);

/** A field that may be missing but, when present, keeps the rule. */
export const isAbsentOr = (value: unknown, rule: (value: unknown) => boolean): boolean =>
  value === undefined || rule(value);

/** A list of at most `maximum` identifiers, no two equal. */
export const isListOfDistinctIdentifiers = (value: unknown, maximum: number): value is string[] =>
  Array.isArray(value) &&
  value.length <= maximum &&
  value.every(isBoundedIdentifier) &&
  new Set(value).size === value.length;

/** Outside the standard alphabet. Looked for one by one: a pattern over the whole text could run out of stack. */
const FOREIGN_CHARACTER = /[^A-Za-z0-9+/]/;

/** Number of bytes that a padded standard base64 text stands for, or null when it is none. Decodes nothing. */
export function getBase64ByteLength(text: string): number | null {
  if (text.length % 4 !== 0) return null;
  const padding = text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0;
  if (FOREIGN_CHARACTER.test(text.slice(0, text.length - padding))) return null;
  return (text.length / 4) * 3 - padding;
}

/** Far above what any record needs, far below the few thousand levels at which JSON can be read but not written. */
const MAX_NESTING = 64;

/**
 * Whether a value is nested shallowly enough to be written as JSON again. Records carry unknown fields along,
 * and one that could be read but never sent or stored would silence its whole room.
 */
export function hasBoundedNesting(value: unknown, levels: number = MAX_NESTING): boolean {
  if (typeof value !== "object" || value === null) return true;
  if (levels === 0) return false;
  if (Array.isArray(value)) {
    for (const item of value) if (!hasBoundedNesting(item, levels - 1)) return false;
    return true;
  }
  for (const key in value) {
    const member = (value as Record<string, unknown>)[key];
    // A drawing has tens of thousands of numbers.
    if (typeof member === "object" && !hasBoundedNesting(member, levels - 1)) return false;
  }
  return true;
}
