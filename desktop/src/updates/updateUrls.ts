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
