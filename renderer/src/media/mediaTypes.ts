import { detectKnownType, MAX_SNIFF_BYTES, mayDeclareFile, normalizeMimeType } from "@vantorel/protocol";

const VALID_TYPE = /^[a-z0-9!#$&^_.+-]+\/[a-z0-9!#$&^_.+-]+$/;
const GENERIC_TYPES = ["application/octet-stream", "application/unknown", "binary/octet-stream"];

const TYPES_BY_EXTENSION: ReadonlyMap<string, string> = new Map(
  Object.entries({
    "application/epub+zip": "epub",
    "application/gzip": "gz tgz",
    "application/json": "json",
    "application/msword": "doc",
    "application/pdf": "pdf",
    "application/rtf": "rtf",
    "application/vnd.ms-excel": "xls",
    "application/vnd.ms-powerpoint": "ppt",
    "application/vnd.oasis.opendocument.presentation": "odp",
    "application/vnd.oasis.opendocument.spreadsheet": "ods",
    "application/vnd.oasis.opendocument.text": "odt",
    "application/vnd.openxmlformats-officedocument.presentationml.presentation": "pptx",
    "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet": "xlsx",
    "application/vnd.openxmlformats-officedocument.wordprocessingml.document": "docx",
    "application/x-7z-compressed": "7z",
    "application/x-tar": "tar",
    "application/xml": "xml",
    "application/zip": "zip",
    "audio/aac": "aac",
    "audio/flac": "flac",
    "audio/mp4": "m4a",
    "audio/mpeg": "mp3",
    "audio/ogg": "oga ogg opus",
    "audio/wav": "wav",
    "image/avif": "avif",
    "image/bmp": "bmp",
    "image/gif": "gif",
    "image/heic": "heic",
    "image/heif": "heif",
    "image/jpeg": "jpg jpeg jfif",
    "image/png": "png",
    "image/svg+xml": "svg",
    "image/tiff": "tif tiff",
    "image/webp": "webp",
    "image/x-icon": "ico",
    "text/calendar": "ics",
    "text/css": "css",
    "text/csv": "csv",
    "text/html": "html htm",
    "text/javascript": "js mjs",
    "text/markdown": "md markdown",
    "text/plain": "txt log text",
    "text/vcard": "vcf",
    "video/mp4": "mp4 m4v",
    "video/mpeg": "mpg mpeg",
    "video/quicktime": "mov",
    "video/webm": "webm",
    "video/x-matroska": "mkv",
    "video/x-msvideo": "avi",
  }).flatMap(([type, extensions]) => extensions.split(" ").map((extension) => [extension, type])),
);

/** The type that files with the name's extension have; undefined for an unknown one. */
export function mediaTypeFromExtension(name: string): string | undefined {
  const [, extension = ""] = /\.([^.]+)$/.exec(name.trim().toLowerCase()) ?? [];
  return TYPES_BY_EXTENSION.get(extension);
}

/** The type that a file is said to have: the first candidate that says something, else what its name says. */
export function chooseMediaMimeType(name: string, ...candidates: (string | undefined)[]): string {
  const types = candidates
    .map((candidate = "") => candidate.split(";", 1)[0]!.trim().toLowerCase())
    .filter((type) => VALID_TYPE.test(type));
  return (
    types.find((type) => !GENERIC_TYPES.includes(type)) ??
    mediaTypeFromExtension(name) ??
    types[0] ??
    "application/octet-stream"
  );
}

/** The pictures that the relay takes as such and that every device can show. Their bytes prove them. */
const SHARED_PICTURES = [
  "image/png",
  "image/apng",
  "image/jpeg",
  "image/gif",
  "image/webp",
  "image/bmp",
  "image/x-icon",
];

/**
 * As what a file is attached, and under which type. The relay looks at the bytes and refuses what they belie: so they
 * tell, and the name and the candidates only what bytes can't. Other pictures are files, or no other device would get them.
 */
export async function identifyMedia(
  content: Blob,
  name: string,
  ...candidates: (string | undefined)[]
): Promise<{ kind: "image" | "file"; mimeType: string }> {
  const declared = normalizeMimeType(chooseMediaMimeType(name, ...candidates, content.type));
  const prefix = await content.slice(0, MAX_SNIFF_BYTES).arrayBuffer();
  const shown = detectKnownType(new Uint8Array(prefix))?.mimeType;
  if (shown === undefined) return { kind: "file", mimeType: declared };
  const isRight = !GENERIC_TYPES.includes(declared) && mayDeclareFile(declared, shown);
  const mimeType = isRight ? declared : shown;
  return { kind: SHARED_PICTURES.includes(mimeType) ? "image" : "file", mimeType };
}
