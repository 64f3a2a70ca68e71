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

/** An HTTPS address without credentials or fragment; `label` begins the error's text. */
export function parseHttpsUrl(value: unknown, label: string): URL {
  if (typeof value !== "string" || !URL.canParse(value))
    throw new Error(`${label} must be a valid HTTPS URL.`);
  const url = new URL(value);
  if (url.protocol !== "https:" || url.username || url.password || url.hash)
    throw new Error(`${label} must be a credential-free HTTPS URL.`);
  return url;
}

/** The normalised address of a release's file or folder at the pinned origin. */
export function assertAllowedUpdateUrl(
  value: unknown,
  label: string,
  kind: "file" | "directory",
  updateOrigin: string,
): URL {
  const url = parseHttpsUrl(value, label);
  if (url.origin !== parseHttpsUrl(updateOrigin, "Update policy origin").origin)
    throw new Error(`${label} is outside the pinned update origin.`);
  if (url.search) throw new Error(`${label} must be immutable and cannot contain a query string.`);
  if (!url.pathname.startsWith("/releases/"))
    throw new Error(`${label} must use the immutable /releases/ namespace.`);
  if (kind === "file" && url.pathname.endsWith("/"))
    throw new Error(`${label} must identify an immutable file.`);
  if (kind === "directory" && !url.pathname.endsWith("/"))
    throw new Error(`${label} must identify a versioned directory.`);
  return url;
}
