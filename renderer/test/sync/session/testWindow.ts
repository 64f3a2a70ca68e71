import type { LiveDocument, RoomSnapshot } from "@vantorel/protocol";
import { ManualClock } from "@vantorel/testing/manualClock";
import type { RelaySocket } from "../../../src/sync/connection/relaySocket.js";
import { createSyncSession, type SyncSession } from "../../../src/sync/session/createSyncSession.js";
import type { SyncSessionOptions, SyncSessionState } from "../../../src/sync/session/desktopSyncSession.js";
import type { SessionEnvironment, WindowChannel } from "../../../src/sync/session/environment.js";
import { MemoryStorage } from "../../support/memoryStorage.js";

type Sent = { type: string; document: LiveDocument; [field: string]: unknown };

/** A window with the real session, and its relay played by the test. */
export class TestWindow {
  /**
   * Set by `open`, which the constructor calls; loading the page anew puts another session here,
   * so a reference kept from before is stale.
   */
  session!: SyncSession;
  sent: Sent[] = [];
  sockets = 0;
  /**
   * Draw callbacks that wait for a frame. Nothing here runs them: a test calls them itself.
   */
  frames: ((now: number) => void)[] = [];
  /**
   * One listener for each event type: registering again replaces the earlier one, so events reach
   * the socket that registered last.
   */
  #listeners = new Map<string, (event: never) => void>();
  #isOpen = false;
  /**
   * Does nothing at first, so that the constructor's `open` can call it before there is a session.
   */
  close = () => {};

  constructor(
    readonly options: SyncSessionOptions = {},
    readonly storage = new MemoryStorage(),
    readonly clock = new ManualClock(),
    readonly changes: Partial<SessionEnvironment> = {},
  ) {
    this.open();
  }

  /** Opens its page, or loads that anew. */
  open(): void {
    // The old session ends before the next begins, as both would use the same listeners. Storage
    // and clock stay, so the new one starts with whatever was stored.
    this.close();
    this.session = createSyncSession({ roomCode: "123456", ...this.options }, this.environment);
    this.close = this.session.open();
  }

  /**
   * Builds a new object at each call, but around the same storage, clock, socket state and frames.
   * A session made elsewhere with it can therefore be driven through this window.
   */
  get environment(): SessionEnvironment {
    const { clock, storage } = this;
    return {
      storage,
      clock,
      openSocket: () => this.#openSocket(),
      attachments: {
        registerSecureAttachmentConnection: () => () => {},
        routeSecureAssetMessage: () => false,
        ensureAttachmentsReplicated() {},
        finishKeeping: async () => {},
        isSending: false,
      },
      loadIdentity: async () => ({
        version: 1,
        deviceCredential: "c".repeat(43),
        auxiliaryToken: "t".repeat(43),
      }),
      loadProfile: async () => ({}) as never,
      followStorage: () => () => {},
      followDisk: () => () => {},
      joinChannel: (): WindowChannel => ({ post() {}, close() {} }),
      // Grants within the call itself, or not at all: with `auxiliary` set, any window but "board"
      // waits for good.
      speakAs: (window, _manner, granted) => {
        // Beside a pin board, the main window lives.
        if (window === "board" || !this.options.auxiliary) granted();
        return () => {};
      },
      animation: {
        now: clock.now,
        request: (draw) => {
          this.frames.push(draw);
          return () => this.frames.splice(this.frames.indexOf(draw), 1);
        },
      },
      loadRelayInfo: () => Promise.reject(new Error("426")),
      isComposing: () => false,
      reopen() {},
      ...this.changes,
    };
  }

  #openSocket(): RelaySocket {
    // Counts attempts, so that a test can tell a second connection from the first.
    this.sockets++;
    // An arrow function, because `this` in the getter below would be the returned object, which
    // has no `#isOpen`.
    const isOpen = () => this.#isOpen;
    return {
      get readyState() {
        // Open or closed, read at each access; a new socket counts as closed until `greet`.
        return isOpen() ? 1 : 3;
      },
      send: (text) => void this.sent.push(JSON.parse(text)),
      close: (code = 1000, reason = "") => this.lose(code, reason),
      addEventListener: (type, listener) => void this.#listeners.set(type, listener),
    };
  }

  get state(): SyncSessionState {
    return this.session.getState();
  }

  /** The relay has its first message, and hasn't answered yet. */
  async greet(): Promise<void> {
    // Promises that are already settled run their callbacks before this resolves, so the clock
    // moves only after the session has its identity.
    await new Promise((resolve) => setImmediate(resolve)); // the main process has answered
    this.clock.advance(1500);
    // Without this, `#emit` would find no listener and quietly do nothing.
    if (this.#listeners.size === 0) throw new Error("It doesn't connect.");
    // Set before the event, so that a listener that sends at once finds the socket open.
    this.#isOpen = true;
    this.#emit("open", {});
  }

  /** The relay lets it in. */
  async connect(snapshot: Partial<RoomSnapshot> & { document: LiveDocument }): Promise<void> {
    await this.greet();
    // Drops what the session said while greeting; `sent` then starts with its response to the
    // snapshot.
    this.sent = [];
    this.receive({
      type: "snapshot",
      code: "123456",
      autoClearRemainingMs: null,
      assetToken: "token",
      autoDeletedNotes: [],
      consumedHistoryIds: [],
      deletedPinIds: [],
      peers: [],
      group: this.state.group,
      sandboxPairingRequired: false,
      ...snapshot,
    });
  }

  receive(message: object): void {
    // Goes through JSON as on a real connection, so the session shares no objects with the test,
    // and fields that are undefined disappear.
    this.#emit("message", { data: JSON.stringify(message) });
  }

  /** The relay's document after a change, by default after this window's own. */
  update(document: LiveDocument, changes: object = {}): void {
    // With the session's own id this is the echo of its change; `{ updatedBy: "phone" }` in
    // `changes` makes it somebody else's.
    const updatedBy = this.state.clientId;
    this.receive({
      type: "document:updated",
      document,
      deletedPinIds: [],
      updatedBy,
      autoClearRemainingMs: null,
      ...changes,
    });
  }

  /** The relay answers the pings. */
  answer(): void {
    for (const { type } of this.take("ping")) this.receive({ type: type.replace("ping", "pong") });
  }

  /**
   * Without arguments, the connection breaks off with no closing handshake, which WebSocket
   * reports as 1006. The flag falls before the event, so a `close` from within the listener, or a
   * second call, emits nothing more.
   */
  lose(code = 1006, reason = ""): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.#emit("close", { code, reason });
  }

  #emit(type: string, event: object): void {
    this.#listeners.get(type)?.(event as never);
  }

  /** Messages of that type since the last look. */
  take(type: string): Sent[] {
    const taken = this.sent.filter((message) => message.type === type);
    this.sent = this.sent.filter((message) => message.type !== type);
    return taken;
  }

  /**
   * Makes the same object the live and the active note. The time is the clock's, so two writes
   * without an advance between them carry the same `updatedAt`.
   */
  write(text: string): LiveDocument {
    return this.session.operations.setDocument((document) => {
      const live = { ...document.live, text, updatedAt: this.clock.now() };
      return { ...document, live, active: live };
    });
  }
}
