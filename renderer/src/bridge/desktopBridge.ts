import type { SecureReconnectProfile } from "@vantorel/protocol/v2";

/**
 * What the desktop gives to the pages of its windows: nine objects on the global scope, and no other way to the
 * system. A request that the main process refuses fails; its message is for the program, not for the user.
 */
export interface DesktopBridge {
  nuvrelDesktopSession: DesktopSessionBridge;
  nuvrelClipboard: ClipboardBridge;
  nuvrelDesktopSettings: DesktopSettingsBridge;
  nuvrelWindowControls: WindowControlsBridge;
  nuvrelPinBoard: PinBoardBridge;
  vantorelDownloads: DownloadsBridge;
  nuvrelDesktopIdentity: DesktopIdentityBridge;
  nuvrelCrypto: CryptoBridge;
  vantorelSecurePeers: SecurePeersBridge;
}

export interface SavedSession {
  version: 1;
  deviceId: string;
  roomCode: string;
  /** The group has another active member. */
  paired: boolean;
}

export interface DesktopSessionBridge {
  /** Synchronous, since the screens depend on it. Without a saved group the session is null. */
  read(): { ok: true; session: SavedSession | null } | { ok: false };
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

export interface DesktopIdentityBridge {
  /** `legacy` holds what earlier versions kept in window storage; it counts only while there is no identity. */
  getOrCreate(legacy?: {
    deviceCredential?: unknown;
    auxiliaryToken?: unknown;
  }): Promise<{ version: 1; deviceCredential: string; auxiliaryToken: string }>;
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
