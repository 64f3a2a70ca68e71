import { getBase64ByteLength, isRecord } from "@vantorel/protocol";
import {
  MAX_CLIPBOARD_IMAGE_EDGE,
  MAX_CLIPBOARD_IMAGE_PIXELS,
  MAX_CLIPBOARD_PNG_BYTES,
  PNG_DATA_URL_PREFIX,
} from "@vantorel/renderer/bridge/desktopBridge";

export const PNG_SIGNATURE: readonly number[] = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];

const HEADER_CHUNK = [0, 0, 0, 13, 0x49, 0x48, 0x44, 0x52]; // its length, "IHDR"
const HEADER_BYTES = 24; // up to and including width and height
const HEADER_CHARACTERS = 32; // the same in base64

export interface ImageDimensions {
  width: number;
  height: number;
}

/** True for a picture that can be decoded without exhausting memory. */
export function isSafeClipboardImageDimensions(value: unknown): value is ImageDimensions {
  if (!isRecord(value)) return false;
  const { width, height } = value;
  return isEdge(width) && isEdge(height) && width * height <= MAX_CLIPBOARD_IMAGE_PIXELS;
}

const isEdge = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 1 && (value as number) <= MAX_CLIPBOARD_IMAGE_EDGE;

export function hasPngSignature(value: unknown): value is Uint8Array {
  return value instanceof Uint8Array && startsWith(value, 0, PNG_SIGNATURE);
}

/** The size that the header declares, or null when it is no PNG or too large. */
export function readPngDimensions(value: unknown): ImageDimensions | null {
  if (!hasPngSignature(value) || value.length < HEADER_BYTES) return null;
  if (!startsWith(value, PNG_SIGNATURE.length, HEADER_CHUNK)) return null;
  const view = new DataView(value.buffer, value.byteOffset);
  const dimensions = { width: view.getUint32(16), height: view.getUint32(20) };
  return isSafeClipboardImageDimensions(dimensions) ? dimensions : null;
}

const startsWith = (bytes: Uint8Array, at: number, expected: readonly number[]) =>
  expected.every((byte, index) => bytes[at + index] === byte);

export function isSafeClipboardPngBytes(value: unknown, maxBytes = MAX_CLIPBOARD_PNG_BYTES): boolean {
  return (
    isByteLimit(maxBytes) &&
    value instanceof Uint8Array &&
    value.length <= maxBytes &&
    readPngDimensions(value) !== null
  );
}

/** True for a PNG data URL whose length and declared size are within bounds; decodes the header only. */
export function isSafeClipboardPngDataUrl(value: unknown, maxBytes = MAX_CLIPBOARD_PNG_BYTES): boolean {
  if (typeof value !== "string" || !isByteLimit(maxBytes) || !value.startsWith(PNG_DATA_URL_PREFIX))
    return false;
  if (value.length > PNG_DATA_URL_PREFIX.length + Math.ceil(maxBytes / 3) * 4) return false;
  const encoded = value.slice(PNG_DATA_URL_PREFIX.length);
  const length = getBase64ByteLength(encoded);
  return (
    length !== null &&
    length <= maxBytes &&
    readPngDimensions(decodeBase64(encoded.slice(0, HEADER_CHARACTERS))) !== null
  );
}

const decodeBase64 = (text: string) => Uint8Array.from(atob(text), (character) => character.charCodeAt(0));

const isByteLimit = (value: number) => Number.isSafeInteger(value) && value > 0;
