/** What the desktop shell offers a window for pictures; a window without it uses the web view's clipboard. */
interface PngBridge {
  writePng?(dataUrl: string): Promise<boolean>;
  /** Copies the window's pixels inside the rectangle, as they are shown. */
  captureRect?(rectangle: { x: number; y: number; width: number; height: number }): Promise<boolean>;
}

interface PngWindow {
  nuvrelClipboard?: PngBridge;
  /** For diagnosis from the console; nothing reads it. */
  __nuvrelPngLastError?: string;
}

const pngWindow = globalThis as PngWindow;

export const getPngBridge = (): PngBridge | undefined => pngWindow.nuvrelClipboard;

/** Puts a PNG on the clipboard; false when that isn't possible here. Throws when the web clipboard fails. */
export async function writePngDataUrlToClipboard(dataUrl: string): Promise<boolean> {
  const bridge = getPngBridge();
  if (bridge?.writePng) return bridge.writePng(dataUrl);
  const clipboard: Partial<Clipboard> | undefined = navigator.clipboard;
  if (!clipboard?.write || typeof ClipboardItem === "undefined") return false;
  const png = await (await fetch(dataUrl)).blob();
  await clipboard.write([new ClipboardItem({ "image/png": png })]);
  return true;
}

/** False instead of a failure, whose message stays behind for diagnosis. */
export async function attemptCopy(copy: () => Promise<boolean>): Promise<boolean> {
  try {
    return await copy();
  } catch (error) {
    pngWindow.__nuvrelPngLastError = error instanceof Error ? error.message : String(error);
    return false;
  }
}
