import { deepCopy } from "../values/deepCopy.js";
import {
  hasBoundedNesting,
  isAbsentOr,
  isBoundedIdentifier,
  isFiniteNonNegative,
  isRecord,
} from "../values/primitives.js";
import { rememberEach } from "../values/rememberEach.js";
import { isNoteColor, isValidNoteLayoutForSync } from "./appearance.js";
import { hasValidNoteAttachments, MEDIA_PLACEHOLDER } from "./attachment.js";
import { countDrawingPoints, isValidDrawingPathForSync } from "./drawing.js";
import {
  MAX_SYNC_DRAWINGS_PER_NOTE,
  MAX_SYNC_NOTE_TEXT_LENGTH,
  MAX_SYNC_TOTAL_DRAWING_POINTS_PER_NOTE,
} from "./limits.js";
import { isValidRichTextForSync } from "./richText.js";
import type { DrawingPath, NuvrelNote } from "./types.js";

/** Whether a note may enter a document. Unknown fields are welcome and travel along. */
export function isValidNuvrelNoteForSync(value: unknown): value is NuvrelNote {
  if (!isRecord(value)) return false;
  const { text } = value;
  return (
    isBoundedIdentifier(value.id) &&
    typeof text === "string" &&
    text.length <= MAX_SYNC_NOTE_TEXT_LENGTH &&
    (value.color === null || isNoteColor(value.color)) &&
    isAbsentOr(value.createdByClientId, isBoundedIdentifier) &&
    hasValidNoteAttachments({ text, attachments: value.attachments }) &&
    isFiniteNonNegative(value.createdAt) &&
    isFiniteNonNegative(value.updatedAt) &&
    isAbsentOr(value.layout, isValidNoteLayoutForSync) &&
    isAbsentOr(value.richText, (richText) => isValidRichTextForSync(richText, text)) &&
    isValidDrawingList(value.drawings) &&
    hasBoundedNesting({ ...value, drawings: null })
  );
}

/** Each stroke is tested once: with every point that is drawn, all finished ones come again. */
const testDrawing = rememberEach(
  (drawing: object) =>
    isValidDrawingPathForSync(drawing) &&
    // As deep as it lies in its note.
    hasBoundedNesting([[drawing]]),
);

const isValidDrawing = (value: unknown): value is DrawingPath => isRecord(value) && testDrawing(value);

function isValidDrawingList(value: unknown): boolean {
  if (!Array.isArray(value) || value.length > MAX_SYNC_DRAWINGS_PER_NOTE) return false;
  const ids = new Set<string>();
  let points = 0;
  for (const drawing of value) {
    if (!isValidDrawing(drawing) || ids.has(drawing.id)) return false;
    ids.add(drawing.id);
    points += countDrawingPoints(drawing);
    if (points > MAX_SYNC_TOTAL_DRAWING_POINTS_PER_NOTE) return false;
  }
  return true;
}

/** A copy that shares no record or list with the note. */
export const cloneNuvrelNote = (note: NuvrelNote): NuvrelNote => deepCopy(note);

/** Whether a note holds anything: text other than white space and placeholders, an attachment or a drawing. */
export const hasNuvrelNoteContent = (note: NuvrelNote): boolean =>
  note.attachments.length > 0 ||
  note.drawings.length > 0 ||
  note.text.replaceAll(MEDIA_PLACEHOLDER, "").trim() !== "";

/** Whether some device is still uploading one of the note's attachments. */
export const hasPendingAttachmentUpload = (note: NuvrelNote): boolean =>
  note.attachments.some((attachment) => Boolean(attachment.uploadingDeviceId));
