/*
 * Plays random histories of writing, reloading and moving a desktop between three rooms, and
 * checks that no written text gets lost. One store lies under both windows: each window reads and
 * writes its journal through a page object of its own, and the relocation code works on the store
 * directly. A seeded generator picks the actions, and some of them get only a few storage writes
 * before they are cut off. At the end the test finishes the cleanup, folds the board's journal
 * into the main one and counts each text there.
 */
import type { LiveDocument, NuvrelNote } from "@vantorel/protocol";
import { expect, it } from "vitest";
import { parseRoomRelocationCleanup } from "../../src/relocation/cleanupMarker.js";
import { createRoomRelocation } from "../../src/relocation/createRoomRelocation.js";
import { createBaselessJournal, foldJournals } from "../../src/relocation/relocatedJournals.js";
import { standaloneRoom } from "../../src/relocation/standaloneRoom.js";
import { journalDocument } from "../../src/storage/documentJournal.js";
import { readDocumentJournal, writeDocumentJournal } from "../../src/storage/journalRecord.js";
import { createLocalPairingGroup } from "../../src/storage/pairingGroupStore.js";
import {
  DEVICE_ID_KEY,
  DOCUMENT_PINS_PREFIX,
  documentJournalKey,
  PAIRING_CODE_KEY,
  PIN_BOARD_CLIENT_ID_KEY,
  ROOM_RELOCATION_CLEANUP_KEY,
} from "../../src/storage/storageKeys.js";
import type { WindowStorage } from "../../src/storage/windowStorage.js";
import type { MemoryStorage } from "../support/memoryStorage.js";
import { MortalStorage } from "../support/mortalStorage.js";
import { documentOf, note } from "../support/notes.js";

const MAIN = "desktop-main";
const BOARD = "desktop-board";
const ROOMS = ["111111", "222222", "333333"];

/** The store as one page sees it: what a page knows about the store ends with the page. */
const openPage = (storage: MemoryStorage): WindowStorage => ({
  // A getter asks the store at each access. A plain property would keep the count from the moment
  // the page was opened.
  get length() {
    return storage.length;
  },
  key: (index) => storage.key(index),
  getItem: (key) => storage.getItem(key),
  setItem: (key, text) => storage.setItem(key, text),
  removeItem: (key) => storage.removeItem(key),
});

/** Two windows of one desktop. The pin board may go on in a room that the main window has left. */
class Desktop {
  readonly storage = new MortalStorage();
  /**
   * Both pages pass their calls on to the same store, so a write through one is seen through the
   * other. Field initializers run in order, so the store has to be declared above this line.
   */
  #pages = { [MAIN]: openPage(this.storage), [BOARD]: openPage(this.storage) };
  /**
   * Its size also numbers the next text and gives the next `updatedAt`, so entries may only be
   * added.
   */
  readonly texts = new Set<string>();
  /**
   * The room that the board writes in. After a move it lags behind `room` until the board is
   * reopened.
   */
  boardRoom = ROOMS[0]!;
  boardDocument = documentOf(note("live"));
  /** What the board's page began with. */
  boardBase = this.boardDocument;
  readonly #random: (below: number) => number;
  readonly #relocation = createRoomRelocation({ copy: async () => {}, move: async () => {} });

  constructor(random: (below: number) => number) {
    this.#random = random;
    this.storage.setItem(PAIRING_CODE_KEY, ROOMS[0]!);
    this.storage.setItem(DEVICE_ID_KEY, MAIN);
    this.storage.setItem(PIN_BOARD_CLIENT_ID_KEY, BOARD);
    this.#store(MAIN, this.room, this.boardDocument);
  }

  /**
   * Read from the store at each use, because a move changes the code there and the main window has
   * to follow it.
   */
  get room(): string {
    return this.storage.getItem(PAIRING_CODE_KEY)!;
  }
  get document(): LiveDocument {
    return journalDocument(readDocumentJournal(openPage(this.storage), documentJournalKey(this.room, MAIN))!);
  }

  #store(
    clientId: typeof MAIN | typeof BOARD,
    room: string,
    document: LiveDocument,
    baseDocument?: LiveDocument,
  ): void {
    const key = documentJournalKey(room, clientId);
    const page = this.#pages[clientId];
    // The write replaces the whole record, so the ids of deleted pins are carried over from the
    // journal that is there. Without a journal the list starts empty.
    const deletedPinIds = readDocumentJournal(page, key)?.deletedPinIds ?? [];
    const journal = createBaselessJournal(document, deletedPinIds);
    // With a base the outbox shows what the board itself has added, which a later fold needs to
    // tell new words from old ones. The main window passes none and keeps the outbox of the
    // baseless journal.
    const outbox = baseDocument ? { baseDocument, document } : journal.outbox;
    expect(writeDocumentJournal(page, key, { ...journal, outbox })).toBe(true);
  }

  /** In the live note or a new pin. */
  #write(document: LiveDocument): LiveDocument {
    // Texts run "<0>", "<1>" and so on. The brackets keep the count at the end exact: "1" would
    // also be found in "10", but "<1>" isn't found in "<10>".
    const text = `<${this.texts.size}>`;
    this.texts.add(text);
    const add = (old: NuvrelNote) => ({ ...old, text: old.text + text, updatedAt: this.texts.size });
    if (this.#random(2) === 0) return { ...document, pins: [...document.pins, add(note(`pin-${text}`))] };
    const live = add(document.live);
    // The live note is the active one too, so both fields get the same new object; otherwise
    // `active` would keep the old text.
    return { ...document, live, active: live };
  }

  writeInMain(): void {
    this.#store(MAIN, this.room, this.#write(this.document));
  }

  writeOnBoard(): void {
    this.boardDocument = this.#write(this.boardDocument);
    // The base stays the document that the page began with, however often the board writes, so the
    // outbox covers all its changes since then and not just the last one.
    this.#store(BOARD, this.boardRoom, this.boardDocument, this.boardBase);
  }

  /** The board's page is loaded anew, and the main window takes what waits in the same room. */
  reopenBoard(): void {
    this.boardRoom = this.room;
    this.#pages[BOARD] = openPage(this.storage);
    const key = documentJournalKey(this.room, BOARD);
    const main = readDocumentJournal(openPage(this.storage), documentJournalKey(this.room, MAIN));
    const board = readDocumentJournal(openPage(this.storage), key);
    // Only the board's record in the present room is folded here; what it left in an old room is
    // up to the cleanup. The callback fails the test if a note finds no place on the board.
    const joined = foldJournals(main, [board], () => expect.unreachable());
    this.#store(MAIN, this.room, journalDocument(joined!));
    // The joined journal is stored before the board's record goes, so the board's words are in the
    // store at each moment.
    this.storage.removeItem(key);
    this.boardBase = this.document;
    this.boardDocument = this.boardBase;
  }

  async move(lifetime?: number): Promise<void> {
    const { storage, room: previousCode } = this;
    const marker = parseRoomRelocationCleanup(storage.getItem(ROOM_RELOCATION_CLEANUP_KEY));
    // The group stays where it is when a move there was cut off.
    const canonicalCode =
      marker?.previousCode === previousCode
        ? marker.canonicalCode
        : ROOMS.filter((code) => code !== previousCode)[this.#random(2)]!;
    // An earlier move has to be cleaned up before the next one starts. Where that fails, this
    // action ends without moving.
    if (!(await this.tidyUp())) return;
    const group = createLocalPairingGroup(MAIN, "Desk", "desktop", 1);
    const request = {
      previousCode,
      clientId: MAIN,
      deviceId: MAIN,
      relatedClientIds: [BOARD],
      group,
      history: [],
    };
    await this.#live(
      () => this.#relocation.relocateDesktopRoom(storage, { ...request, canonicalCode }),
      lifetime,
    );
  }

  /** The board hears of a move late, but before the old room is looked at for the last time. */
  async step(lifetime?: number): Promise<void> {
    const marker = parseRoomRelocationCleanup(this.storage.getItem(ROOM_RELOCATION_CLEANUP_KEY));
    if (marker?.cleanupPrepared && this.boardRoom !== this.room) {
      // Half of the time the board writes once more in the old room after the move, so the cleanup
      // has a late text to bring over.
      if (this.#random(2) === 0) this.writeOnBoard();
      this.reopenBoard();
    }
    await this.#live(() => this.#relocation.runRoomRelocationCleanupStep(this.storage, this.room), lifetime);
  }

  async tidyUp(): Promise<boolean> {
    await this.step();
    // The board has to be in the present room before the cleanup is awaited. A write of its own to
    // the old room after the last look there would be lost.
    if (this.boardRoom !== this.room) this.reopenBoard();
    return this.#live(() => this.#relocation.awaitRoomRelocationCleanup(this.storage, this.room));
  }

  /** Does the work with so many writes, and begins anew. */
  async #live<Result>(work: () => Promise<Result>, lifetime = Number.POSITIVE_INFINITY): Promise<Result> {
    this.storage.writesLeft = lifetime;
    const result = await work();
    this.#pages[MAIN] = openPage(this.storage);
    this.storage.writesLeft = Number.POSITIVE_INFINITY;
    // The limit on writes is lifted before this call, so only the work itself can be cut off.
    standaloneRoom.finishStandaloneRelocationCode(this.storage, MAIN, this.room);
    return result;
  }
}

/**
 * The seed is carried from call to call. `>>> 0` keeps it an unsigned 32-bit number, so the
 * quotient is below 1 and the result lies between 0 and `below - 1`. The same seed repeats the
 * same history, which is why the failure messages name it.
 */
const createRandom = (seed: number) => (below: number) => {
  seed = (Math.imul(seed, 1_664_525) + 1_013_904_223) >>> 0;
  return Math.floor((seed / 2 ** 32) * below);
};

it.each([
  { kills: "moves", most: 1 },
  // Cut off between the joined text and the note that it is joined, a step joins it again: rather twice than never.
  { kills: "moves and steps", most: Number.POSITIVE_INFINITY },
])("has every text after any late changes from the old room and kills of $kills", async ({ most }) => {
  for (let seed = 1; seed <= 150; seed++) {
    const random = createRandom(seed);
    const desktop = new Desktop(random);
    // Actions are functions, so their random numbers are drawn when they run. `random(16)` allows
    // 0 to 15 writes; in the first case steps get undefined and so run without a limit.
    const actions = [
      () => desktop.writeInMain(),
      () => desktop.writeOnBoard(),
      () => desktop.reopenBoard(),
      () => desktop.move(),
      () => desktop.step(),
      () => desktop.move(random(16)),
      () => desktop.step(most > 1 ? random(16) : undefined),
    ];
    for (let count = 0; count < 25; count++) await actions[random(actions.length)]!();
    expect(await desktop.tidyUp(), `seed ${seed}`).toBe(true);
    desktop.reopenBoard();
    const { live, pins } = desktop.document;
    const written = [live, ...pins].map(({ text }) => text).join("");
    // Splitting gives one piece more than there are matches: "<1><3><3>" split at "<3>" has three
    // pieces, so the text occurs twice.
    const counts = [...desktop.texts].map((text) => [text, written.split(text).length - 1] as const);
    const wrong = counts.filter(([, count]) => count < 1 || count > most);
    expect(wrong, `seed ${seed}`).toEqual([]);
    // A move that was cut off goes on with what it has brought to the other room.
    if (desktop.storage.has(ROOM_RELOCATION_CLEANUP_KEY)) continue;
    // Once the marker is gone the cleanup is over, and each record left under this prefix has to
    // name the present room.
    const stored = [...desktop.storage.keys()].filter((key) => key.startsWith(DOCUMENT_PINS_PREFIX));
    expect(
      stored.filter((key) => !key.includes(desktop.room)),
      `seed ${seed}`,
    ).toEqual([]);
  }
});
