import { PIN_OUTLINE } from "../../../editors/icons/icons.js";

/** Pixels of the canvas, whatever the screen makes of them. */
export const PIN_TRANSFER_CANVAS_WIDTH = 118;
export const PIN_TRANSFER_CANVAS_HEIGHT = 92;
/** The card itself: left, top, width, height and the radius of its corners. */
const PIN_TRANSFER_BODY = [12, 8, 94, 68, 11] as const;

const LABEL_WIDTH = 58;
const LABEL_LINES = 2;
const BADGE = { x: 88, y: 58, radius: 10 };
/** The push-pin's own units, and its height on the badge. */
const PIN_SIZE = { width: 14.035, height: 22.096 };
const BADGE_PIN_HEIGHT = 12;

/** Draws a small picture of a note: its colour, its first words and the pin that holds it. */
export function drawPinTransferCard(
  canvas: HTMLCanvasElement,
  backgroundColor: string,
  foregroundColor: string,
  text: string,
): void {
  const ratio = Math.min(2, Math.max(1, window.devicePixelRatio || 1));
  canvas.width = Math.round(PIN_TRANSFER_CANVAS_WIDTH * ratio);
  canvas.height = Math.round(PIN_TRANSFER_CANVAS_HEIGHT * ratio);
  canvas.style.width = `${PIN_TRANSFER_CANVAS_WIDTH}px`;
  canvas.style.height = `${PIN_TRANSFER_CANVAS_HEIGHT}px`;
  const context = canvas.getContext("2d");
  if (!context) return;
  context.scale(ratio, ratio);

  context.save();
  context.shadowColor = "rgba(0, 0, 0, 0.3)";
  context.shadowBlur = 18 * ratio; // shadows don't follow the scale
  context.shadowOffsetY = 8 * ratio;
  context.fillStyle = backgroundColor;
  traceRoundedRect(context, ...PIN_TRANSFER_BODY);
  context.fill();
  context.restore();

  context.fillStyle = backgroundColor;
  context.strokeStyle = "rgba(92, 88, 101, 0.7)";
  traceRoundedRect(context, ...PIN_TRANSFER_BODY);
  context.fill();
  context.stroke();
  drawPinTransferLabel(context, text, foregroundColor);
  drawBadge(context);
}

function traceRoundedRect(
  context: CanvasRenderingContext2D,
  ...[x, y, width, height, radius]: typeof PIN_TRANSFER_BODY
): void {
  context.beginPath();
  context.roundRect(x, y, width, height, radius);
}

function drawPinTransferLabel(context: CanvasRenderingContext2D, text: string, color: string): void {
  context.font = "10px sans-serif";
  const lines = breakLabel(text, (line) => context.measureText(line).width);
  context.save();
  traceRoundedRect(context, ...PIN_TRANSFER_BODY);
  context.clip();
  context.fillStyle = color;
  context.font = '400 10px "Libre Franklin", "Segoe UI", sans-serif';
  context.textBaseline = "top";
  if ("letterSpacing" in context) context.letterSpacing = "0.7px";
  for (const [index, line] of lines.entries()) context.fillText(line, 24, 20 + 14 * index, LABEL_WIDTH);
  context.restore();
}

/** The first words in at most two lines. A word that is too long has a line of its own and is squeezed there. */
export function breakLabel(text: string, measure: (line: string) => number): string[] {
  const words = text.replaceAll(/\s+/g, " ").trim() || "Saved pin";
  const lines = [""];
  for (const word of words.split(" ")) {
    const line = lines.at(-1)!;
    const longer = line === "" ? word : `${line} ${word}`;
    if (line === "" || measure(longer) <= LABEL_WIDTH) lines[lines.length - 1] = longer;
    else if (lines.length < LABEL_LINES) lines.push(word);
    else break;
  }
  return lines;
}

function drawBadge(context: CanvasRenderingContext2D): void {
  const { x, y, radius } = BADGE;
  context.fillStyle = "#131216";
  context.beginPath();
  context.arc(x, y, radius, 0, 2 * Math.PI);
  context.fill();
  const scale = BADGE_PIN_HEIGHT / PIN_SIZE.height;
  context.translate(x, y);
  context.rotate(Math.PI / 4);
  context.scale(scale, scale);
  context.translate(-PIN_SIZE.width / 2, -PIN_SIZE.height / 2);
  const pin = new Path2D(PIN_OUTLINE);
  context.fillStyle = "#FFFFFF";
  context.strokeStyle = "#FFFFFF";
  context.lineWidth = 0.3;
  context.fill(pin);
  context.stroke(pin);
}
