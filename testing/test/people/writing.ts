import {
  type AutoDeletedNote,
  EMPTY_NOTE,
  hasNuvrelNoteContent,
  type LiveDocument,
  type NuvrelNote,
} from "@vantorel/protocol";
import type { SyncSession } from "@vantorel/renderer/sync/session/createSyncSession";
import { pick, type Random } from "@vantorel/testing";

/** What people do, in a window or on a phone. */
export interface Author {
  readonly document: LiveDocument;
  readonly history: readonly AutoDeletedNote[];
  edit(change: (document: LiveDocument) => LiveDocument): unknown;
  deletePin(pin: NuvrelNote, now: number): void;
  restorePin(historyId: string, noteId: string, now: number): void;
}

const computeDeadline = ({ autoClearSeconds }: LiveDocument, now: number): number | null =>
  autoClearSeconds ? now + 5000 + autoClearSeconds * 1000 : null;

export const createWindowAuthor = ({ operations, getState }: SyncSession): Author => ({
  get document() {
    return getState().document;
  },
  get history() {
    return getState().autoDeletedNotes;
  },
  edit: operations.setDocument,
  deletePin(pin) {
    operations.archiveDeletedNotes([pin]);
    operations.setDocument((document) => ({
      ...document,
      active: document.live,
      pins: document.pins.filter(({ id }) => id !== pin.id),
    }));
  },
  /** As from the history, or as an undo does, which leaves the pin as old as it was. */
  restorePin(historyId, _noteId, now) {
    const entry = getState().autoDeletedNotes.find(({ id }) => id === historyId);
    operations.restoreAutoDeletedNote(historyId, now % 2 === 0 ? entry?.note.updatedAt : now);
  },
});

/** Korean syllables: they make words as other letters do, and nothing else in these tests has them. */
const markOf = (index: number) => String.fromCharCode(0xac00 + index);

/** Writes characters that nobody else writes, so that each can be looked for at the end. */
export class Marks {
  /** What a power cut has taken before any sync: these may be lost. */
  readonly lastMoments = new Set<string>();
  /** What somebody has deleted who had it before him: the history may have forgotten it. */
  readonly #deleted = new Set<string>();
  #count = 0;

  constructor(readonly random: Random) {}

  writeInLiveNote(author: Author, now: number): void {
    const insert = this.#createInsertion(now);
    author.edit((document) => {
      const live = insert(document.live);
      return { ...document, live, active: live, autoClearDeadline: computeDeadline(document, now) };
    });
  }

  /** A phone opens the pin for that, a pin board leaves the live note open. */
  writeInPin(author: Author, now: number, opensPin: boolean): void {
    if (author.document.pins.length === 0) return;
    const insert = this.#createInsertion(now);
    author.edit((document) => {
      // Somebody may have deleted them until a phone comes to it.
      if (document.pins.length === 0) return document;
      const written = insert(pick(this.random, document.pins));
      const pins = document.pins.map((pin) => (pin.id === written.id ? written : pin));
      if (!opensPin) return { ...document, pins };
      return { ...document, active: written, pins, autoClearDeadline: computeDeadline(document, now) };
    });
  }

  deletePin(author: Author, pin: NuvrelNote, now: number): void {
    for (const mark of pin.text) this.#deleted.add(mark);
    author.deletePin(pin, now);
  }

  /** The same mark each time, should the edit have to be made again. */
  #createInsertion(now: number): (note: NuvrelNote) => NuvrelNote {
    let mark: string | undefined;
    return (note) => {
      mark ??= markOf(this.#count++);
      const place = Math.floor(this.random() * (note.text.length + 1));
      return { ...note, text: note.text.slice(0, place) + mark + note.text.slice(place), updatedAt: now };
    };
  }

  /** Marks that are nowhere without a reason, and marks that one note has twice, or with `isAlone` two notes have. */
  findFaults({ live, pins }: LiveDocument, history: readonly AutoDeletedNote[], isAlone = false): string[] {
    const texts = [live, ...pins].map(({ text }) => text);
    const shown = isAlone ? [texts.join("|")] : texts;
    const kept = [...shown, ...history.map(({ note }) => note.text)];
    const marks = Array.from({ length: this.#count }, (_, index) => markOf(index));
    const mayBeGone = (mark: string) => this.lastMoments.has(mark) || this.#deleted.has(mark);
    return [
      ...marks
        .filter((mark) => !mayBeGone(mark) && !kept.some((text) => text.includes(mark)))
        .map((mark) => `${mark} is lost`),
      ...marks
        .filter((mark) => shown.some((text) => text.split(mark).length > 2))
        .map((mark) => `${mark} is doubled`),
    ];
  }
}

export function saveLiveNote(author: Author, now: number): void {
  author.edit((document) => {
    if (!hasNuvrelNoteContent(document.live)) return document;
    const live = EMPTY_NOTE(now);
    return {
      ...document,
      live,
      active: live,
      pins: [...document.pins, document.live],
      autoClearDeadline: null,
    };
  });
}
