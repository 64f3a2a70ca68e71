import { hasSameItems, type LiveDocument, type NuvrelNote } from "@vantorel/protocol";
import type { RelayRoom } from "./room.js";

/** A document as JSON in UTF-8, with the texts of its largest parts. */
export interface EncodedDocument {
  readonly document: LiveDocument;
  readonly text: Buffer;
  readonly live: Buffer;
  /** Of the live note. */
  readonly drawings: Buffer;
  readonly pins: Buffer;
}

/**
 * Each room's newest document as JSON. A document is by far the largest part of every message that carries it,
 * and it never changes once made, so it is written once for all that follows. One per room: the older versions
 * that a room keeps must not hold their texts as well.
 */
const newest = new WeakMap<RelayRoom, EncodedDocument>();

/** The document of the room that was written last, which is what its clients have and send back. */
export const findEncodedDocument = (room: RelayRoom): EncodedDocument | undefined => newest.get(room);

/**
 * The JSON text of a document of this room, in UTF-8. Throws when it can't be written; call it before committing
 * one.
 */
export function encodeDocument(room: RelayRoom, document: LiveDocument): Buffer {
  const known = newest.get(room);
  if (known?.document === document) return known.text;
  const encoded = writeDocument(document, known);
  newest.set(room, encoded);
  return encoded.text;
}

const write = (value: unknown): Buffer => Buffer.from(JSON.stringify(value));

/**
 * `JSON.stringify` in bytes. While somebody types, the active and the live note are one, and the pins and drawings are those of
 * the `previous` document: writing all that anew takes three times as long (0.39 against 0.13 ms at 100,000 characters), and
 * with 2000 pins 20 times.
 */
export function writeDocument(document: LiveDocument, previous?: EncodedDocument): EncodedDocument {
  const { active, live, pins, ...rest } = document;
  const drawings =
    previous?.document.live.drawings === live.drawings ? previous.drawings : write(live.drawings);
  const liveText = writeNote(live, drawings);
  const pinsText = previous && hasSameItems(previous.document.pins, pins) ? previous.pins : write(pins);
  const text = Buffer.concat([
    Buffer.from('{"active":'),
    active === live ? liveText : write(active),
    Buffer.from(',"live":'),
    liveText,
    Buffer.from(',"pins":'),
    pinsText,
    Buffer.from(`,${JSON.stringify(rest).slice(1)}`),
  ]);
  return { document, text, live: liveText, drawings, pins: pinsText };
}

/** With each member where it stands in the note: clients send it back so, and are read by that. */
function writeNote(note: NuvrelNote, drawings: Buffer): Buffer {
  if (note.drawings.length === 0) return write(note);
  const members = Object.entries(note);
  const place = members.findIndex(([name]) => name === "drawings");
  const [before, behind] = [members.slice(0, place), members.slice(place + 1)].map((part) =>
    JSON.stringify(Object.fromEntries(part)).slice(1, -1),
  );
  return Buffer.concat([
    Buffer.from(`{${before && `${before},`}"drawings":`),
    drawings,
    Buffer.from(`${behind && `,${behind}`}}`),
  ]);
}
