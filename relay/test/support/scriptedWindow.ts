import {
  type AutoDeletedNote,
  applyPinTombstones,
  type ClientMessage,
  createManualDeleteHistoryEntry,
  EMPTY_NOTE,
  hasNuvrelNoteContent,
  type LiveDocument,
  type NuvrelNote,
  type RelayMessage,
  type RoomSnapshot,
  restoreAutoDeletedHistory,
} from "@vantorel/protocol";

type Outgoing<Message = ClientMessage> = Message extends { code: string }
  ? Omit<Message, "code" | "clientId">
  : never;

/**
 * A window as the relay meets it: shows its own text at once, takes the room's when nothing of its own is under
 * way, and keeps what the relay hasn't confirmed until it is connected again.
 */
export class ScriptedWindow {
  history: AutoDeletedNote[] = [];
  /** Set while it is connected. */
  send: ((message: object) => void) | undefined;
  #inFlight: LiveDocument[] = [];
  #pending: { base: LiveDocument | null; document: LiveDocument } | null = null;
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
    this.#pending = { base: this.#pending ? this.#pending.base : previous, document };
    this.#submit(previous);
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
    this.send?.({ code: "123456", clientId: this.clientId, ...message });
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
    this.history = snapshot.autoDeletedNotes;
    this.#remember(snapshot.deletedPinIds);
    const known = [...snapshot.consumedHistoryIds, ...snapshot.autoDeletedNotes.map(({ id }) => id)];
    for (const id of known) this.#archives.delete(id);
    for (const entry of this.#archives.values()) this.#post({ type: "history:archive", entry });
    if (this.#pending && !this.keepsBase) this.#pending.base = null;
    if (this.#pending) this.#submit(this.#pending.base);
    else this.document = this.#withoutDeleted(snapshot.document);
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
      if (this.#inFlight.length > 0 || this.#pending?.document !== submitted) return;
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

/** Numbers from 0 to 1 that the seed alone decides (Mulberry32). */
export function createRandom(seed: number): () => number {
  let state = seed * 0x9e3779b9;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** Does what people do, at random; each mark that it writes is a character that nobody else writes. */
export class Scribbler {
  readonly marks: string[] = [];
  #savedPins = 0;
  #deletions = 0;

  constructor(
    readonly random: () => number,
    /** A history keeps ten entries: with many deletions text would be lost on purpose. */
    readonly maxDeletions: number,
  ) {}

  pick<Item>(items: readonly Item[]): Item {
    return items[Math.floor(this.random() * items.length)]!;
  }

  /** Writes a mark into the live note or a saved pin, or now and then saves or deletes one. */
  use(window: ScriptedWindow, now: number): void {
    const chance = this.random();
    const { pins } = window.document;
    if (chance < 0.8) window.edit((document) => this.#write(document, now));
    else if (chance < 0.93) window.edit((document) => saveLivePin(document, `n${++this.#savedPins}`, now));
    else if (chance > 0.98 && window.history.length > 0)
      window.restorePin(this.pick(window.history).id, `r${++this.#savedPins}`, now);
    else if (pins.length > 0 && this.#deletions < this.maxDeletions) {
      this.#deletions++;
      window.deletePin(this.pick(pins), now);
    }
  }

  #write(document: LiveDocument, now: number): LiveDocument {
    const mark = String.fromCharCode(0x4e00 + this.marks.length);
    this.marks.push(mark);
    const { id, text } = this.pick([document.live, document.live, ...document.pins]);
    const place = Math.floor(this.random() * (text.length + 1));
    const edit = (note: NuvrelNote) =>
      note.id === id
        ? { ...note, text: text.slice(0, place) + mark + text.slice(place), updatedAt: now }
        : note;
    const live = edit(document.live);
    const autoClearDeadline = document.autoClearSeconds && live !== document.live ? now + 20_000 : null;
    return { ...document, live, active: live, pins: document.pins.map(edit), autoClearDeadline };
  }

  /** The marks that none of these notes holds. */
  findLost(document: LiveDocument, history: readonly AutoDeletedNote[]): string[] {
    const texts = [document.live, ...document.pins, ...history.map(({ note }) => note)].map(
      ({ text }) => text,
    );
    return this.marks.filter((mark) => !texts.some((text) => text.includes(mark)));
  }

  /** The marks that one note holds twice. */
  findDoubled({ live, pins }: LiveDocument): string[] {
    return this.marks.filter((mark) => [live, ...pins].some(({ text }) => text.split(mark).length > 2));
  }
}

function saveLivePin(document: LiveDocument, id: string, now: number): LiveDocument {
  if (!hasNuvrelNoteContent(document.live)) return document;
  const live = { ...EMPTY_NOTE(now), id };
  return {
    ...document,
    live,
    active: live,
    pins: [...document.pins, document.live],
    autoClearDeadline: null,
  };
}
