/** Tests of single values that policy and manifest share. */

export const matches = (pattern: RegExp, value: unknown): value is string =>
  typeof value === "string" && pattern.test(value);

export const KEY_ID_PATTERN = /^[a-z0-9][a-z0-9._-]{0,63}$/;

/** The instant in milliseconds. Only the one canonical UTC form is accepted; `label` begins the error's text. */
export function parseTimestamp(value: unknown, label: string): number {
  if (typeof value !== "string") throw new Error(`${label} must be an ISO timestamp.`);
  const time = Date.parse(value);
  if (Number.isNaN(time) || value.length !== 24 || new Date(time).toISOString() !== value)
    throw new Error(`${label} must be a canonical ISO timestamp.`);
  return time;
}

/** The bytes of a base64 text in canonical form, or null when it is none or has another length. */
export function decodeCanonicalBase64(value: unknown, length: number): Buffer | null {
  if (typeof value !== "string") return null;
  const bytes = Buffer.from(value, "base64");
  return bytes.length === length && bytes.toString("base64") === value ? bytes : null;
}
