import { normalizeMimeType } from "@vantorel/protocol";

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

/** The type under which a file is kept: the first candidate that says something, else what its name says. */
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

/** The pictures that the relay takes as such and that every device can show. */
const SHARED_PICTURES = [
  "image/png",
  "image/apng",
  "image/jpeg",
  "image/gif",
  "image/webp",
  "image/bmp",
  "image/x-icon",
];

/** As what a file of that type is attached. Other pictures are files, or they would never reach the other devices. */
export const chooseAttachmentKind = (mimeType: string): "image" | "file" =>
  SHARED_PICTURES.includes(normalizeMimeType(mimeType)) ? "image" : "file";
