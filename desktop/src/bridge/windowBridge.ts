import { isRecord, isSixDigits } from "@vantorel/protocol";
import type { DesktopBridge } from "@vantorel/renderer/bridge/desktopBridge";
import { isCryptoRequest } from "../cryptoRequests.js";
import {
  MAX_CLIPBOARD_IMAGE_EDGE,
  MAX_CLIPBOARD_IMAGE_PIXELS,
  MAX_CLIPBOARD_PNG_BYTES,
  PNG_DATA_URL_PREFIX,
} from "../security/png.js";
import type { ChannelName } from "./channels.js";

/** The window's door to the main process. */
export interface WindowScope {
  request(channel: ChannelName, ...args: unknown[]): Promise<unknown>;
  requestSync(channel: ChannelName): unknown;
}

// The main process has the last word on every limit; these keep senseless requests from being sent at all.
const MAX_CLIPBOARD_TEXT_LENGTH = 1_000_000; // UTF-16 code units
const MAX_CLIPBOARD_PNG_DATA_URL_LENGTH =
  PNG_DATA_URL_PREFIX.length + Math.ceil(MAX_CLIPBOARD_PNG_BYTES / 3) * 4;
const MAX_DOWNLOAD_CHUNK_BYTES = 64 * 1024;
const MAX_DOWNLOAD_ID_LENGTH = 128;
const MAX_LEGACY_CREDENTIAL_LENGTH = 256;
const MAX_LEGACY_TOKEN_LENGTH = 128;

/** The objects that a page finds on its global scope, in the order in which they are published. */
export function createWindowBridge(scope: WindowScope, platform: string): DesktopBridge {
  /** The caller names what the channel answers. */
  const request = <Answer>(channel: ChannelName, ...args: unknown[]) =>
    scope.request(channel, ...args) as Promise<Answer>;
  const requestSync = <Answer>(channel: ChannelName) => scope.requestSync(channel) as Answer;
  const deviceName = requestSync<string>("nuvrel:get-device-name") || "Windows PC";

  return {
    nuvrelDesktopSession: {
      read: () => requestSync("nuvrel:get-saved-session"),
      sandboxPairingRequired: () => request("nuvrel:sandbox-pairing-status"),
      prepareSandboxPairing: () =>
        request<void>("nuvrel:sandbox-pairing-prepare").catch(() => {
          throw new Error("Connect could not finish. Existing data was kept. Try again.");
        }),
    },
    nuvrelClipboard: {
      readText: () => request("nuvrel:clipboard-read-text"),
      readMedia: () => request("nuvrel:clipboard-read-media"),
      writeText: async (text) =>
        isText(text, MAX_CLIPBOARD_TEXT_LENGTH) && request("nuvrel:clipboard-write-text", text),
      writePng: async (dataUrl) =>
        isText(dataUrl, MAX_CLIPBOARD_PNG_DATA_URL_LENGTH) &&
        dataUrl.startsWith(PNG_DATA_URL_PREFIX) &&
        request("nuvrel:clipboard-write-png", dataUrl),
      captureRect: async (rect) => isSafeCaptureRect(rect) && request("nuvrel:clipboard-capture-rect", rect),
    },
    nuvrelDesktopSettings: {
      deviceName,
      resetApp: () => request("nuvrel:reset-app"),
      setAlwaysOnTop: (enabled) => request("nuvrel:set-always-on-top", enabled === true),
    },
    nuvrelWindowControls: {
      usesNativeOverlay: platform === "win32" || platform === "darwin",
      platform,
      minimize: () => request("nuvrel:window-minimize"),
      toggleMaximize: () => request("nuvrel:window-toggle-maximize"),
      close: () => request("nuvrel:window-close"),
      setPanelExtension: (height) => request("nuvrel:set-panel-extension", height),
    },
    nuvrelPinBoard: {
      open: () => request("nuvrel:open-pin-board"),
      showLiveNote: () => request("nuvrel:show-live-note"),
    },
    vantorelDownloads: {
      begin: (metadata) => request("vantorel:download-begin", metadata),
      append: async (id, index, bytes) => {
        if (!isText(id, MAX_DOWNLOAD_ID_LENGTH) || !isIndex(index) || !isChunk(bytes))
          throw new Error("invalid_download_chunk");
        return request("vantorel:download-append", id, index, bytes);
      },
      finish: (id) => request("vantorel:download-finish", id),
      cancel: (id) => request("vantorel:download-cancel", id),
    },
    nuvrelDesktopIdentity: {
      getOrCreate: (legacy) =>
        request("nuvrel:identity-get-or-create", {
          deviceCredential: legacyValue(legacy?.deviceCredential, MAX_LEGACY_CREDENTIAL_LENGTH),
          auxiliaryToken: legacyValue(legacy?.auxiliaryToken, MAX_LEGACY_TOKEN_LENGTH),
        }),
    },
    nuvrelCrypto: {
      status: () => request("nuvrel:crypto-status"),
      invoke: async (operation, args = []) => {
        if (!isCryptoRequest(operation, args)) throw new Error("invalid_native_crypto_request");
        return request("nuvrel:crypto-invoke", operation, args);
      },
    },
    vantorelSecurePeers: {
      summary: () => request("nuvrel:secure-peer-summary"),
      localProfile: async (roomCode) => {
        if (!isSixDigits(roomCode)) throw new Error("invalid_room_code");
        return request("nuvrel:secure-local-profile", roomCode);
      },
    },
  };
}

// Pages are plain scripts in the end: their arguments may be anything.
const isText = (value: unknown, maxLength: number): value is string =>
  typeof value === "string" && value.length <= maxLength;
const isIndex = (value: unknown) => Number.isSafeInteger(value) && (value as number) >= 0;
const isChunk = (value: unknown) => value instanceof Uint8Array && value.length <= MAX_DOWNLOAD_CHUNK_BYTES;

/** True for a rectangle that can be captured as a picture. It may have fractions, as those of page elements do. */
function isSafeCaptureRect(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const { x, y, width, height } = value;
  return (
    Number.isFinite(x) &&
    Number.isFinite(y) &&
    isEdge(width) &&
    isEdge(height) &&
    width * height <= MAX_CLIPBOARD_IMAGE_PIXELS
  );
}
const isEdge = (value: unknown): value is number =>
  typeof value === "number" && value > 0 && value <= MAX_CLIPBOARD_IMAGE_EDGE;

/** A text that is too long becomes one that no identity accepts, so that it is refused and never cut. */
function legacyValue(value: unknown, maxLength: number): string | undefined {
  if (typeof value !== "string") return undefined;
  return value.length <= maxLength ? value : "__invalid__";
}
