/*
 * Models a desktop as two windows with real sessions that share one storage, a lock for each
 * window's name and the records of a main process. Opening a window builds an environment around a
 * storage view of its own and starts a new session in it; closing ends the session and takes the
 * view out of the storage. What one window does reaches the other when a test calls deliverNews. A
 * crash closes both windows and sets the storage back to its disk, while the keeper's records
 * stay.
 */
import type { StoredRecords } from "@vantorel/renderer/bridge/desktopBridge";
import type { LocalSecureProfile } from "@vantorel/renderer/bridge/localSecureProfile";
import { createKeptStorage, type StorageKeeper } from "@vantorel/renderer/storage/keptStorage";
import { createSyncSession, type SyncSession } from "@vantorel/renderer/sync/session/createSyncSession";
import type { SessionEnvironment } from "@vantorel/renderer/sync/session/environment";
import type { ManualClock } from "@vantorel/testing";
import { DesktopStorage, type StorageView } from "./desktopStorage.js";
import type { Link } from "./link.js";
import type { RelayHost } from "./relayHost.js";

const IDENTITY = { version: 1, deviceCredential: "c".repeat(43), auxiliaryToken: "t".repeat(43) } as const;

const NO_ATTACHMENTS: SessionEnvironment["attachments"] = {
  registerSecureAttachmentConnection: () => () => {},
  routeSecureAssetMessage: () => false,
  ensureAttachmentsReplicated() {},
  finishKeeping: async () => {},
  isSending: false,
};

/** A window of the desktop with the real session in it. */
export class DesktopWindow {
  /**
   * Each open() puts a new session here, so read it again after reopening.
   */
  session!: SyncSession;
  /** Taken when it opens. */
  attachments = NO_ATTACHMENTS;
  #view!: StorageView;
  #link: Link | undefined;
  /**
   * Doubles as the mark of an open window: it is set from open() to close().
   */
  #close: (() => void) | undefined;

  constructor(
    readonly desktop: Desktop,
    readonly isBoard: boolean,
  ) {
    this.open();
  }

  get isOpen(): boolean {
    return this.#close !== undefined;
  }

  /**
   * Meant for a closed window, since it overwrites the view and the closer of the session before.
   */
  open(): void {
    const { storage, relay, clock } = this.desktop;
    this.#view = storage.open();
    const environment: SessionEnvironment = {
      storage: createKeptStorage(this.#view, this.desktop.keeper, clock.now),
      clock,
      // The latest link is remembered, so cut() breaks the connection made last.
      openSocket: () => {
        this.#link = relay.connect();
        return this.#link.client;
      },
      attachments: this.attachments,
      loadIdentity: async () => IDENTITY,
      loadProfile: async () => ({}) as LocalSecureProfile,
      followStorage: this.#view.followStorage,
      followDisk: () => () => {},
      joinChannel: this.#view.joinChannel,
      // Looks up request on every call, which lets a test replace it while the window is open. A
      // window can ask for either name, its own or the other's.
      speakAs: (window, ...request) => this.desktop.locks[window].request(...request),
      animation: { now: clock.now, request: (draw) => clock.after(16, () => draw(clock.now())) },
      loadRelayInfo: async () => null,
      isComposing: () => false,
      reopen() {},
    };
    this.session = createSyncSession({ roomCode: "123456", auxiliary: this.isBoard }, environment);
    this.#close = this.session.open();
  }

  /** Its page is gone, at whatever point it was. */
  close(): void {
    // The session ends while its view still belongs to the storage; after that the other window's
    // news no longer queues here.
    this.#close?.();
    this.#close = undefined;
    this.desktop.storage.close(this.#view);
  }

  cut(): void {
    this.#link?.cut();
  }

  /** The editor watches the clock. */
  clearDueNote(): void {
    if (!this.isOpen) return;
    const { autoClearPresentationDeadline, document } = this.session.getState();
    // A deadline that equals the present time is due already. The presentation deadline decides
    // when, but the request names the document's own deadline, which has to exist by then.
    if (autoClearPresentationDeadline !== null && autoClearPresentationDeadline <= this.desktop.clock.now())
      this.session.operations.requestAutoDelete(document.autoClearDeadline!);
  }

  get hasLateNews(): boolean {
    return this.isOpen && this.#view.hasLateNews;
  }

  get hasNews(): boolean {
    return this.isOpen && this.#view.hasNews;
  }

  /** Lets something arrive that the other window did. */
  deliverNews(): void {
    if (this.isOpen) this.#view.deliver();
  }
}

/** Held by one page at a time. */
class PageLock {
  #holder: { displaced?: (() => void) | undefined } | null = null;

  /**
   * With "try", a held lock is left alone: granted is never called and the returned release does
   * nothing. With "take", the new holder is in place and granted before the former one hears of
   * it, and all that happens before the caller has its release function.
   */
  request = (manner: "try" | "take", granted: () => void, displaced?: () => void): (() => void) => {
    const former = this.#holder;
    if (former && manner === "try") return () => {};
    const holder = { displaced };
    this.#holder = holder;
    granted();
    former?.displaced?.();
    return () => {
      // Compares the holder itself: if A held the lock and B took it, a late release by A leaves B
      // in place.
      if (this.#holder === holder) this.#holder = null;
    };
  };
}

/** A computer with its main window and its pin board. */
export class Desktop {
  readonly storage: DesktopStorage;
  readonly locks = { main: new PageLock(), board: new PageLock() };
  #records: StoredRecords = { storedAt: 0, values: {} };
  /** The main process, which outlives the browser. */
  readonly keeper: StorageKeeper = {
    // A window's view joins the storage before its kept storage is made, so isOpen, which asks for
    // more than one view, means here that another window is open too. The first window gets the
    // time, a second one null.
    readStoredAt: () => (this.storage.isOpen ? null : this.#records.storedAt),
    readStoredRecords: () => this.#records,
    keepStoredRecords: async ({ storedAt, values, isWhole }) => {
      // Records that aren't whole are laid over the known ones, and null removes a key: {a: "1",
      // b: "2"} with {b: null, c: "3"} leaves {a: "1", c: "3"}. Whole records replace everything.
      const known = { ...(isWhole ? {} : this.#records.values), ...values };
      const left = Object.entries(known).filter(([, text]) => text !== null);
      // The two windows' records may overtake each other.
      const newest = Math.max(this.#records.storedAt, storedAt);
      this.#records = { storedAt: newest, values: Object.fromEntries(left) };
      return true;
    },
  };
  readonly main: DesktopWindow;
  readonly board: DesktopWindow;

  constructor(
    readonly relay: RelayHost,
    readonly clock: ManualClock,
  ) {
    // The windows open in their constructors and use the storage at once, so it has to exist
    // first.
    this.storage = new DesktopStorage(clock.now);
    this.main = new DesktopWindow(this, false);
    this.board = new DesktopWindow(this, true);
  }

  /** The browser dies with its windows, and what it had yet to write to the disk is gone. */
  crash(): void {
    this.main.close();
    this.board.close();
    // Comes after the closing, because a view copies the shared values when it opens and wouldn't
    // notice that they were set back.
    this.storage.crash();
  }
}
