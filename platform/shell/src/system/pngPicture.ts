import { promisify } from "node:util";
import { crc32, inflate } from "node:zlib";

const SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");
/** Samples of a pixel by colour type, and the depths that the type may have. */
const COLOUR_TYPES: Record<number, { samples: number; depths: number[] }> = {
  0: { samples: 1, depths: [1, 2, 4, 8, 16] },
  2: { samples: 3, depths: [8, 16] },
  3: { samples: 1, depths: [1, 2, 4, 8] },
  4: { samples: 2, depths: [8, 16] },
  6: { samples: 4, depths: [8, 16] },
};
const WHOLE = [[0, 0, 1, 1]] as const;
/** First column and row, and the steps between columns and rows, of each pass of an interlaced picture. */
const INTERLACED = [
  [0, 0, 8, 8],
  [4, 0, 8, 8],
  [0, 4, 4, 8],
  [2, 0, 4, 4],
  [0, 2, 2, 4],
  [1, 0, 2, 2],
  [0, 1, 1, 2],
] as const;
const LAST_FILTER = 4;

/** Whether these bytes are a complete PNG picture that every program can show (PNG specification, section 5 to 10). */
export async function isPngPicture(bytes: Uint8Array): Promise<boolean> {
  const png = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  if (!png.subarray(0, SIGNATURE.length).equals(SIGNATURE)) return false;
  let header: Buffer | null = null;
  let hasPalette = false;
  const data: Buffer[] = [];
  for (let at = SIGNATURE.length; ; ) {
    if (at + 12 > png.length) return false; // ends before its last chunk
    const end = at + 8 + png.readUInt32BE(at);
    if (end + 4 > png.length || crc32(png.subarray(at + 4, end)) !== png.readUInt32BE(end)) return false;
    const type = png.toString("latin1", at + 4, at + 8);
    const content = png.subarray(at + 8, end);
    if ((type === "IHDR") !== (header === null)) return false;
    if (type === "IHDR") header = content;
    if (type === "PLTE") hasPalette = true;
    if (type === "IDAT") data.push(content);
    if (type === "IEND") break;
    at = end + 4;
  }
  if (header?.length !== 13) return false;
  const [width, height] = [header.readUInt32BE(0), header.readUInt32BE(4)];
  const [depth, colour, compression, filtering, interlacing] = header.subarray(8) as unknown as number[];
  const type = COLOUR_TYPES[colour!];
  if (!type?.depths.includes(depth!) || compression !== 0 || filtering !== 0 || interlacing! > 1)
    return false;
  if (width === 0 || height === 0 || (colour === 3 && !hasPalette)) return false;

  const rows: { bytes: number; count: number }[] = (interlacing ? INTERLACED : WHOLE).map(
    ([left, top, across, down]) => ({
      bytes: 1 + Math.ceil((Math.max(0, Math.ceil((width - left) / across)) * type.samples * depth!) / 8),
      count: Math.max(0, Math.ceil((height - top) / down)),
    }),
  );
  const passes = rows.filter((pass) => pass.bytes > 1);
  const size = passes.reduce((sum, pass) => sum + pass.bytes * pass.count, 0);
  let pixels: Buffer;
  try {
    pixels = await promisify<Buffer, object, Buffer>(inflate)(Buffer.concat(data), { maxOutputLength: size });
  } catch {
    return false; // damaged, or more than the header says
  }
  if (pixels.length !== size) return false;
  let at = 0;
  for (const pass of passes)
    for (let row = 0; row < pass.count; row++, at += pass.bytes) if (pixels[at]! > LAST_FILTER) return false;
  return true;
}
