import { basename, extname } from "node:path";
import { isRecord, sanitizeAttachmentFilename } from "@vantorel/protocol";

const MAX_NAME_LENGTH = 255; // UTF-16 code units
const DEFAULT_NAME = "Vantorel file";

/** What a page tells about a file before it sends it. */
export interface DownloadMetadata {
  name: string;
  byteLength: number;
  /** In hexadecimal, either case. */
  sha256: string;
}

export function validDownloadMetadata(value: unknown): value is DownloadMetadata {
  if (!isRecord(value)) return false;
  const { name, byteLength, sha256 } = value;
  return (
    typeof name === "string" &&
    name.length >= 1 &&
    name.length <= MAX_NAME_LENGTH &&
    Number.isSafeInteger(byteLength) &&
    (byteLength as number) >= 0 &&
    typeof sha256 === "string" &&
    /^[0-9a-f]{64}$/i.test(sha256)
  );
}

const MAX_FILE_NAME_BYTES = 255; // the limit of common file systems

/** Both parts as one file name; a start that is too long loses its last characters. */
function joinFileName(start: string, end: string): string {
  const characters = Array.from(start);
  while (characters.length > 1 && Buffer.byteLength(characters.join("") + end) > MAX_FILE_NAME_BYTES)
    characters.pop();
  return characters.join("") + end;
}

/** A name that every platform takes, for the save dialog to propose. */
export function safeDownloadName(value: unknown): string {
  const name = sanitizeAttachmentFilename(typeof value === "string" ? value : undefined, DEFAULT_NAME);
  const end = extname(name);
  return joinFileName(basename(name, end), end);
}

/** What tells the temporary file of this download from every other file. */
export const temporaryDownloadEnd = (id: string): string => `.${id}.vantorel-download`;

/** The name under which a download is written beside its destination. */
export const temporaryDownloadName = (destinationName: string, id: string): string =>
  joinFileName(`.${destinationName}`, temporaryDownloadEnd(id));
