/** What the first bytes of a file prove. Sizes in pixels, where the format tells them at its beginning. */
export interface DetectedAssetType {
  mimeType: string;
  width?: number;
  height?: number;
}

type Detector = (bytes: Uint8Array, view: DataView) => DetectedAssetType | null;

const PNG_SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
const AVIF_BRANDS = ["avif", "avis"];
const HEIF_BRANDS = ["heic", "heix", "hevc", "hevx", "heim", "heis", "mif1", "msf1"];

/** JPEG segments that tell the size of the image: SOF0 to SOF15 without DHT, JPG and DAC, which lie among them. */
const isStartOfFrame = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
/** Markers that stand alone: SOI, EOI, TEM and RST0 to RST7. */
const hasNoLength = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd9);

export const readAscii = (bytes: Uint8Array, start: number, end: number): string =>
  String.fromCharCode(...bytes.subarray(start, end));

export const startsWithAscii = (bytes: Uint8Array, text: string): boolean =>
  readAscii(bytes, 0, text.length) === text;

const readUInt24LE = (view: DataView, offset: number): number =>
  view.getUint16(offset, true) | (view.getUint8(offset + 2) << 16);

const detectPng: Detector = (bytes, view) =>
  bytes.length >= 24 &&
  PNG_SIGNATURE.every((byte, index) => bytes[index] === byte) &&
  readAscii(bytes, 12, 16) === "IHDR"
    ? { mimeType: "image/png", width: view.getUint32(16), height: view.getUint32(20) }
    : null;

/** Walks from segment to segment until one tells the size. */
const detectJpeg: Detector = (bytes, view) => {
  if (bytes.length < 4 || view.getUint16(0) !== 0xffd8) return null;
  let offset = 2;
  while (offset + 3 < bytes.length) {
    if (bytes[offset] !== 0xff) {
      offset++;
      continue;
    }
    while (bytes[offset] === 0xff) offset++;
    const marker = bytes[offset++];
    if (marker === undefined) return null;
    if (hasNoLength(marker)) continue;
    if (offset + 2 > bytes.length) return null;
    const length = view.getUint16(offset);
    if (length < 2 || offset + length > bytes.length) return null;
    if (isStartOfFrame(marker) && length >= 7)
      return {
        mimeType: "image/jpeg",
        width: view.getUint16(offset + 5),
        height: view.getUint16(offset + 3),
      };
    offset += length;
  }
  return null;
};

const detectGif: Detector = (bytes, view) =>
  bytes.length >= 10 && ["GIF87a", "GIF89a"].includes(readAscii(bytes, 0, 6))
    ? { mimeType: "image/gif", width: view.getUint16(6, true), height: view.getUint16(8, true) }
    : null;

const detectWebp: Detector = (bytes, view) => {
  if (bytes.length < 30 || readAscii(bytes, 0, 4) !== "RIFF" || readAscii(bytes, 8, 12) !== "WEBP")
    return null;
  const found = (width: number, height: number) => ({ mimeType: "image/webp", width, height });
  switch (readAscii(bytes, 12, 16)) {
    case "VP8X":
      return found(1 + readUInt24LE(view, 24), 1 + readUInt24LE(view, 27));
    case "VP8 ":
      if (readUInt24LE(view, 23) !== 0x2a019d) return null;
      return found(view.getUint16(26, true) & 0x3fff, view.getUint16(28, true) & 0x3fff);
    case "VP8L": {
      if (bytes[20] !== 0x2f) return null;
      const bits = view.getUint32(21, true);
      return found(1 + (bits & 0x3fff), 1 + ((bits >> 14) & 0x3fff));
    }
    default:
      return null;
  }
};

const detectBmp: Detector = (bytes, view) => {
  // A text may begin with these two letters too; the reserved bytes are zero in no text.
  if (bytes.length < 26 || !startsWithAscii(bytes, "BM") || view.getUint32(6) !== 0) return null;
  const headerSize = view.getUint32(14, true);
  const found = (width: number, height: number) => ({ mimeType: "image/bmp", width, height });
  if (headerSize === 12) return found(view.getUint16(18, true), view.getUint16(20, true));
  // A negative height says that the rows run downwards.
  if (headerSize >= 40) return found(Math.abs(view.getInt32(18, true)), Math.abs(view.getInt32(22, true)));
  return null;
};

/** Icons and cursors, measured by the largest of the images in them. */
const detectIcon: Detector = (bytes, view) => {
  if (bytes.length < 22 || ![0x100, 0x200].includes(view.getUint32(0))) return null;
  const count = view.getUint16(4, true);
  if (count < 1 || count > 256 || bytes.length < 6 + 16 * count) return null;
  const largest = (start: number) => {
    const edges = Array.from({ length: count }, (_, index) => bytes[start + 16 * index] || 256);
    return Math.max(...edges);
  };
  return { mimeType: "image/x-icon", width: largest(6), height: largest(7) };
};

/** AVIF and HEIF; their sizes lie too deep in the file. */
const detectIsoBmffImage: Detector = (bytes, view) => {
  if (bytes.length < 16 || readAscii(bytes, 4, 8) !== "ftyp") return null;
  const boxEnd = Math.min(view.getUint32(0), bytes.length);
  const brands = [readAscii(bytes, 8, 12)];
  for (let offset = 16; offset + 4 <= boxEnd; offset += 4) brands.push(readAscii(bytes, offset, offset + 4));
  if (brands.some((brand) => AVIF_BRANDS.includes(brand))) return { mimeType: "image/avif" };
  if (brands.some((brand) => HEIF_BRANDS.includes(brand))) return { mimeType: "image/heif" };
  return null;
};

const DETECTORS = [detectPng, detectJpeg, detectGif, detectWebp, detectBmp, detectIcon, detectIsoBmffImage];

/** The image that the bytes begin; null when they begin none. */
export function detectImage(bytes: Uint8Array): DetectedAssetType | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  for (const detect of DETECTORS) {
    const found = detect(bytes, view);
    if (found) return found;
  }
  return null;
}
