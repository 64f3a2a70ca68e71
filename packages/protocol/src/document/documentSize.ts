import { countDrawingPoints } from "../note/drawing.js";
import type { NuvrelNote } from "../note/types.js";
import { rememberEach } from "../values/rememberEach.js";
import type { LiveDocument } from "./types.js";

/** 15 MiB: what a message, of 16 MiB at most, has room for beside the lists of ids that go with a document. */
export const MAX_SYNC_DOCUMENT_BYTES = 15 * 1024 * 1024;

/** More than they take, but for texts of control characters. */
const MAX_CHARACTER_BYTES = 3;
const MAX_POINT_BYTES = 125;

/**
 * Whether documents can be sent in one message. Each note may keep all limits and the whole may still be too large, most of
 * all the live one, which is in a document twice: as the active one too.
 */
export const fitsInMessage = (...documents: readonly LiveDocument[]): boolean =>
  fitsSurely(...documents) || fits(documents, measureDocument);

/** The same as far as one sees at a glance: to write a document takes much longer than to look at its parts. */
export const fitsSurely = (...documents: readonly LiveDocument[]): boolean =>
  fits(documents, estimateDocument);

const fits = (documents: readonly LiveDocument[], measure: (document: LiveDocument) => number): boolean =>
  documents.reduce((total, document) => total + measure(document), 0) <= MAX_SYNC_DOCUMENT_BYTES;

const estimateDocument = ({ active, live, pins }: LiveDocument): number =>
  estimatePins(pins) + estimateBytes(active) + estimateBytes(live);

const estimatePins = rememberEach((pins: readonly NuvrelNote[]) =>
  pins.reduce((total, pin) => total + estimateBytes(pin), 0),
);

function estimateBytes({ text, richText, attachments, drawings }: NuvrelNote): number {
  let bytes = 1000 + text.length * MAX_CHARACTER_BYTES;
  for (const path of drawings)
    bytes += 1000 + countDrawingPoints(path) * MAX_POINT_BYTES + (path.erasures?.length ?? 0) * 500;
  for (const { dataUrl = "" } of attachments) bytes += 3000 + dataUrl.length;
  return bytes + ((richText?.ranges.length ?? 0) + (richText?.paragraphs.length ?? 0)) * 250;
}

/** Of notes, which never change: on a full board, each letter would have all others written anew. */
const measureNote = rememberEach((note: NuvrelNote) => measureBytes(note));

const measureDocument = ({ active, live, pins, ...rest }: LiveDocument): number =>
  pins.reduce(
    (total, pin) => total + measureNote(pin) + 1,
    measureBytes({ ...rest, active: 0, live: 0, pins: [] }) + measureNote(active) + measureNote(live),
  );

const measureBytes = (value: object): number => new TextEncoder().encode(JSON.stringify(value)).length;
