/** The largest message either side accepts: a PNG of 64 MiB as a data URL has 89,478,510 characters. */
export const MAX_MESSAGE_BYTES = 96 * 2 ** 20;

const BYTES_MARK = "\u0001";

/**
 * A JSON value in which byte arrays may stand anywhere: u32 length of the JSON, the JSON, the bytes.
 * In the JSON a byte array is a marked string with its offset and length; other strings that begin with the
 * mark get a second one.
 */
export function pack(message: unknown): Uint8Array<ArrayBuffer> {
  const arrays: Uint8Array[] = [];
  let size = 0;
  /** Copies only what holds bytes. A replacer would come too late: of a Buffer, JSON first makes a list of numbers. */
  function mark(value: unknown): unknown {
    if (typeof value === "string") return value[0] === BYTES_MARK ? BYTES_MARK + value : value;
    if (typeof value !== "object" || value === null) return value;
    if (value instanceof Uint8Array) {
      arrays.push(value);
      size += value.length;
      return `${BYTES_MARK}${size - value.length},${value.length}`;
    }
    const members = value as Record<string, unknown>;
    let marked = members;
    for (const key of Object.keys(members)) {
      const member = mark(members[key]);
      if (member === members[key]) continue;
      if (marked === members) marked = (Array.isArray(value) ? [...value] : { ...value }) as typeof members;
      marked[key] = member;
    }
    return marked;
  }
  const json = JSON.stringify(mark(message));
  const head = new TextEncoder().encode(json);
  const out = new Uint8Array(4 + head.length + size);
  new DataView(out.buffer).setUint32(0, head.length, true);
  let at = 4;
  for (const piece of [head, ...arrays]) {
    out.set(piece, at);
    at += piece.length;
  }
  return out;
}

/** The inverse of `pack`. Byte arrays are views of `data`; throws when `data` is no packed message. */
export function unpack(data: Uint8Array): unknown {
  const start = 4 + new DataView(data.buffer, data.byteOffset, data.length).getUint32(0, true);
  return JSON.parse(new TextDecoder().decode(data.subarray(4, start)), (_key, value) => {
    if (typeof value !== "string" || value[0] !== BYTES_MARK) return value;
    if (value[1] === BYTES_MARK) return value.slice(1);
    const [from = -1, length = -1] = value.slice(1).split(",").map(Number);
    // A message is often a slice of a larger buffer: a view beyond its end would show foreign memory.
    if (!(from >= 0 && length >= 0 && start + from + length <= data.length))
      throw new Error("Bytes outside the message.");
    return new Uint8Array(data.buffer, data.byteOffset + start + from, length);
  });
}
