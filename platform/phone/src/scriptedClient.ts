import {
  type AutoDeletedNote,
  applyPinTombstones,
  type ClientMessage,
  caretAt,
  continueWay,
  createManualDeleteHistoryEntry,
  type LiveDocument,
  listWay,
  type NuvrelNote,
  type RelayMessage,
  type RoomSnapshot,
  restoreAutoDeletedHistory,
  shortenWay,
  type Waypoints,
} from "@vantorel/protocol";

type Outgoing<Message = ClientMessage> = Message extends { code: string }
  ? Omit<Message, "code" | "clientId">
  : never;

/**
 * A client as the relay meets it, be it a window or a phone: shows its own text at once, takes the room's when
 * nothing of its own is under way, and keeps what the relay hasn't confirmed until it is connected again.
 */
export class ScriptedClient {
  history: AutoDeletedNote[] = [];
  #code = "";
  /** Set while it is connected. */
  send: ((message: object) => void) | undefined;
  #inFlight: LiveDocument[] = [];
  #pending: { base: LiveDocument | null; waypoints: Waypoints; document: LiveDocument } | null = null;
  #deletedPinIds = new Set<string>();
  #archives = new Map<string, AutoDeletedNote>();

  constructor(
    readonly clientId: string,
    public document: LiveDocument,
    /** A window may fail to store what it started from; then it sends its document without that. */
    readonly keepsBase: boolean,
  ) {}

  edit(change: (document: LiveDocument) => LiveDocument): void {
    const previous = this.document;
    const document = change(previous);
    if (document === previous) return;
    const kept = new Set(document.pins.map((pin) => pin.id));
    for (const { id } of previous.pins) if (!kept.has(id)) this.#deletedPinIds.add(id);
    this.document = document;
    const { base, waypoints } = this.#pending ?? { base: previous, waypoints: [] };
    this.#pending = {
      base,
      waypoints: base ? continueWay(waypoints, base, previous, document) : [],
      document,
    };
    this.#submit(previous);
  }

  /** Tells the others that someone writes here, at the end of the live note. */
  showCaret(): void {
    const { id: activeNoteId, text } = this.document.live;
    this.#post({ type: "presence:update", isEditing: true, selection: caretAt(text.length), activeNoteId });
  }

  deletePin(pin: NuvrelNote, now: number): void {
    const entry = createManualDeleteHistoryEntry(pin, this.document.defaultColor, now);
    this.#archives.set(entry.id, entry);
    this.#deletedPinIds.add(pin.id);
    this.#post({ type: "history:archive", entry });
    this.edit((document) => ({
      ...document,
      active: document.live,
      pins: document.pins.filter(({ id }) => id !== pin.id),
    }));
  }

  /** Brings a history entry back under a new id, which the relay is asked to use as well. */
  restorePin(historyId: string, restoredNoteId: string, now: number): void {
    const restored = restoreAutoDeletedHistory(this.document, this.history, historyId, restoredNoteId, now);
    if (!restored || !this.send) return;
    this.document = restored.document;
    this.history = restored.autoDeletedNotes;
    this.#post({ type: "history:restore", historyId, restoredNoteId });
  }

  /** Asks for the live pin to be cleared; the relay does so when its time has run out. */
  requestAutoDelete(): void {
    const expectedDeadline = this.document.autoClearDeadline;
    if (expectedDeadline !== null) this.#post({ type: "note:auto-delete", expectedDeadline });
  }

  #post(message: Outgoing): void {
    this.send?.({ code: this.#code, clientId: this.clientId, ...message });
  }

  #submit(baseDocument: LiveDocument | null): void {
    const { document, base } = this.#pending!;
    if (!this.send) return;
    this.#inFlight.push(document);
    const origin = base && baseDocument ? { baseDocument } : ({ unknownBase: true } as const);
    const deletedPinIds = [...this.#deletedPinIds];
    this.#post({ type: "document:update", document, deletedPinIds, ...origin });
  }

  connect(send: (message: object) => void, snapshot: RoomSnapshot): void {
    this.send = send;
    this.#code = snapshot.code;
    this.history = snapshot.autoDeletedNotes;
    this.#remember(snapshot.deletedPinIds);
    const known = [...snapshot.consumedHistoryIds, ...snapshot.autoDeletedNotes.map(({ id }) => id)];
    for (const id of known) this.#archives.delete(id);
    for (const entry of this.#archives.values()) this.#post({ type: "history:archive", entry });
    if (this.#pending && !this.keepsBase) this.#pending.base = null;
    if (this.#pending) this.#submitAgain(snapshot.document);
    else this.document = this.#withoutDeleted(snapshot.document);
  }

  /** Where others have written meanwhile, the relay has to see step by step what was done here. */
  #submitAgain(room: LiveDocument): void {
    const { base: baseDocument, waypoints, document: newest } = this.#pending!;
    const deletedPinIds = [...this.#deletedPinIds];
    const joined = waypoints.filter(({ id }) => !this.#deletedPinIds.has(id));
    if (baseDocument)
      for (const document of listWay(joined, baseDocument, newest, room)) {
        this.#inFlight.push(document);
        this.#post({ type: "document:update", document, baseDocument, deletedPinIds, transient: true });
      }
    this.#submit(baseDocument);
  }

  disconnect(): void {
    this.send = undefined;
    this.#inFlight = [];
  }

  receive(message: RelayMessage): void {
    if (message.type === "error") throw new Error(message.message);
    if (message.type.startsWith("history:"))
      this.history = (message as { autoDeletedNotes: AutoDeletedNote[] }).autoDeletedNotes;
    if (message.type === "history:archived") this.#archives.delete(message.historyId);
    if (message.type === "history:restored") this.#takeRestoredPin(message.document, message.restoredNoteId);
    if (message.type !== "document:updated") return;
    this.#remember(message.deletedPinIds);
    if (message.updatedBy === this.clientId) {
      const submitted = this.#inFlight.shift();
      if (this.#inFlight.length > 0 || this.#pending?.document !== submitted) {
        if (submitted && this.#pending?.base)
          this.#pending.waypoints = shortenWay(this.#pending.waypoints, this.#pending.base, submitted);
        return;
      }
      this.#pending = null;
    } else if (this.#pending) return;
    this.document = this.#withoutDeleted(message.document);
  }

  #takeRestoredPin(document: LiveDocument, restoredNoteId: string): void {
    this.#deletedPinIds.delete(restoredNoteId);
    const restored = document.pins.find(({ id }) => id === restoredNoteId)!;
    if (!this.#pending) this.document = document;
    else if (!this.document.pins.some(({ id }) => id === restoredNoteId))
      this.document = { ...this.document, pins: [...this.document.pins, restored] };
  }

  #remember(deletedPinIds: readonly string[]): void {
    for (const id of deletedPinIds) this.#deletedPinIds.add(id);
  }

  #withoutDeleted(document: LiveDocument): LiveDocument {
    return applyPinTombstones(document, this.#deletedPinIds);
  }
}
