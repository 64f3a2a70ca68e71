import {
  getBase64ByteLength,
  isAbsentOr,
  isBoundedIdentifier,
  isBoundedText,
  isFiniteNonNegative,
  isRecord,
  isValidMediaAssetId,
  isValidMediaMimeType,
  isWholeNumber,
} from "../values/primitives.js";
import {
  MAX_ATTACHMENT_NAME_LENGTH,
  MAX_SYNC_ATTACHMENT_PIXEL_DIMENSION,
  MAX_SYNC_ATTACHMENTS_PER_NOTE,
  MAX_SYNC_LEGACY_DATA_URL_CHARACTERS,
  MAX_SYNC_NOTE_TEXT_LENGTH,
} from "./limits.js";
import type { Attachment } from "./types.js";

/** Stands in a note's text for each inline attachment. */
export const MEDIA_PLACEHOLDER = "\uFFFC";

export const isAttachmentName = (value: unknown): value is string =>
  isBoundedText(value, MAX_ATTACHMENT_NAME_LENGTH);

export const isAttachmentKind = (value: unknown): value is "image" | "file" =>
  value === "image" || value === "file";

const isTextOffset = (value: unknown): boolean => isWholeNumber(value, MAX_SYNC_NOTE_TEXT_LENGTH);
const isDisplayWidth = (value: unknown): boolean => isFiniteNonNegative(value, 1) && value > 0;
const isPixelDimension = (value: unknown): boolean =>
  isWholeNumber(value, MAX_SYNC_ATTACHMENT_PIXEL_DIMENSION) && value > 0;

/**
 * Number of bytes that a base64 data URL of the expected type holds, or null when it is none. The URL may be
 * megabytes long: its length is tested first, nothing is decoded, and no pattern can make the test slow.
 */
export function getLegacyDataUrlByteLength(dataUrl: string, mimeType: string): number | null {
  if (dataUrl.length > MAX_SYNC_LEGACY_DATA_URL_CHARACTERS) return null;
  const typeEnd = dataUrl.indexOf(";");
  if (!dataUrl.startsWith("data:") || !dataUrl.startsWith(";base64,", typeEnd)) return null;
  const mediaType = dataUrl.slice("data:".length, typeEnd);
  if (mediaType === "" || mediaType.includes(",")) return null;
  if (mediaType.toLowerCase() !== mimeType.toLowerCase()) return null;
  return getBase64ByteLength(dataUrl.slice(typeEnd + ";base64,".length));
}

/** An attachment taken by itself, in either form; an asset id tells the newer one. */
export function isValidAttachment(value: unknown): value is Attachment {
  return (
    isRecord(value) &&
    isBoundedIdentifier(value.id) &&
    isAttachmentName(value.name) &&
    isValidMediaMimeType(value.mimeType) &&
    isWholeNumber(value.size) &&
    isAbsentOr(value.kind, isAttachmentKind) &&
    isAbsentOr(value.uploadingDeviceId, isBoundedIdentifier) &&
    isAbsentOr(value.textOffset, isTextOffset) &&
    isAbsentOr(value.displayWidth, isDisplayWidth) &&
    isAbsentOr(value.pixelWidth, isPixelDimension) &&
    isAbsentOr(value.pixelHeight, isPixelDimension) &&
    isAbsentOr(value.createdAt, isFiniteNonNegative) &&
    agreesWithKind(value, value.mimeType) &&
    (value.assetId === undefined
      ? typeof value.dataUrl === "string" &&
        getLegacyDataUrlByteLength(value.dataUrl, value.mimeType) === value.size
      : value.dataUrl === undefined &&
        isValidMediaAssetId(value.assetId) &&
        value.kind !== undefined &&
        value.textOffset !== undefined)
  );
}

/** An image has an image's type, and a file has no picture's measures. */
function agreesWithKind(value: Record<string, unknown>, mimeType: string): boolean {
  if (value.kind === "image") return mimeType.startsWith("image/");
  if (value.kind !== "file") return true;
  return (
    value.displayWidth === undefined && value.pixelWidth === undefined && value.pixelHeight === undefined
  );
}

/**
 * Whether a note's attachments are valid and bound one to one to the placeholders of its text. A legacy
 * attachment without an offset stands beside the text.
 */
export function hasValidNoteAttachments(note: { text: string; attachments?: unknown }): boolean {
  const { text, attachments } = note;
  if (!Array.isArray(attachments) || attachments.length > MAX_SYNC_ATTACHMENTS_PER_NOTE) return false;
  const ids = new Set<string>();
  const offsets = new Set<number>();
  for (const attachment of attachments) {
    if (!isValidAttachment(attachment) || ids.has(attachment.id)) return false;
    ids.add(attachment.id);
    const offset = attachment.textOffset;
    if (offset === undefined) continue;
    if (offsets.has(offset) || text[offset] !== MEDIA_PLACEHOLDER) return false;
    offsets.add(offset);
  }
  return hasPlaceholders(text, offsets.size);
}

function hasPlaceholders(text: string, count: number): boolean {
  let found = 0;
  let offset = text.indexOf(MEDIA_PLACEHOLDER);
  while (offset !== -1 && found <= count) {
    found++;
    offset = text.indexOf(MEDIA_PLACEHOLDER, offset + 1);
  }
  return found === count;
}
