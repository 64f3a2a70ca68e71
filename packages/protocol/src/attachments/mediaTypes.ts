/** Names that media types go by, and what each kind may do in a window. */

const ALIASES = new Map([
  ["image/jpg", "image/jpeg"],
  ["image/pjpeg", "image/jpeg"],
  ["image/x-png", "image/png"],
  ["image/vnd.microsoft.icon", "image/x-icon"],
]);

/** Say nothing of the content. */
const GENERIC_BINARY_MIME_TYPES = ["application/octet-stream", "application/unknown", "binary/octet-stream"];
const INLINE_RASTER_MIME_TYPES = ["image/gif", "image/jpeg", "image/png", "image/webp"];
const UNVERIFIED_RASTER_MIME_TYPES = ["image/avif", "image/heif"];
const HEIF_NAMES = ["image/heif", "image/heic", "image/heif-sequence", "image/heic-sequence"];

const PAGE_MIME_TYPES = ["text/html", "application/xhtml+xml"];
/** A page may begin as XML does, and any XML may hold a drawing: what the bytes show is one of several names. */
const XML_MIME_TYPES = ["application/xml", "text/xml", "image/svg+xml", ...PAGE_MIME_TYPES];
/** Can carry script or markup. */
const ACTIVE_MIME_TYPES = [
  "application/ecmascript",
  "application/javascript",
  "text/javascript",
  ...XML_MIME_TYPES,
];

/** Type and subtype in lower case and by their usual name, without parameters. */
export function normalizeMimeType(value: string): string {
  const type = value.split(";", 1)[0]!.trim().toLowerCase();
  return ALIASES.get(type) ?? type;
}

/** The types that may be shown where they are; everything else is only handed out as a download. */
export const isInlineSafeRasterMimeType = (type: string): boolean =>
  INLINE_RASTER_MIME_TYPES.includes(normalizeMimeType(type));

export const isActiveContentMimeType = (type: string): boolean =>
  ACTIVE_MIME_TYPES.includes(normalizeMimeType(type));

/** Images that are recognised but whose size is not. */
export const isUnverifiedRasterMimeType = (type: string): boolean =>
  UNVERIFIED_RASTER_MIME_TYPES.includes(type);

export const isGenericBinaryMimeType = (type: string): boolean => GENERIC_BINARY_MIME_TYPES.includes(type);

/** Whether the bytes of a file of this type would show it. */
export const isKnownDeclaredMimeType = (type: string): boolean =>
  type.startsWith("image/") ||
  type === "application/pdf" ||
  type === "application/zip" ||
  ACTIVE_MIME_TYPES.includes(type);

/** Whether an image may be declared as one type when its bytes show the other; both normalised. */
export const imageMimeTypesMatch = (declared: string, detected: string): boolean =>
  declared === detected ||
  (detected === "image/png" && declared === "image/apng") ||
  (detected === "image/heif" && HEIF_NAMES.includes(declared));

/** The same for any file. */
export function fileMimeTypesMatch(declared: string, detected: string): boolean {
  if (imageMimeTypesMatch(declared, detected)) return true;
  if (detected === "application/zip")
    return declared.endsWith("+zip") || /officedocument|opendocument/.test(declared);
  if (PAGE_MIME_TYPES.includes(detected)) return PAGE_MIME_TYPES.includes(declared);
  return XML_MIME_TYPES.includes(detected) && XML_MIME_TYPES.includes(declared);
}
