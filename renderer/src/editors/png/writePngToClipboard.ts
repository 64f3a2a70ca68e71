declare global {
  /** For diagnosis from the console; nothing reads it. */
  var __nuvrelPngLastError: string | undefined;
}

/** Puts a PNG on the clipboard; false when that isn't possible here. Throws when the web clipboard fails. */
export async function writePngDataUrlToClipboard(dataUrl: string): Promise<boolean> {
  const bridge = globalThis.nuvrelClipboard;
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
    globalThis.__nuvrelPngLastError = error instanceof Error ? error.message : String(error);
    return false;
  }
}
