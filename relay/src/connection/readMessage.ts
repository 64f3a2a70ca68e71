import { isRecord } from "@vantorel/protocol";
import type { EncodedDocument } from "../model/encodedDocument.js";

/** Below that, reading everything is as fast. */
const MIN_LENGTH = 4096;

/** In the order in which clients write them. */
const DOCUMENTS = ["document", "baseDocument"] as const;
const PARTS = ["active", "live", "pins"] as const;
const DRAWINGS = '"drawings":';

/** A part of the message that isn't read. Its number stands for it, which no document has in that place. */
interface KnownPart {
  readonly document: (typeof DOCUMENTS)[number];
  readonly name: (typeof PARTS)[number];
  /** Only this of the note: the rest of it has changed. */
  readonly member?: "drawings";
  readonly start: number;
  readonly end: number;
  /** What it says; a live note without one is the active one. */
  readonly value?: unknown;
}

/**
 * The value of a client's message, as `parse` reads it. Nearly all of a large one is there several times or comes from
 * the room: the live note is the active one too, the pins and the drawings beside the text are the room's, and all that is once
 * more in the document before the change. Such parts are only compared, which is a hundred times as fast, and get the values that
 * are known.
 */
export function readMessage(
  data: Buffer,
  parse: (text: Buffer) => unknown,
  room: EncodedDocument | undefined,
): unknown {
  const parts = data.length < MIN_LENGTH ? [] : findKnownParts(data, room);
  if (parts.length > 0)
    try {
      const message = parse(leaveOut(data, parts));
      if (isRecord(message) && putBack(message, parts)) return message;
    } catch {
      // It isn't built as it looks, or is no JSON at all.
    }
  return parse(data);
}

/** The marks have quotes around them, so they are never part of what somebody wrote. */
function findKnownParts(data: Buffer, room: EncodedDocument | undefined): KnownPart[] {
  const parts: KnownPart[] = [];
  let at = 0;
  for (const document of DOCUMENTS) {
    at = data.indexOf(`"${document}":{`, at);
    if (at < 0) return parts;
    let activeStart = at;
    for (const name of PARTS) {
      const mark = `"${name}":`;
      const found = data.indexOf(mark, at);
      if (found < 0) return parts;
      const start = found + mark.length;
      const known = name === "pins" ? room?.pins : room?.live;
      const active = name === "live" ? data.subarray(activeStart, found - 1) : undefined;
      if (name === "active") activeStart = start;
      const text = [known, active].find((candidate) => candidate && isThere(data, candidate, start));
      const value = text === known ? room?.document[name === "pins" ? "pins" : "live"] : undefined;
      const part = text
        ? { document, name, start, end: start + text.length, value }
        : findDrawings(data, room, { document, name, start });
      at = part?.end ?? start;
      if (part) parts.push(part);
    }
  }
  return parts;
}

/** Those of a note that is otherwise new; undefined where they aren't the live note's in the room. */
function findDrawings(
  data: Buffer,
  room: EncodedDocument | undefined,
  note: Pick<KnownPart, "document" | "name" | "start">,
): KnownPart | undefined {
  if (note.name === "pins" || !room?.document.live.drawings.length) return undefined;
  const start = data.indexOf(DRAWINGS, note.start) + DRAWINGS.length;
  if (!isThere(data, room.drawings, start)) return undefined;
  const end = start + room.drawings.length;
  return { ...note, member: "drawings", start, end, value: room.document.live.drawings };
}

const ENDS = [",", "}"].map((character) => character.charCodeAt(0));

/** Whether the value that begins there is that text. */
function isThere(data: Buffer, text: Buffer, start: number): boolean {
  const end = start + text.length;
  return ENDS.includes(data[end]!) && data.compare(text, 0, text.length, start, end) === 0;
}

function leaveOut(data: Buffer, parts: readonly KnownPart[]): Buffer {
  const pieces: Buffer[] = [];
  let at = 0;
  for (const [number, { start, end }] of parts.entries()) {
    pieces.push(data.subarray(at, start), Buffer.from(String(number)));
    at = end;
  }
  return Buffer.concat([...pieces, data.subarray(at)]);
}

/** False where a part was somewhere else than in its document. */
const putBack = (message: Record<string, unknown>, parts: readonly KnownPart[]): boolean =>
  parts.every(({ document: documentName, name, member, value }, number) => {
    const document = message[documentName];
    const holder = member && isRecord(document) ? document[name] : document;
    const place = member ?? name;
    if (!isRecord(document) || !isRecord(holder) || holder[place] !== number) return false;
    holder[place] = value ?? document.active;
    return true;
  });
