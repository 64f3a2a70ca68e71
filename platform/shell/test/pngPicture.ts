import { crc32, deflateSync } from "node:zlib";

function chunk(type: string, content: Uint8Array): Buffer {
  const bytes = Buffer.alloc(12 + content.length);
  bytes.writeUInt32BE(content.length);
  bytes.write(type, 4, "latin1");
  bytes.set(content, 8);
  bytes.writeUInt32BE(crc32(bytes.subarray(4, -4)), bytes.length - 4);
  return bytes;
}

/** A black picture of 8-bit RGB, or one with other `pixels` than its header says. */
export function pngPicture(options: {
  width: number;
  height: number;
  interlaced?: boolean;
  pixels?: Buffer;
}): Buffer {
  const { width, height, interlaced = false } = options;
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width);
  header.writeUInt32BE(height, 4);
  header.set([8, 2, 0, 0, interlaced ? 1 : 0], 8);
  // The seven passes of a 5 x 5 picture have 1, 1, 2, 2, 3, 6 and 10 pixels in 1, 1, 1, 2, 1, 3 and 2 rows.
  const size = interlaced ? 25 * 3 + 11 : height * (1 + width * 3);
  return Buffer.concat([
    Buffer.from("89504e470d0a1a0a", "hex"),
    chunk("IHDR", header),
    chunk("IDAT", options.pixels ?? deflateSync(Buffer.alloc(size))),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}
