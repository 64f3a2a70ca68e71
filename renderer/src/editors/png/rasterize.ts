import { MAX_CLIPBOARD_IMAGE_EDGE } from "../../bridge/desktopBridge.js";
import { attemptCopy, writePngDataUrlToClipboard } from "./writePngToClipboard.js";

/** Pixels of a copy for each pixel on the screen: sharp when it is pasted larger, and not too heavy. */
const MIN_SCALE = 2;
const MAX_SCALE = 3;

/** What is very long is drawn smaller, as the clipboard would refuse it. Sizes are rounded up afterwards. */
const getRasterScale = (width: number, height: number): number =>
  Math.min(
    MAX_SCALE,
    Math.max(MIN_SCALE, globalThis.devicePixelRatio || 1),
    (MAX_CLIPBOARD_IMAGE_EDGE - 1) / Math.max(width, height),
  );

export const loadImageElement = (url: string): Promise<HTMLImageElement> =>
  new Promise((resolve, reject) => {
    const image = new Image();
    image.onload = () => resolve(image);
    image.onerror = () => reject(new Error("Could not render PNG."));
    image.src = url;
  });

export const blobToDataUrl = (blob: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error("Could not encode image."));
    reader.readAsDataURL(blob);
  });

/** Draws the image and puts it on the clipboard; false when the platform can't draw. */
async function copyImage(
  image: HTMLImageElement,
  width: number,
  height: number,
  scale: number,
): Promise<boolean> {
  const canvas = document.createElement("canvas");
  canvas.width = Math.max(1, Math.ceil(width * scale));
  canvas.height = Math.max(1, Math.ceil(height * scale));
  const context = canvas.getContext("2d", { alpha: true });
  if (!context) return false;
  context.scale(scale, scale);
  context.drawImage(image, 0, 0, width, height);
  return writePngDataUrlToClipboard(canvas.toDataURL("image/png"));
}

/** Copies an image of any format that the window can show, at its natural size. */
export const copyImageBlobAsPng = (blob: Blob): Promise<boolean> =>
  attemptCopy(async () => {
    const url = URL.createObjectURL(blob);
    try {
      const image = await loadImageElement(url);
      const width = Math.max(1, image.naturalWidth || image.width);
      const height = Math.max(1, image.naturalHeight || image.height);
      return await copyImage(image, width, height, 1);
    } finally {
      URL.revokeObjectURL(url);
    }
  });

/** Copies vector graphics of the given size in pixels, two to three times as large, on a clear ground. */
export const rasterizeSvgToClipboard = (svg: string, width: number, height: number): Promise<boolean> =>
  attemptCopy(async () => {
    // Read from an object URL, graphics that hold a page would lock the canvas against reading it back.
    const url = await blobToDataUrl(new Blob([svg], { type: "image/svg+xml;charset=utf-8" }));
    return copyImage(await loadImageElement(url), width, height, getRasterScale(width, height));
  });
