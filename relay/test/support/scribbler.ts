import type { ScriptedClient } from "@vantorel/phone/scriptedClient";
import {
  type AutoDeletedNote,
  EMPTY_NOTE,
  hasNuvrelNoteContent,
  type LiveDocument,
  type NuvrelNote,
} from "@vantorel/protocol";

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
  use(window: ScriptedClient, now: number): void {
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
