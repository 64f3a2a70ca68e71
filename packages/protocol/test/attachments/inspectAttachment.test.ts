/*
 * Builds minimal file headers byte by byte and checks which type and size are read from them.
 * Content goes in with a declared type and a purpose. As an image, it must be a supported raster
 * format that agrees with the declared type; as a file, unknown bytes pass as
 * application/octet-stream, and some declared types give way to the detected one. The last
 * argument is the encoded size, stated apart from the bytes, so that small samples can stand for
 * large uploads.
 */
import { expect, test } from "vitest";
import { inspectAttachmentBytes, MAX_RENDERABLE_IMAGE_BYTES } from "../../src/index.js";

type Part = string | number[];

/** Texts as ASCII, lists as bytes. */
const bytes = (...parts: Part[]) =>
  Uint8Array.from(
    parts.flatMap((part) => (typeof part === "string" ? Array.from(new TextEncoder().encode(part)) : part)),
  );
const zeros = (count: number): number[] => new Array(count).fill(0);
/**
 * Unsigned shifts also give negative numbers their two's complement bytes: -2 becomes ff ff ff fe.
 * Shift counts wrap at 32, so `size` must not exceed 4.
 */
const big = (value: number, size = 4) =>
  Array.from({ length: size }, (_, index) => (value >>> (8 * (size - 1 - index))) & 0xff);
const little = (value: number, size = 4) => big(value, size).reverse();

/**
 * 0x89 is given as a number because the text encoder would turn that character into two bytes. The
 * sample ends right after the height, at 24 bytes.
 */
const png = (width: number, height: number) =>
  bytes([0x89], "PNG\r\n", [0x1a, 0x0a], big(13), "IHDR", big(width), big(height));
const gif = (width: number, height: number) => bytes("GIF89a", little(width, 2), little(height, 2));
/**
 * The doubled 0xff is a fill byte before the frame marker. Height comes before width here, hence
 * 30 wide and 20 high.
 */
const jpeg = (...before: number[]) =>
  bytes([0xff, 0xd8, ...before, 0xff, 0xff, 0xc0], big(11, 2), [8], big(20, 2), big(30, 2), zeros(4));
/**
 * Each chunk kind packs its size differently. VP8X and VP8L store it minus one, so 2 and 1 mean 3
 * by 2; VP8 keeps it in the low 14 bits, so 0x4003 still means 3.
 */
const webp = (chunk: string, ...rest: Part[]) => bytes("RIFF", zeros(4), "WEBP", chunk, ...rest, zeros(8));
/**
 * The header size decides how the dimensions are read: 12 means 16-bit fields, 40 means 32-bit
 * ones, where a negative height marks rows stored from the top.
 */
const bmp = (headerSize: number, size: number[]) =>
  bytes("BM", zeros(12), little(headerSize), size, zeros(8));
/**
 * An edge byte of 0 stands for 256. Width and height are each the largest among the entries: 16 by
 * 32 and 256 by 8 give 256 by 32.
 */
const icon = (type: number, ...edges: number[][]) =>
  bytes([0, 0, type, 0], little(edges.length, 2), ...edges.map((edge) => [...edge, ...zeros(14)]));
/**
 * The box length counts itself, the name, the major brand and the version, 16 bytes, plus 4 for
 * each compatible brand.
 */
const ftyp = (major: string, ...brands: string[]) =>
  bytes(big(16 + 4 * brands.length), "ftyp", major, zeros(4), ...brands);
const HEIC = ftyp("heic", "mif1");

test.each<[string, Uint8Array, string, string, number?, number?]>([
  ["PNG", png(8000, 8000), "image/png", "image/png", 8000, 8000],
  ["animated PNG", png(1, 1), "image/apng", "image/png", 1, 1],
  ["JPEG under an old name", jpeg(), "image/jpg; q=1", "image/jpeg", 30, 20],
  [
    "JPEG behind other segments",
    jpeg(0xff, 0xe1, 0, 4, 1, 2, 0xff, 0xd0),
    "image/jpeg",
    "image/jpeg",
    30,
    20,
  ],
  ["GIF", gif(3, 2), "image/gif", "image/gif", 3, 2],
  ["extended WebP", webp("VP8X", zeros(8), little(2, 3), little(1, 3)), "image/webp", "image/webp", 3, 2],
  [
    "lossy WebP",
    webp("VP8 ", zeros(7), [0x9d, 1, 0x2a], little(0x4003, 2), little(2, 2)),
    "image/webp",
    "image/webp",
    3,
    2,
  ],
  ["lossless WebP", webp("VP8L", zeros(4), [0x2f], little(2 + (1 << 14))), "image/webp", "image/webp", 3, 2],
  ["old BMP", bmp(12, [...little(3, 2), ...little(2, 2)]), "image/bmp", "image/bmp", 3, 2],
  ["BMP from above", bmp(40, [...little(3), ...little(-2)]), "image/bmp", "image/bmp", 3, 2],
  ["icon", icon(1, [16, 32], [0, 8]), "image/vnd.microsoft.icon", "image/x-icon", 256, 32],
  ["cursor", icon(2, [16, 16]), "image/x-icon", "image/x-icon", 16, 16],
])("takes an image: %s", (_, content, declared, mimeType, width, height) => {
  expect(inspectAttachmentBytes(content, declared, "image", 100)).toEqual({ mimeType, width, height });
  // Without a declared type and as a plain file, the same bytes must give the same answer.
  expect(inspectAttachmentBytes(content, "", "file", 100)).toEqual({ mimeType, width, height });
});

const NO_RASTER = "Image bytes do not identify a supported raster image.";
const NOT_INLINE = "Image format is not supported for safe inline rendering.";
const WRONG_TYPE = "Image Content-Type does not match its bytes.";
const TOO_LARGE = "Image dimensions exceed the safe rendering limit.";

// 8001 by 8000 just passes the 64,000,000 pixels accepted above, while 32,769 by 1 has few pixels
// and fails by its edge alone. The cut JPEG ends in the middle of its height.
test.each<[string, Uint8Array, string, string]>([
  ["a text", bytes("hello"), "image/png", NO_RASTER],
  ["nothing", bytes(), "image/png", NO_RASTER],
  ["a drawing", bytes("<svg/>"), "image/svg+xml", NO_RASTER],
  ["a JPEG cut before its size", jpeg().subarray(0, 9), "image/jpeg", NO_RASTER],
  ["a JPEG called PNG", jpeg(), "image/png", WRONG_TYPE],
  ["HEIC", HEIC, "image/heic", NOT_INLINE],
  ["AVIF", ftyp("mif1", "avif"), "image/avif", NOT_INLINE],
  ["too many pixels", png(8001, 8000), "image/png", TOO_LARGE],
  ["too wide", png(32_769, 1), "image/png", TOO_LARGE],
  ["without width", gif(0, 5), "image/gif", TOO_LARGE],
])("refuses as an image: %s", (_, content, declared, message) => {
  // An Error object is compared by its whole message; a string would match any part of it.
  expect(() => inspectAttachmentBytes(content, declared, "image", 100)).toThrow(new Error(message));
});

test("an image is refused by its size before anybody looks at it", () => {
  const inspect = (size: number) => inspectAttachmentBytes(png(1, 1), "image/png", "image", size);
  expect(inspect(MAX_RENDERABLE_IMAGE_BYTES).mimeType).toBe("image/png");
  expect(() => inspect(MAX_RENDERABLE_IMAGE_BYTES + 1)).toThrow(
    "Image exceeds the maximum safe encoded size.",
  );
});

/**
 * The byte order mark, the space and the upper-case XML must not hide the declaration.
 */
const XML = bytes("\ufeff <?XML version='1.0'?><note/>");
const PAGE = bytes("<!DOCTYPE html>");

test.each<[string, Uint8Array, string, string]>([
  ["what nobody knows", bytes("hello"), "text/plain", "application/octet-stream"],
  [
    "a text that begins like a bitmap",
    bytes("BMI;weight;height;name;age"),
    "text/csv",
    "application/octet-stream",
  ],
  ["HEIC", HEIC, "image/heic", "image/heif"],
  ["PDF", bytes("%PDF-1.7"), "application/pdf", "application/pdf"],
  ["a page called text", PAGE, "text/plain", "text/html"],
  ["a page written as XML", XML, "text/html", "application/xml"],
  ["a page of the stricter kind", PAGE, "application/xhtml+xml", "text/html"],
  ["XML as browsers call it", XML, "text/xml", "application/xml"],
  ["XML with a drawing in it", bytes("<?xml?><a><SVG/></a>"), "text/xml", "image/svg+xml"],
  ["a drawing", bytes("<svg/>"), "image/svg+xml", "image/svg+xml"],
  [
    "an office document",
    bytes("PK", [3, 4]),
    "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
    "application/zip",
  ],
  ["a book", bytes("PK", [5, 6]), "application/epub+zip", "application/zip"],
])("takes a file under the type of its bytes: %s", (_, content, declared, mimeType) => {
  expect(inspectAttachmentBytes(content, declared, "file", 100)).toEqual({ mimeType });
});

test.each<[string, Uint8Array, string, string]>([
  ["a page called PDF", PAGE, "application/pdf", "File Content-Type does not match its bytes."],
  ["a page called a drawing", PAGE, "image/svg+xml", "File Content-Type does not match its bytes."],
  ["an image that fills the memory", png(40_000, 10), "application/octet-stream", TOO_LARGE],
])("refuses as a file: %s", (_, content, declared, message) => {
  expect(() => inspectAttachmentBytes(content, declared, "file", 100)).toThrow(new Error(message));
});
