import type { Attachment, RelayMessage } from "@vantorel/protocol";
import { type DesktopIdentity, loadDesktopIdentity } from "../../bridge/desktopIdentity.js";
import { type LocalSecureProfile, loadLocalSecureProfile } from "../../bridge/localSecureProfile.js";
import { DEPLOYMENT_ENVIRONMENT } from "../../buildSettings.js";
import { type Clock, systemClock } from "../../clock.js";
import type { MediaAccess } from "../../media/mediaAccess.js";
import { windowMedia } from "../../media/windowMedia.js";
import { createRoomRelocation } from "../../relocation/createRoomRelocation.js";
import type { RoomRelocation } from "../../relocation/relocation.js";
import { followDisk, followWindowStorage, openWindowStorage } from "../../storage/keptStorage.js";
import { DOCUMENT_JOURNAL_CHANNEL, MAIN_WINDOW_LOCK, PIN_BOARD_LOCK } from "../../storage/storageKeys.js";
import type { WindowStorage } from "../../storage/windowStorage.js";
import { type OpenRelaySocket, openRelaySocket, type RelaySocket } from "../connection/relaySocket.js";

/** The attachments' side of the connection. */
export interface AttachmentTransfers {
  /** Transfers go over this connection from now on; returns what ends that. */
  registerSecureAttachmentConnection(socket: RelaySocket, code: string, clientId: string): () => void;
  /** Sees every message first and takes those that belong to a transfer; false for all others. */
  routeSecureAssetMessage(message: RelayMessage): boolean;
  /** Gets and gives what is missing here or at the relay, in the background. */
  ensureAttachmentsReplicated(code: string, access: MediaAccess, attachments: readonly Attachment[]): void;
  /** Resolves when all that is being inserted is in its note, and all new attachments outlive the window. */
  finishKeeping(): Promise<void>;
  /** Whether a new attachment is on its way to the relay. */
  readonly isSending: boolean;
}

/** The way from this window to the other one. */
export interface WindowChannel {
  post(message: object): void;
  close(): void;
}

export type WindowName = "main" | "board";

/** Everything outside itself that a session works with. Tests bring their own. */
export interface SessionEnvironment {
  readonly storage: WindowStorage;
  readonly clock: Clock;
  readonly openSocket: OpenRelaySocket;
  readonly attachments: AttachmentTransfers;
  loadIdentity(): Promise<DesktopIdentity>;
  loadProfile(code: string): Promise<LocalSecureProfile>;
  /** Tells which key the other window has changed, or null for many; returns what ends it. */
  followStorage(changed: (key: string | null) => void): () => void;
  /** Tells whether what is stored is on the disk, or only in the memory; returns what ends it. */
  followDisk(changed: (isFull: boolean) => void): () => void;
  /** Null where pages can't talk to each other. */
  joinChannel(receive: (message: unknown) => void): WindowChannel | null;
  /**
   * Calls `granted` once this page alone speaks for that window. While another page does, it gives up, or takes the
   * place of the other, which is `displaced`. Returns what ends it.
   */
  speakAs(
    window: WindowName,
    manner: "try" | "take",
    granted: () => void,
    displaced?: () => void,
  ): () => void;
  readonly animation: {
    /** Milliseconds of the same clock that the frames have. */
    now(): number;
    /** Calls when the window draws its next frame; returns what prevents it. */
    request(draw: (now: number) => void): () => void;
  };
  /** What the relay at that address says about itself, where it does. */
  loadRelayInfo(relayUrl: string, signal: AbortSignal): Promise<unknown>;
  /** The way to another room; without it the window stays where it is. */
  readonly relocation?: RoomRelocation | undefined;
  /** Only where this is a sandbox. */
  readonly sandbox?: { isPairingRequired(): Promise<boolean>; preparePairing(): Promise<void> } | undefined;
  /** Whether an input method holds letters that are in no note yet. */
  isComposing(): boolean;
  /** Loads the window's page anew, for the room that is stored now. */
  reopen(): void;
}

function followCompositions(): () => boolean {
  let place: Node | null = null;
  document.addEventListener("compositionstart", ({ target }) => {
    place = target as Node;
  });
  document.addEventListener("compositionend", () => {
    place = null;
  });
  return () => place?.isConnected === true;
}

/** The page that this runs in. */
export const createWindowEnvironment = (
  attachments: AttachmentTransfers = windowMedia,
): SessionEnvironment => ({
  storage: openWindowStorage(),
  clock: systemClock,
  openSocket: openRelaySocket,
  attachments,
  loadIdentity: () => loadDesktopIdentity(),
  loadProfile: loadLocalSecureProfile,
  followStorage: followWindowStorage,
  followDisk,
  joinChannel(receive) {
    if (typeof BroadcastChannel === "undefined") return null;
    const channel = new BroadcastChannel(DOCUMENT_JOURNAL_CHANNEL);
    channel.addEventListener("message", ({ data }) => receive(data));
    return { post: (message) => channel.postMessage(message), close: () => channel.close() };
  },
  speakAs(window, manner, granted, displaced) {
    const ending = new AbortController();
    const { signal } = ending;
    const ended = new Promise((resolve) => signal.addEventListener("abort", resolve));
    const hold = (lock: Lock | null) => {
      if (!lock || signal.aborted) return;
      granted();
      return ended;
    };
    const options = { try: { ifAvailable: true }, take: { steal: true } }[manner];
    const name = window === "board" ? PIN_BOARD_LOCK : MAIN_WINDOW_LOCK;
    navigator.locks.request(name, options, hold).catch(() => {
      if (!signal.aborted) displaced?.();
    });
    return () => ending.abort();
  },
  animation: {
    now: () => performance.now(),
    request(draw) {
      const frame = requestAnimationFrame(draw);
      return () => cancelAnimationFrame(frame);
    },
  },
  async loadRelayInfo(relayUrl, signal) {
    const address = new URL("/api/info", relayUrl.replace(/^ws/, "http"));
    return (await fetch(address, { signal })).json();
  },
  relocation: createRoomRelocation({
    copy: (media) => windowMedia.copyMediaToCanonicalRoom(media),
    move: (media) => windowMedia.moveMediaToCanonicalRoom(media),
  }),
  sandbox: createSandboxAccess(),
  isComposing: followCompositions(),
  reopen() {
    const address = new URL(location.href);
    address.searchParams.delete("code");
    location.replace(address);
  },
});

function createSandboxAccess(): SessionEnvironment["sandbox"] {
  const bridge = globalThis.nuvrelDesktopSession;
  if (DEPLOYMENT_ENVIRONMENT !== "sandbox" || !bridge) return undefined;
  return {
    isPairingRequired: () => bridge.sandboxPairingRequired(),
    preparePairing: () => bridge.prepareSandboxPairing(),
  };
}
