/*
 * Plays a relay and three windows against each other in one thread, with arrays in place of a
 * network. An edit changes the window's own document and queues a message in sent; the relay
 * merges it through reduceDocumentUpdate and puts the result into the inbox of everyone online.
 * The test loop decides when a queue moves, so messages meet in random orders. At the end everyone
 * reconnects, the queues run dry, and all documents must be equal and hold every mark, the history
 * included.
 */
import {
  applyPinTombstones,
  type DocumentUpdateMessage,
  EMPTY_NOTE,
  expireAutoClear,
  hasNuvrelNoteContent,
  isValidLiveDocument,
  type LiveDocument,
  type NuvrelNote,
  rememberDocumentVersion,
  replaceRoomHistory,
} from "@vantorel/protocol";
import { expect, test } from "vitest";
import { archiveEntry } from "../../src/autoDelete/expiry.js";
import { reduceDocumentUpdate } from "../../src/messages/reduceDocumentUpdate.js";
import { createRoom } from "../../src/rooms/createRoom.js";

/** A failure names its seed. */
const SEEDS = Array.from({ length: 1000 }, (_, seed) => seed);
const STEPS = 120;
/** A history keeps ten entries, so more clearings than that would lose text on purpose. */
const MAX_CLEARINGS = 8;

/** Mulberry32. */
function createRandom(seed: number): () => number {
  let state = seed * 0x9e3779b9;
  return () => {
    // The "| 0" wraps the sum to 32 bits, so the state can't grow until additions lose precision.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    // The unsigned shift and the division give a value from 0 up to but not including 1. Index
    // calculations such as the one in pick rely on that, since a 1 would point past the end.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** What the relay sends to everybody after a change. */
interface Update {
  document: LiveDocument;
  deletedPinIds: string[];
  /**
   * A client id, or "relay" after a clearing. No window has that id, so none mistakes a clearing
   * for the answer to its own message.
   */
  updatedBy: string;
}

/** The room, and the relay's part in what happens to it. */
class Relay {
  readonly room = createRoom("123456", [], 1);
  /**
   * What each client submitted last, passed to the reducer with its next message. A disconnect
   * deletes the entry, so the first message after a reconnect is reduced without it.
   */
  readonly lastSubmitted = new Map<string, LiveDocument>();
  clients: Client[] = [];
  /**
   * A counter instead of real time. The edits draw from it as well, so time stamps follow the
   * order of events.
   */
  now = 1;

  receive(message: DocumentUpdateMessage): void {
    const known = this.lastSubmitted.get(message.clientId);
    const update = reduceDocumentUpdate(this.room, message, known, this.now++);
    // Every message here is meant to be acceptable, so a refusal ends the test instead of being
    // answered.
    if ("refusal" in update) throw new Error(update.refusal);
    const { recovered, submitted, document, deletedPinIds, protectedRestoredPins } = update;
    // The room must hold the new document before rememberDocumentVersion, which is handed nothing
    // but the room.
    Object.assign(this.room, { document, deletedPinIds, protectedRestoredPins });
    this.lastSubmitted.set(message.clientId, submitted);
    rememberDocumentVersion(this.room);
    // A note that the update brought back from the history leaves it again, otherwise it would
    // exist in both places.
    if (recovered)
      replaceRoomHistory(
        this.room,
        this.room.autoDeletedNotes.filter((entry) => entry !== recovered),
        [recovered.id],
      );
    // The sender is told too: its count of messages under way goes down only through this echo.
    this.tell(message.clientId);
  }

  clearLivePin(): void {
    const { document } = this.room;
    const deadline = document.autoClearDeadline;
    if (deadline === null) return;
    // Jumps just past the deadline instead of waiting. With now at 50 and a deadline of 20040 the
    // clock goes to 20041; if the deadline has already passed, it moves on by one.
    this.now = Math.max(this.now, deadline) + 1;
    const expiry = expireAutoClear(document, deadline, this.now);
    if (!expiry) return;
    if (expiry.historyEntry) archiveEntry(this.room, expiry.historyEntry);
    this.room.document = { ...expiry.document, version: document.version + 1 };
    rememberDocumentVersion(this.room);
    this.tell("relay");
  }

  tell(updatedBy: string): void {
    const { document, deletedPinIds } = this.room;
    // Windows that are offline get nothing and catch up in connect. The ids are copied so that a
    // waiting update keeps the list as it was when it was sent.
    for (const client of this.clients)
      if (client.isOnline) client.inbox.push({ document, deletedPinIds: [...deletedPinIds], updatedBy });
  }
}

/** A window: it shows its own text at once and takes the room's when nothing of its own is under way. */
class Client {
  document: LiveDocument;
  isOnline = true;
  readonly inbox: Update[] = [];
  readonly sent: DocumentUpdateMessage[] = [];
  /**
   * Messages submitted whose echo hasn't come back yet.
   */
  #underWay = 0;
  /**
   * The document as it was before the first edit that isn't settled yet, or null when there is
   * none.
   */
  #base: LiveDocument | null = null;
  /**
   * Only ever grows, also across disconnects, and goes out with each message.
   */
  #deletedPinIds = new Set<string>();

  constructor(
    readonly id: string,
    readonly relay: Relay,
  ) {
    this.document = relay.room.document;
  }

  edit(change: (document: LiveDocument) => LiveDocument): void {
    // Only the first edit sets the base. Later ones keep it, so each message describes everything
    // written since then and a lost one is covered by the next.
    this.#base ??= this.document;
    this.document = change(this.document);
    // Offline, the edit stays in the document and connect submits it.
    if (this.isOnline) this.#submit();
  }

  #submit(): void {
    const base = this.#base!;
    this.#underWay++;
    this.sent.push({
      type: "document:update",
      code: "123456",
      clientId: this.id,
      document: structuredClone(this.document),
      baseDocument: structuredClone(base),
      deletedPinIds: [...this.#deletedPinIds],
    });
  }

  receive({ document, deletedPinIds, updatedBy }: Update): void {
    for (const id of deletedPinIds) this.#deletedPinIds.add(id);
    if (updatedBy === this.id) this.#underWay--;
    // While an answer is outstanding, other updates are skipped, since taking them would wipe the
    // window's own text from view. With two messages sent, the first echo lowers the count to 1
    // and is skipped; the second makes it 0 and its document, which contains the earlier changes
    // too, is taken.
    if (this.#underWay > 0) return;
    this.document = document;
    this.#base = null;
  }

  /**
   * Drops what was travelling in both directions, but keeps the document and its base. The window
   * can't know whether the relay got its last message, so it sends that text again on connecting.
   */
  disconnect(): void {
    this.isOnline = false;
    this.inbox.length = 0;
    this.sent.length = 0;
    this.#underWay = 0;
    this.relay.lastSubmitted.delete(this.id);
  }

  connect(): void {
    this.isOnline = true;
    for (const id of this.relay.room.deletedPinIds) this.#deletedPinIds.add(id);
    // With unsettled edits the window submits them and waits for the echo. Without any it takes
    // the room's document at once, minus the pins it knows to be deleted.
    if (this.#base) this.#submit();
    else this.document = applyPinTombstones(this.relay.room.document, this.#deletedPinIds);
  }
}

/** Writes a mark, one character that nobody else writes, into the live note or a saved pin. */
function write(document: LiveDocument, mark: string, choice: number, now: number): LiveDocument {
  // The live note is listed twice to be hit more often. With one pin there are three entries, and
  // a choice of 0.5 picks index 1, the live note.
  const notes = [document.live, document.live, ...document.pins];
  const { id, text } = notes[Math.floor(choice * notes.length)]!;
  // The same choice also gives the place. Multiplying spreads it, and the "+ 1" allows the end of
  // the text: 0.5 gives 3959, which for a text of length 2 leaves 2 after the modulo, behind the
  // last character.
  const place = Math.floor(choice * 7919) % (text.length + 1);
  const edit = (note: NuvrelNote) =>
    note.id === id
      ? { ...note, text: text.slice(0, place) + mark + text.slice(place), updatedAt: now }
      : note;
  const live = edit(document.live);
  // The inner edit returns an untouched note as the same object, so comparing references tells
  // whether the live note was written in. Only then is a deadline set; a mark in a pin sets it to
  // null.
  const autoClearDeadline = document.autoClearSeconds && live !== document.live ? now + 20_000 : null;
  return { ...document, live, active: live, pins: document.pins.map(edit), autoClearDeadline };
}

function saveLivePin(document: LiveDocument, id: string, now: number): LiveDocument {
  if (!hasNuvrelNoteContent(document.live)) return document;
  // The old live note moves to the pins under its own id, so the fresh one needs an id of its own.
  const live = { ...EMPTY_NOTE(now), id };
  return {
    ...document,
    live,
    active: live,
    pins: [...document.pins, document.live],
    autoClearDeadline: null,
  };
}

test("whatever meets whatever, all end with one document and nothing written is lost", () => {
  for (const seed of SEEDS) {
    const random = createRandom(seed);
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
    const relay = new Relay();
    // Odd seeds run with automatic clearing. Even ones never get a deadline, so there clearLivePin
    // returns at once.
    relay.room.document = { ...relay.room.document, autoClearSeconds: seed % 2 ? 15 : 0 };
    relay.clients = ["a", "b", "c"].map((id) => new Client(id, relay));
    const marks: string[] = [];
    let clearings = 0;

    for (let step = 0; step < STEPS; step++) {
      const client = pick(relay.clients);
      const chance = random();
      // The bands fall through: a 0.5 with nothing in sent tries the inbox, and with that empty
      // too it goes on to a clearing. From 0.93 to 0.96 nothing happens.
      if (chance < 0.3) {
        // One character per step, so a mark is found again by a plain search wherever merging has
        // put it.
        const mark = String.fromCharCode(0x4e00 + step);
        marks.push(mark);
        client.edit((document) => write(document, mark, random(), relay.now++));
      } else if (chance < 0.36) client.edit((document) => saveLivePin(document, `n${step}`, relay.now++));
      else if (chance < 0.62 && client.sent.length > 0) relay.receive(client.sent.shift()!);
      else if (chance < 0.9 && client.inbox.length > 0) client.receive(client.inbox.shift()!);
      else if (chance < 0.93 && clearings++ < MAX_CLEARINGS) relay.clearLivePin();
      else if (chance > 0.96) client.isOnline ? client.disconnect() : client.connect();
    }
    for (const client of relay.clients) if (!client.isOnline) client.connect();
    // Ends because receiving never submits anything: each pass takes messages out of sent, and
    // only the relay's answers come in.
    while (relay.clients.some((client) => client.sent.length + client.inbox.length > 0))
      for (const client of relay.clients) {
        if (client.sent.length > 0) relay.receive(client.sent.shift()!);
        while (client.inbox.length > 0) client.receive(client.inbox.shift()!);
      }

    const { document, autoDeletedNotes } = relay.room;
    expect(isValidLiveDocument(document), `seed ${seed}`).toBe(true);
    for (const client of relay.clients) expect(client.document, `seed ${seed}`).toEqual(document);
    // A cleared note counts as kept as long as the history has it.
    const kept = [document.live, ...document.pins, ...autoDeletedNotes.map(({ note }) => note)];
    const lost = marks.filter((mark) => !kept.some((note) => note.text.includes(mark)));
    expect(lost, `seed ${seed}`).toEqual([]);
  }
});
