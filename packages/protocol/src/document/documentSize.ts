import { countDrawingPoints } from "../note/drawing.js";
import type { NuvrelNote } from "../note/types.js";
import type { LiveDocument } from "./types.js";

/** 15 MiB: what a message, of 16 MiB at most, has room for beside the lists of ids that go with a document. */
export const MAX_SYNC_DOCUMENT_BYTES = 15 * 1024 * 1024;

/** More than they take, but for texts of control characters. */
const MAX_CHARACTER_BYTES = 3;
const MAX_POINT_BYTES = 125;

/**
 * Whether a document can be sent at all. Each of its notes may keep all limits and the whole may still be too large, most
 * of all the live one, which is in it twice: as the active one too.
 */
export function fitsInMessage(document: LiveDocument): boolean {
  const notes = [document.active, document.live, ...document.pins];
  const estimate = notes.reduce((total, note) => total + estimateBytes(note), 0);
  // To write a document takes much longer than to look at its parts.
  return estimate <= MAX_SYNC_DOCUMENT_BYTES || measureBytes(document) <= MAX_SYNC_DOCUMENT_BYTES;
}

function estimateBytes({ text, richText, attachments, drawings }: NuvrelNote): number {
  let bytes = 1000 + text.length * MAX_CHARACTER_BYTES;
  for (const path of drawings)
    bytes += 1000 + countDrawingPoints(path) * MAX_POINT_BYTES + (path.erasures?.length ?? 0) * 500;
  for (const { dataUrl = "" } of attachments) bytes += 3000 + dataUrl.length;
  return bytes + ((richText?.ranges.length ?? 0) + (richText?.paragraphs.length ?? 0)) * 250;
}

const measureBytes = (document: LiveDocument): number =>
  new TextEncoder().encode(JSON.stringify(document)).length;
