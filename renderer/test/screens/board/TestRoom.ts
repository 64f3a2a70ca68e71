import {
  type AutoDeletedNote,
  composeRenames,
  EMPTY_DOCUMENT,
  type LiveDocument,
  MAX_SYNC_PINS,
  type NuvrelNote,
  restoreAutoDeletedHistory,
} from "@vantorel/protocol";
import type { BoardHost } from "../../../src/screens/board/state/boardState.js";
import {
  archiveEntries,
  createDeletionEntries,
  deleteEntry,
  type HistoryState,
  listHistory,
  openHistory,
  returnEntries,
} from "../../../src/sync/history/historyState.js";

const NO_COMMANDS = { archives: [], deletes: [] };

/** What a session gives to the board, over a document that only the test shares. */
export class TestRoom {
  document: LiveDocument;
  #history = openHistory(NO_COMMANDS, NO_COMMANDS);
  renamedNotes: ReadonlyMap<string, string> = new Map();
  /** Refuses every change, as a session does with one that is too large or can't be kept. */
  isFull = false;
  /** The history alone takes nothing more. */
  isHistoryFull = false;
  /** Called after each change, also those that the board makes. */
  changed = () => {};

  constructor(
    pins: NuvrelNote[] = [],
    readonly now = Date.now,
  ) {
    this.document = { ...EMPTY_DOCUMENT(), pins };
  }

  get history(): readonly AutoDeletedNote[] {
    return listHistory(this.#history);
  }

  /** As it comes from the relay. */
  set history(entries: readonly AutoDeletedNote[]) {
    this.#history = openHistory(NO_COMMANDS, NO_COMMANDS, entries);
  }

  /** A new object for each state, as a screen gets it. */
  get host(): BoardHost {
    const { document, history, renamedNotes } = this;
    return {
      code: "123456",
      document,
      renamedNotes,
      autoDeletedNotes: history,
      groupId: "group",
      isSynchronized: true,
      primaryJournalArrivalRevision: 0,
      setDocument: (change) => {
        const next = change(this.document, this.renamedNotes);
        if (!this.isFull && next.pins.length <= MAX_SYNC_PINS) this.#show(next);
        return this.document;
      },
      archiveDeletedNotes: (notes) => {
        if (this.isFull || this.isHistoryFull) return null;
        const entries = createDeletionEntries(notes, this.document.defaultColor, this.now());
        this.#show(this.document, archiveEntries(this.#history, entries));
        return entries;
      },
      returnToHistory: (entries) => this.#show(this.document, returnEntries(this.#history, entries)),
      restoreAutoDeletedNote: (id, updatedAt) => {
        const newId = `restored-${id}`;
        const restored = restoreAutoDeletedHistory(this.document, this.history, id, newId, updatedAt);
        if (restored) this.#show(restored.document, deleteEntry(this.#history, id));
        return restored?.restoredNote ?? null;
      },
      deleteAutoDeletedNote: (id) => this.#show(this.document, deleteEntry(this.#history, id)),
    };
  }

  /** The room's group has become part of another one. */
  rename(pinId: string, newId: string): void {
    this.renamedNotes = composeRenames(this.renamedNotes, new Map([[pinId, newId]]));
    const pins = this.document.pins.map((pin) => (pin.id === pinId ? { ...pin, id: newId } : pin));
    this.#show({ ...this.document, pins });
  }

  #show(document: LiveDocument, history: HistoryState = this.#history): void {
    this.document = document;
    this.#history = history;
    this.changed();
  }
}
