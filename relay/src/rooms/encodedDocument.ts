import type { LiveDocument, NuvrelNote } from "@vantorel/protocol";
import type { RelayRoom } from "./room.js";

/**
 * Each room's newest document as JSON. A document is by far the largest part of every message that carries it,
 * and it never changes once made, so it is written once for all that follows. One per room: the older versions
 * that a room keeps must not hold their texts as well.
 */
const newest = new WeakMap<RelayRoom, { document: LiveDocument; text: Buffer }>();

/**
 * The JSON text of a document of this room, in UTF-8. Throws when it can't be written; call it before committing
 * one.
 */
export function encodeDocument(room: RelayRoom, document: LiveDocument): Buffer {
  const known = newest.get(room);
  if (known?.document === document) return known.text;
  const text = writeDocument(document);
  newest.set(room, { document, text });
  return text;
}

/**
 * `JSON.stringify` in bytes. While somebody types, the active and the live note are one: writing that once and
 * copying its bytes takes a third of the time (0.13 against 0.39 ms at 100,000 characters).
 */
export function writeDocument({ active, live, ...rest }: LiveDocument): Buffer {
  const write = (note: NuvrelNote) => Buffer.from(JSON.stringify(note));
  const liveText = write(live);
  const activeText = active === live ? liveText : write(active);
  return Buffer.concat([
    Buffer.from('{"active":'),
    activeText,
    Buffer.from(',"live":'),
    liveText,
    Buffer.from(`,${JSON.stringify(rest).slice(1)}`),
  ]);
}
