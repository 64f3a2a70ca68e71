import {
  type AutoDeletedNote,
  composeRenames,
  EMPTY_DOCUMENT,
  type LiveDocument,
  MAX_SYNC_PINS,
  mergeAutoDeletedNotes,
  type NuvrelNote,
  restoreAutoDeletedHistory,
} from "@vantorel/protocol";
import type { BoardHost } from "../../../src/screens/board/state/boardState.js";
import {
  createDeletionEntries,
  listHistory,
  openHistory,
  returnEntries,
} from "../../../src/sync/history/historyState.js";

/** What a session gives to the board, over a document that only the test shares. */
export class TestRoom {
  document: LiveDocument;
  history: readonly AutoDeletedNote[] = [];
  renamedNotes: ReadonlyMap<string, string> = new Map();
  /** Refuses every change, as a session does with one that is too large or can't be kept. */
  isFull = false;
  /** The history alone takes nothing more. */
  isHistoryFull = false;
  /** Called after each change, also those that the board makes. */
  changed = () => {};

  constructor(pins: NuvrelNote[] = []) {
    this.document = { ...EMPTY_DOCUMENT(), pins };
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
        const entries = createDeletionEntries(notes, this.document.defaultColor, Date.now());
        this.#show(this.document, mergeAutoDeletedNotes(this.history, entries));
        return entries;
      },
      returnToHistory: (entries) => {
        const none = { archives: [], deletes: [] };
        this.#show(this.document, listHistory(returnEntries(openHistory(none, none, this.history), entries)));
      },
      restoreAutoDeletedNote: (id, updatedAt) => {
        const newId = `restored-${id}`;
        const restored = restoreAutoDeletedHistory(this.document, this.history, id, newId, updatedAt);
        if (restored) this.#show(restored.document, restored.autoDeletedNotes);
        return restored?.restoredNote ?? null;
      },
      deleteAutoDeletedNote: (id) =>
        this.#show(
          this.document,
          this.history.filter((entry) => entry.id !== id),
        ),
    };
  }

  /** The room's group has become part of another one. */
  rename(pinId: string, newId: string): void {
    this.renamedNotes = composeRenames(this.renamedNotes, new Map([[pinId, newId]]));
    const pins = this.document.pins.map((pin) => (pin.id === pinId ? { ...pin, id: newId } : pin));
    this.#show({ ...this.document, pins });
  }

  #show(document: LiveDocument, history = this.history): void {
    this.document = document;
    this.history = history;
    this.changed();
  }
}
