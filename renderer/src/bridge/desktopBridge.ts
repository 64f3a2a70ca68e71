import {
  type AssetPiece,
  type AssetTransferError,
  type AssetUploadAck,
  type DesktopIdentity,
  isRecord,
  isSixDigits,
} from "@vantorel/protocol";
import { isCryptoRequest, type SecureReconnectProfile } from "@vantorel/protocol/v2";

// The one contract between the pages of the windows and the main process. A new request gets its member here, with
// arguments and answer, its channel in `CHANNELS` and its line in `createWindowBridge`. The work behind it is one
// handler in the main process, and the compiler asks for that.

/**
 * What the desktop gives to the pages of its windows: ten objects on the global scope, and no other way to the
 * system. A request that the main process refuses fails; its message is for the program, not for the user.
 */
export interface DesktopBridge {
  nuvrelDesktopSession: DesktopSessionBridge;
  nuvrelClipboard: ClipboardBridge;
  nuvrelDesktopSettings: DesktopSettingsBridge;
  nuvrelWindowControls: WindowControlsBridge;
  nuvrelPinBoard: PinBoardBridge;
  vantorelDownloads: DownloadsBridge;
  vantorelAttachments: AttachmentsBridge;
  nuvrelDesktopIdentity: DesktopIdentityBridge;
  nuvrelCrypto: CryptoBridge;
  vantorelSecurePeers: SecurePeersBridge;
}

/** What the live-note window has to know before it loads its screens. */
export interface DesktopSavedSession {
  version: 1;
  deviceId: string;
  roomCode: string;
  /** The group has another active member. */
  paired: boolean;
}

/** Records of the windows' storage by key. */
export interface StoredRecords {
  /** Grows with each change. */
  storedAt: number;
  /** Null, in a change: removed. */
  values: Record<string, string | null>;
  /** There are no others: what was known before is forgotten. */
  isWhole?: boolean;
}

export interface StoredAt {
  /** How new the main process's copy of the storage is: newer than the browser's after the browser has died. */
  storedAt: number;
  /** No other window is open. */
  isOnly: boolean;
  /** Since the application has started: then the windows have come back together, and any of them may be the first. */
  hasLostBrowser: boolean;
}

export interface DesktopSessionBridge {
  /** Synchronous, since the screens depend on it. Without a saved group the session is null. */
  read(): { ok: true; session: DesktopSavedSession | null } | { ok: false };
  /** Null when it is refused. Synchronous, since a window begins with its storage. */
  readStoredAt(): StoredAt | null;
  /** That copy, also while another window is open; null when it is refused. It may be long, and the page waits for it. */
  readStoredRecords(): StoredRecords | null;
  /** Whether the disk has all that was kept until now. The next change takes along what it has refused. */
  keepStoredRecords(changes: StoredRecords): Promise<boolean>;
  sandboxPairingRequired(): Promise<boolean>;
  prepareSandboxPairing(): Promise<void>;
}

export interface ClipboardMedia {
  name: string;
  /** Empty for copied files: their names tell. */
  mimeType: string;
  data: Uint8Array<ArrayBuffer>;
}

/** Content beyond the limits is never an error: reading gives nothing, writing answers false. */
export interface ClipboardBridge {
  readText(): Promise<string>;
  /** For what has no plain text. */
  readHtml(): Promise<string>;
  /** The copied files, else the copied picture. */
  readMedia(): Promise<ClipboardMedia[]>;
  writeText(text: string): Promise<boolean>;
  writePng(dataUrl: string): Promise<boolean>;
  /** Copies a part of this window's page, given in page pixels, as a picture. */
  captureRect(rect: { x: number; y: number; width: number; height: number }): Promise<boolean>;
}

export interface DesktopSettingsBridge {
  readonly deviceName: string;
  /** Erases pins and pairings by starting the application anew. */
  resetApp(): Promise<void>;
  setAlwaysOnTop(enabled: boolean): Promise<boolean>;
}

export interface WindowControlsBridge {
  /** The platform draws the window's buttons. */
  readonly usesNativeOverlay: boolean;
  /** "win32", "darwin", "linux" … */
  readonly platform: string;
  minimize(): Promise<boolean>;
  /** Resolves to whether the window is maximised now. */
  toggleMaximize(): Promise<boolean>;
  close(): Promise<boolean>;
  /** Makes the live-note window this much higher than its base; resolves to the height that was granted. */
  setPanelExtension(height: number): Promise<number>;
}

export interface PinBoardBridge {
  /** For the live-note window alone. */
  open(): Promise<boolean>;
  /** For the pin-board window alone. */
  showLiveNote(): Promise<boolean>;
}

export interface DownloadsBridge {
  /** Asks the user where to save. */
  begin(metadata: {
    name: string;
    byteLength: number;
    sha256: string;
  }): Promise<{ canceled: true } | { canceled: false; id: string }>;
  /** Chunks of at most 64 KiB, each after the answer to the one before. */
  append(id: string, index: number, bytes: Uint8Array): Promise<true>;
  finish(id: string): Promise<{ saved: true }>;
  cancel(id: string): Promise<boolean>;
}

/**
 * The bytes of attachments between a window and the relay of this computer. All that is said about them goes over the
 * connection; sealing the bytes as well takes a hundred times as long.
 */
export interface AttachmentsBridge {
  /** Chunks of an upload that the window has begun, from that one on. */
  append(transferId: string, index: number, bytes: Uint8Array): Promise<AssetUploadAck | AssetTransferError>;
  /** The asset from that chunk on, or how far it has come. Null when only a download over the connection can get it. */
  read(roomCode: string, assetId: string, index: number): Promise<AssetPiece | AssetTransferError | null>;
}

export interface DesktopIdentityBridge {
  /** `legacy` holds what earlier versions kept in window storage; it counts only while there is no identity. */
  getOrCreate(legacy?: { deviceCredential?: unknown; auxiliaryToken?: unknown }): Promise<DesktopIdentity>;
}

export interface CryptoBridge {
  status(): Promise<{ available: boolean; publicKey?: Uint8Array; fingerprint?: Uint8Array }>;
  invoke(operation: string, args?: readonly unknown[]): Promise<unknown>;
}

export interface SecurePeersBridge {
  summary(): Promise<
    { deviceId: string; fingerprintBase64: string; groupEpoch: number; createdAt: number }[]
  >;
  /** How this window reaches the local relay in the room. */
  localProfile(roomCode: string): Promise<SecureReconnectProfile>;
}

interface ChannelRules {
  /** The only window that is served; without it both are. */
  readonly only?: "liveNote" | "pinBoard";
  /** The page stands still until the answer is there. A refused sender gets this value instead of a failure. */
  readonly synchronous?: { readonly refusal: unknown };
}

/** The way of one request to the main process. */
export interface Channel<Request> extends ChannelRules {
  /** Never there: it ties the channel to the arguments and the answer of its request. */
  readonly request?: Request;
}

const channel = <Request>(rules: ChannelRules = {}): Channel<Request> => rules;

/** Every channel there is. Nothing else is answered. */
export const CHANNELS = {
  "nuvrel:get-device-name": channel<() => string>({ synchronous: { refusal: "" } }),
  "nuvrel:get-saved-session": channel<DesktopSessionBridge["read"]>({
    synchronous: { refusal: { ok: false } },
  }),
  "nuvrel:read-stored-at": channel<DesktopSessionBridge["readStoredAt"]>({
    synchronous: { refusal: null },
  }),
  "nuvrel:read-stored-records": channel<DesktopSessionBridge["readStoredRecords"]>({
    synchronous: { refusal: null },
  }),
  "nuvrel:keep-stored-records": channel<DesktopSessionBridge["keepStoredRecords"]>(),
  "nuvrel:sandbox-pairing-status": channel<DesktopSessionBridge["sandboxPairingRequired"]>(),
  "nuvrel:sandbox-pairing-prepare": channel<DesktopSessionBridge["prepareSandboxPairing"]>(),
  "nuvrel:identity-get-or-create": channel<DesktopIdentityBridge["getOrCreate"]>(),
  "nuvrel:crypto-status": channel<CryptoBridge["status"]>(),
  "nuvrel:crypto-invoke": channel<CryptoBridge["invoke"]>(),
  "nuvrel:secure-peer-summary": channel<SecurePeersBridge["summary"]>(),
  "nuvrel:secure-local-profile": channel<SecurePeersBridge["localProfile"]>(),
  "nuvrel:clipboard-read-text": channel<ClipboardBridge["readText"]>(),
  "nuvrel:clipboard-read-html": channel<ClipboardBridge["readHtml"]>(),
  "nuvrel:clipboard-read-media": channel<ClipboardBridge["readMedia"]>(),
  "nuvrel:clipboard-write-text": channel<ClipboardBridge["writeText"]>(),
  "nuvrel:clipboard-write-png": channel<ClipboardBridge["writePng"]>(),
  "nuvrel:clipboard-capture-rect": channel<ClipboardBridge["captureRect"]>(),
  "vantorel:download-begin": channel<DownloadsBridge["begin"]>(),
  "vantorel:download-append": channel<DownloadsBridge["append"]>(),
  "vantorel:download-finish": channel<DownloadsBridge["finish"]>(),
  "vantorel:download-cancel": channel<DownloadsBridge["cancel"]>(),
  "vantorel:attachment-append": channel<AttachmentsBridge["append"]>(),
  "vantorel:attachment-read": channel<AttachmentsBridge["read"]>(),
  "nuvrel:set-always-on-top": channel<DesktopSettingsBridge["setAlwaysOnTop"]>(),
  "nuvrel:reset-app": channel<DesktopSettingsBridge["resetApp"]>(),
  "nuvrel:window-minimize": channel<WindowControlsBridge["minimize"]>(),
  "nuvrel:window-toggle-maximize": channel<WindowControlsBridge["toggleMaximize"]>(),
  "nuvrel:window-close": channel<WindowControlsBridge["close"]>(),
  "nuvrel:open-pin-board": channel<PinBoardBridge["open"]>({ only: "liveNote" }),
  "nuvrel:show-live-note": channel<PinBoardBridge["showLiveNote"]>({ only: "pinBoard" }),
  "nuvrel:set-panel-extension": channel<WindowControlsBridge["setPanelExtension"]>(),
} as const;

export type ChannelName = keyof typeof CHANNELS;
/** The request that a channel carries. */
export type RequestOn<Name extends ChannelName> = NonNullable<(typeof CHANNELS)[Name]["request"]>;

/** A window's door to the main process. */
export interface WindowScope {
  request(channel: ChannelName, ...args: unknown[]): Promise<unknown>;
  requestSync(channel: ChannelName): unknown;
}

/** Above it a clipboard text is neither read nor written; in UTF-16 code units, far above any note. */
export const MAX_CLIPBOARD_TEXT_LENGTH = 1_000_000;
export const MAX_CLIPBOARD_PNG_BYTES = 64 * 1024 * 1024;
export const MAX_CLIPBOARD_IMAGE_EDGE = 16_384; // px; above it browsers can't draw a canvas
export const MAX_CLIPBOARD_IMAGE_PIXELS = 64 * 1024 * 1024; // 256 MiB once decoded
export const PNG_DATA_URL_PREFIX = "data:image/png;base64,";

// The main process has the last word on every limit; these keep senseless requests from being sent at all.
const MAX_CLIPBOARD_PNG_DATA_URL_LENGTH =
  PNG_DATA_URL_PREFIX.length + Math.ceil(MAX_CLIPBOARD_PNG_BYTES / 3) * 4;
const MAX_DOWNLOAD_CHUNK_BYTES = 64 * 1024;
const MAX_DOWNLOAD_ID_LENGTH = 128;
const MAX_LEGACY_CREDENTIAL_LENGTH = 256;
const MAX_LEGACY_TOKEN_LENGTH = 128;

/** The objects that a page finds on its global scope, in the order in which they are published. */
export function createWindowBridge(scope: WindowScope, platform: string): DesktopBridge {
  const request = <Name extends ChannelName>(name: Name, ...args: Parameters<RequestOn<Name>>) =>
    scope.request(name, ...args) as ReturnType<RequestOn<Name>>;
  const requestSync = <Name extends ChannelName>(name: Name) =>
    scope.requestSync(name) as ReturnType<RequestOn<Name>>;
  const deviceName = requestSync("nuvrel:get-device-name") || "Windows PC";

  return {
    nuvrelDesktopSession: {
      read: () => requestSync("nuvrel:get-saved-session"),
      readStoredAt: () => requestSync("nuvrel:read-stored-at"),
      readStoredRecords: () => requestSync("nuvrel:read-stored-records"),
      keepStoredRecords: (changes) => request("nuvrel:keep-stored-records", changes),
      sandboxPairingRequired: () => request("nuvrel:sandbox-pairing-status"),
      prepareSandboxPairing: () =>
        request("nuvrel:sandbox-pairing-prepare").catch(() => {
          throw new Error("Connect could not finish. Existing data was kept. Try again.");
        }),
    },
    nuvrelClipboard: {
      readText: () => request("nuvrel:clipboard-read-text"),
      readHtml: () => request("nuvrel:clipboard-read-html"),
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
    vantorelAttachments: {
      append: (transferId, index, bytes) => request("vantorel:attachment-append", transferId, index, bytes),
      read: (roomCode, assetId, index) => request("vantorel:attachment-read", roomCode, assetId, index),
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
