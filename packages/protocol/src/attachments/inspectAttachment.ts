import { type DetectedAssetType, detectImage, startsWithAscii } from "./imageFormats.js";
import {
  fileMimeTypesMatch,
  imageMimeTypesMatch,
  isActiveContentMimeType,
  isGenericBinaryMimeType,
  isKnownDeclaredMimeType,
  isUnverifiedRasterMimeType,
  normalizeMimeType,
} from "./mediaTypes.js";

/** The beginning of a file that an inspection wants to see. */
export const MAX_SNIFF_BYTES = 512 * 1024;
export const MAX_RENDERABLE_IMAGE_BYTES = 256 * 1024 * 1024;
/** Pixels. A small file can hold an image that fills the memory of whoever shows it. */
export const MAX_RASTER_EDGE = 32_768;
export const MAX_RASTER_PIXELS = 64e6;

/** In which markup must show what it is. */
const MARKUP_BYTES = 16 * 1024;
const ZIP_SIGNATURES = ["PK\x03\x04", "PK\x05\x06", "PK\x07\x08"];

/** The format that the first bytes of a file prove; null for any that isn't known here. */
export function detectKnownType(bytes: Uint8Array): DetectedAssetType | null {
  const image = detectImage(bytes);
  if (image) return image;
  if (startsWithAscii(bytes, "%PDF-")) return { mimeType: "application/pdf" };
  if (ZIP_SIGNATURES.some((signature) => startsWithAscii(bytes, signature)))
    return { mimeType: "application/zip" };
  const mimeType = detectMarkup(bytes);
  return mimeType ? { mimeType } : null;
}

function detectMarkup(bytes: Uint8Array): string | null {
  const text = new TextDecoder().decode(bytes.subarray(0, MARKUP_BYTES)).trimStart().toLowerCase();
  const isXml = text.startsWith("<?xml");
  if (text.startsWith("<svg") || (isXml && text.includes("<svg"))) return "image/svg+xml";
  if (["<!doctype html", "<html", "<script"].some((start) => text.startsWith(start))) return "text/html";
  return isXml ? "application/xml" : null;
}

/** Throws unless an image of that size can be shown safely. */
export function validateRasterDimensions(width: number | undefined, height: number | undefined): void {
  if (width === undefined || height === undefined)
    throw new Error("Image dimensions could not be verified safely.");
  const isEdge = (edge: number) => Number.isSafeInteger(edge) && edge > 0 && edge <= MAX_RASTER_EDGE;
  if (!isEdge(width) || !isEdge(height) || width * height > MAX_RASTER_PIXELS)
    throw new Error("Image dimensions exceed the safe rendering limit.");
}

/**
 * The type under which an attachment is kept: what its bytes prove, whatever was declared. `prefix` is its beginning
 * up to `MAX_SNIFF_BYTES`. Throws a sentence for the user when the attachment can't be taken.
 */
export function inspectAttachmentBytes(
  prefix: Uint8Array,
  declaredMimeType: string,
  kind: "image" | "file",
  declaredSize: number,
): DetectedAssetType {
  const declared = normalizeMimeType(declaredMimeType);
  return kind === "image" ? inspectImage(prefix, declared, declaredSize) : inspectFile(prefix, declared);
}

function inspectImage(prefix: Uint8Array, declared: string, declaredSize: number): DetectedAssetType {
  if (declaredSize > MAX_RENDERABLE_IMAGE_BYTES)
    throw new Error("Image exceeds the maximum safe encoded size.");
  const detected = detectKnownType(prefix);
  if (!detected?.mimeType.startsWith("image/") || isActiveContentMimeType(detected.mimeType))
    throw new Error("Image bytes do not identify a supported raster image.");
  if (!imageMimeTypesMatch(declared, detected.mimeType))
    throw new Error("Image Content-Type does not match its bytes.");
  if (isUnverifiedRasterMimeType(detected.mimeType))
    throw new Error("Image format is not supported for safe inline rendering.");
  validateRasterDimensions(detected.width, detected.height);
  return detected;
}

/** Whether a file may be declared as one type when its bytes show the other. */
export function mayDeclareFile(declaredMimeType: string, detected: string): boolean {
  const declared = normalizeMimeType(declaredMimeType);
  const isComparable = !isGenericBinaryMimeType(declared) && isKnownDeclaredMimeType(declared);
  return !isComparable || fileMimeTypesMatch(declared, detected);
}

function inspectFile(prefix: Uint8Array, declared: string): DetectedAssetType {
  const detected = detectKnownType(prefix);
  if (!detected) return { mimeType: "application/octet-stream" };
  const { mimeType, width, height } = detected;
  if (!mayDeclareFile(declared, mimeType)) throw new Error("File Content-Type does not match its bytes.");
  const isRaster = mimeType.startsWith("image/") && !isActiveContentMimeType(mimeType);
  if (isRaster && !isUnverifiedRasterMimeType(mimeType)) validateRasterDimensions(width, height);
  return detected;
}
