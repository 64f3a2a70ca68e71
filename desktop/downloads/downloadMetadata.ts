import { basename } from "node:path";
import { isRecord } from "@vantorel/protocol";

const MAX_NAME_LENGTH = 255; // UTF-16 code units
const DEFAULT_NAME = "Vantorel file";
const FORBIDDEN_CHARACTERS = /[<>:"/\\|?*\u0000-\u001f\u007f]/g;
/** Names that Windows keeps for devices, whatever follows the first dot. */
const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i;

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

/** A name that every platform takes, for the save dialog to propose. */
export function safeDownloadName(value: unknown): string {
  const name = basename(typeof value === "string" ? value : DEFAULT_NAME)
    .replace(FORBIDDEN_CHARACTERS, "_")
    .trim();
  if (/^\.*$/.test(name)) return DEFAULT_NAME;
  return DEVICE_NAME.test(name) ? `_${name}` : name;
}

const MAX_FILE_NAME_BYTES = 255; // the limit of common file systems
const SUFFIX = ".vantorel-download";

/** The name under which a download is written beside its destination. A long name loses its end. */
export function temporaryDownloadName(destinationName: string, id: string): string {
  const end = `.${id}${SUFFIX}`;
  let start = `.${destinationName}`;
  while (Buffer.byteLength(start + end) > MAX_FILE_NAME_BYTES)
    start = Array.from(start).slice(0, -1).join("");
  return start + end;
}
