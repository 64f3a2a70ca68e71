const encoder = new TextEncoder();
// A byte-order mark stays in the text, where it makes the JSON invalid: each value has one wire form.
const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

export const encodeUtf8 = (text: string): Uint8Array<ArrayBuffer> => encoder.encode(text);

/** The bytes of ASCII texts behind one another. Joining the texts first takes twice as long over 40,000 characters. */
export function joinAscii(texts: readonly string[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(texts.reduce((length, text) => length + text.length, 0));
  let at = 0;
  for (const text of texts) at += encoder.encodeInto(text, bytes.subarray(at)).written;
  return bytes;
}

/** The text of the bytes; throws when they are not UTF-8. */
export const decodeUtf8 = (bytes: Uint8Array): string => decoder.decode(bytes);

/** Whether the record has exactly these keys of its own, in any order. */
export const hasExactKeys = (record: Record<string, unknown>, keys: readonly string[]): boolean =>
  Object.keys(record).length === keys.length && keys.every((key) => Object.hasOwn(record, key));

/** Compact JSON with the given keys in the given order; other keys are left out, also inside the values. */
export const writeInOrder = (record: object, keys: readonly string[]): string =>
  JSON.stringify(record, keys as string[]);

/**
 * Reads a value that has exactly one wire form: null unless `encode` turns what was parsed back into the
 * very text received. That refuses other key orders, white space, escapes, number forms and repeated keys.
 */
export function readCanonical<Value>(
  input: string | Uint8Array,
  maxLength: number,
  isValue: (value: unknown) => value is Value,
  encode: (value: Value) => string,
): Value | null {
  try {
    if (input.length > maxLength) return null;
    const text = typeof input === "string" ? input : decodeUtf8(input);
    const value: unknown = JSON.parse(text);
    return isValue(value) && encode(value) === text ? value : null;
  } catch {
    return null;
  }
}
