/*
 * Handlers through which windows read and write the clipboard as text, HTML, files or pictures.
 * Each checks content against the limits before it passes on: a refused read gives an empty text,
 * a refused write gives false.
 */
import { PNG_DATA_URL_PREFIX } from "@vantorel/renderer/bridge/desktopBridge";
import type { Clipboard } from "@vantorel/shell";
import type { ChannelHandlers } from "../bridge/register.js";
import { isSafeClipboardText, normalizeClipboardCaptureRect } from "../security/clipboardContent.js";
import { isSafeClipboardPngBytes, isSafeClipboardPngDataUrl } from "../security/png.js";
import { readClipboardMedia } from "./readMedia.js";

/** The pages' only way to the clipboard. What breaks a limit is neither read nor written, and is no failure. */
export const createClipboardRequests = (clipboard: Clipboard) =>
  ({
    "nuvrel:clipboard-read-text": async () => {
      const text = await clipboard.readText();
      return isSafeClipboardText(text) ? text : "";
    },
    "nuvrel:clipboard-read-html": async () => {
      if (!(await clipboard.formats()).includes("text/html")) return "";
      // Bytes that are no valid UTF-8 become replacement characters here and don't throw.
      const html = new TextDecoder().decode(await clipboard.read("text/html"));
      return isSafeClipboardText(html) ? html : "";
    },
    "nuvrel:clipboard-read-media": () => readClipboardMedia(clipboard),
    "nuvrel:clipboard-write-text": async (_sender, text) => {
      if (!isSafeClipboardText(text)) return false;
      await clipboard.writeText(text);
      return true;
    },
    "nuvrel:clipboard-write-png": (_sender, dataUrl) => {
      if (!isSafeClipboardPngDataUrl(dataUrl)) return false;
      // `Buffer.from` skips characters that are not base64 instead of failing, so the check has to
      // come first.
      return clipboard.writePng(Buffer.from((dataUrl as string).slice(PNG_DATA_URL_PREFIX.length), "base64"));
    },
    "nuvrel:clipboard-capture-rect": async (sender, rect) => {
      // The sender's own bounds go in, so the area is judged against the window that asked.
      const area = normalizeClipboardCaptureRect(rect, sender.contentBounds);
      if (!area) return false;
      const png = await sender.capture(area);
      // The size of the PNG is known only after the capture, hence this second check; when it
      // fails, the clipboard keeps what it had.
      return isSafeClipboardPngBytes(png) && clipboard.writePng(png);
    },
  }) satisfies Partial<ChannelHandlers>;
