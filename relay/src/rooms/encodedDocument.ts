import type { LiveDocument } from "@vantorel/protocol";
import type { RelayRoom } from "./room.js";

/**
 * The text of each room's newest document. A document is by far the largest part of every message that carries
 * it, and it never changes once made, so it is written as JSON once for all that follows. One per room: the
 * older versions that a room keeps must not hold their texts as well.
 */
const newest = new WeakMap<RelayRoom, { document: LiveDocument; text: string }>();

/** The JSON text of a document of this room. Throws when it can't be written; call it before committing one. */
export function encodeDocument(room: RelayRoom, document: LiveDocument): string {
  const known = newest.get(room);
  if (known?.document === document) return known.text;
  const text = JSON.stringify(document);
  newest.set(room, { document, text });
  return text;
}
