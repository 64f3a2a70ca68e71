import {
  createNoteLayout,
  type DrawingPath,
  type NuvrelNote,
  selectedDrawingsBounds,
} from "@vantorel/protocol";
import { copySvgRegionAsPng } from "../../editors/index.js";
import { hasText, noteTextWithoutPlaceholders } from "./copyableContent.js";

/** Pixels around a copied drawing. */
const MARGIN = 10;

/** Puts a text on the clipboard; false when the desktop refuses it. */
export async function copyText(text: string): Promise<boolean> {
  if (globalThis.nuvrelClipboard) return globalThis.nuvrelClipboard.writeText(text);
  await navigator.clipboard.writeText(text);
  return true;
}

/** Copies a saved pin's text; false when that failed, or when there is none: the clipboard then stays as it is. */
export const copyPinText = async (pin: NuvrelNote): Promise<boolean> =>
  hasText(pin) && copyText(noteTextWithoutPlaceholders(pin)).catch(() => false);

/** Copies the drawing as a picture from where the paper shows it. */
export async function copyDrawing(
  { id }: DrawingPath,
  { drawings, layout }: NuvrelNote,
  paper: HTMLElement | null,
): Promise<boolean> {
  const surface = paper?.querySelector(`[data-drawing-id="${CSS.escape(id)}"]`)?.closest("svg");
  const bounds = selectedDrawingsBounds(drawings, [id]);
  if (!paper || !surface || !bounds) return false;
  const { clientWidth, clientHeight } = paper;
  const { width, height } = layout ?? createNoteLayout(clientWidth, clientHeight);
  const surfaceHeight = Math.max(1, (height * clientWidth) / Math.max(1, width));
  const region = {
    x: bounds.minX * clientWidth - MARGIN,
    y: bounds.minY * surfaceHeight - MARGIN,
    width: (bounds.maxX - bounds.minX) * clientWidth + 2 * MARGIN,
    height: (bounds.maxY - bounds.minY) * surfaceHeight + 2 * MARGIN,
  };
  return copySvgRegionAsPng(surface, region, new Set([id]));
}
