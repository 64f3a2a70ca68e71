import {
  type DrawingPath,
  drawingsBottomExtent,
  imageDisplayWidthToPixels,
  NOTE_TEXT_METRICS,
  type NoteLayout,
  type NuvrelNote,
  noteDisplayScale,
  noteLayoutOrLegacy,
  rememberEach,
} from "@vantorel/protocol";
import { isImageAttachment } from "../../../editors/index.js";
import {
  PIN_CARD_MAX_WIDTH,
  PIN_CARD_MIN_HEIGHT,
  PIN_CARD_MIN_SIZE_FACTOR,
  PIN_CARD_WIDTH,
  type PinCardSize,
  type PinSizes,
  type Size,
} from "./board.js";
import { computePinContentKey, trimPinForDisplay } from "./contentKey.js";

/** What a card is taken to need before its content was measured. */
const CHARACTERS_PER_LINE = 34;
const FILE_HEIGHT = 48;
const IMAGE_ASPECT = 0.75;

/** Measurements closer than this are the same, or measuring and layout would feed each other. */
const SIZE_TOLERANCE = 0.5;

/** The note's drawing surface at that width. */
export function scalePinLayoutToWidth(note: NuvrelNote, width: number = PIN_CARD_WIDTH): NoteLayout {
  const layout = noteLayoutOrLegacy(note);
  return { version: 1, width, height: Math.max(1, (layout.height * width) / Math.max(1, layout.width)) };
}

/** Height that a card of that width needs for the drawings; 0 without any. */
export const measurePinDrawingHeight = (note: NuvrelNote, width: number): number =>
  (note.drawings ?? []).length === 0
    ? 0
    : drawingsBottomExtent(note.drawings, scalePinLayoutToWidth(note, width)) +
      NOTE_TEXT_METRICS.padding * noteDisplayScale(width);

/** How far down a sheet with these drawings reaches. */
export const measureDrawingSurfaceHeight = (drawings: readonly DrawingPath[], layout: NoteLayout): number =>
  drawingsBottomExtent(drawings, layout) + NOTE_TEXT_METRICS.padding;

const estimateContentHeight = rememberEach((note: NuvrelNote): number => {
  const scale = noteDisplayScale(PIN_CARD_WIDTH);
  const { lineHeight, padding } = NOTE_TEXT_METRICS;
  const lines = note.text
    .split(/\r?\n/)
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / CHARACTERS_PER_LINE)), 0);
  const largest = (note.richText?.ranges ?? []).reduce(
    (most, { marks }) => Math.max(most, marks.scale ?? 1),
    1,
  );
  const textHeight = 2 * padding * scale + lines * lineHeight * scale * largest;
  const contentWidth = Math.max(1, PIN_CARD_WIDTH - 2 * padding * scale);
  const mediaHeight = note.attachments.reduce((sum, attachment) => {
    if (!isImageAttachment(attachment)) return sum + FILE_HEIGHT;
    const { displayWidth, pixelWidth, pixelHeight } = attachment;
    const aspect = pixelWidth && pixelHeight ? pixelHeight / pixelWidth : IMAGE_ASPECT;
    const width = imageDisplayWidthToPixels(displayWidth, PIN_CARD_WIDTH, contentWidth);
    return sum + width * aspect + padding * scale;
  }, 0);
  return Math.max(textHeight + mediaHeight, measurePinDrawingHeight(note, PIN_CARD_WIDTH));
});

/** The size of a card that nobody has resized or measured. */
export const estimatePinCardSize = rememberEach(
  (note: NuvrelNote): Size => ({
    width: PIN_CARD_WIDTH,
    height: Math.max(PIN_CARD_MIN_HEIGHT, Math.ceil(estimateContentHeight(note))),
  }),
);

/** Wide letters take up to so many times the lines that are estimated. */
const MOST_OVER_ESTIMATE = 2;

/** The most that such a card turns out to take once it is measured. */
export const estimateLargestCardSize = (note: NuvrelNote): Size => ({
  width: PIN_CARD_WIDTH,
  height: Math.max(PIN_CARD_MIN_HEIGHT, MOST_OVER_ESTIMATE * estimateContentHeight(trimPinForDisplay(note))),
});

/** Whether one knows without measuring that a card has its least height, as most have. */
export const isSurelyShort = (note: NuvrelNote): boolean =>
  estimateLargestCardSize(note).height === PIN_CARD_MIN_HEIGHT;

export function minimumPinCardSize(note: NuvrelNote): Size {
  const { width, height } = estimatePinCardSize(note);
  return { width: width * PIN_CARD_MIN_SIZE_FACTOR, height: height * PIN_CARD_MIN_SIZE_FACTOR };
}

export const isManualPinSize = (entry: PinCardSize | undefined): entry is PinCardSize & { manual: true } =>
  entry?.manual === true;

const limitWidth = (width: number, minimum: Size): number =>
  Math.max(minimum.width, Math.min(PIN_CARD_MAX_WIDTH, width));

/** The size at which the card is shown, with the estimate for one that wasn't measured yet. */
export function resolvePinCardSize(note: NuvrelNote, sizes: PinSizes, estimate = estimatePinCardSize): Size {
  const entry = sizes.get(note.id);
  if (!entry || !Number.isFinite(entry.width) || !Number.isFinite(entry.height)) return estimate(note);
  if (isManualPinSize(entry)) {
    const minimum = minimumPinCardSize(note);
    return { width: limitWidth(entry.width, minimum), height: Math.max(minimum.height, entry.height) };
  }
  if (entry.contentKey !== computePinContentKey(trimPinForDisplay(note))) return estimate(note);
  const height = Math.max(PIN_CARD_MIN_HEIGHT, entry.height, measurePinDrawingHeight(note, PIN_CARD_WIDTH));
  return { width: PIN_CARD_WIDTH, height };
}

/**
 * The sizes with the height that a pin's content was measured to need; the same sizes when that is known. A card that
 * the user resized grows with its content and never shrinks by itself.
 */
export function recordPinContentHeight(
  sizes: PinSizes,
  pins: readonly NuvrelNote[],
  noteId: string,
  measured: number,
): PinSizes {
  const pin = pins.find(({ id }) => id === noteId);
  if (!pin || !Number.isFinite(measured)) return sizes;
  const shown = trimPinForDisplay(pin);
  const entry = sizes.get(noteId);
  const manual = isManualPinSize(entry);
  const width = manual ? limitWidth(entry.width, minimumPinCardSize(shown)) : PIN_CARD_WIDTH;
  const needed = Math.max(
    manual ? (PIN_CARD_MIN_HEIGHT * width) / PIN_CARD_WIDTH : PIN_CARD_MIN_HEIGHT,
    Math.ceil(measured),
    Math.ceil(measurePinDrawingHeight(shown, width)),
  );
  const height = manual ? Math.max(entry.height, needed) : needed;
  const contentKey = computePinContentKey(shown);
  const isKnown =
    entry !== undefined &&
    Math.abs(entry.width - width) < SIZE_TOLERANCE &&
    Math.abs(entry.height - height) < SIZE_TOLERANCE &&
    entry.manual === manual &&
    entry.contentKey === contentKey;
  return isKnown ? sizes : new Map(sizes).set(noteId, { width, height, manual, contentKey });
}
