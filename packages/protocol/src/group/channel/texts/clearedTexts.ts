import { findTextChanges } from "../../../editing/threeWayNote/findTextChanges.js";
import type { TextChange } from "../../../editing/threeWayNote/textRuns.js";
import { type Letters, readLetters, storeLetters } from "../../../texts/letters.js";
import { Runs } from "../../../texts/runs.js";
import { isRecord } from "../../../values/primitives.js";
import { readView } from "../../document/materialize.js";
import { entryOf } from "../../document/registers.js";
import { isContent } from "../../document/validate.js";
import type { GroupDocumentReplicaState, TextVersion } from "../../records.js";
import { isEmptyText, type LetteredText } from "./joinVersions.js";

/** More than there ever are live notes that were cleared while somebody was writing in them. */
const MAX_CLEARED_TEXTS = 8;

export const isClearedTexts = (value: unknown): value is TextVersion[] =>
  Array.isArray(value) && value.every((version) => isRecord(version) && isContent(version.value));

/** Stands for their author in the stored ones: each of their letters has a name of its own. */
const NO_AUTHOR = "cleared";

/**
 * The texts of the last live notes that are gone. Whoever was writing in one when the timer cleared it goes on in the next
 * one, with all of the text. Two who do so on two computers bring the same letters back, and must not double them,
 * even if one was killed in between.
 */
export class ClearedTexts {
  /** Replaced, never changed. */
  stored: readonly TextVersion[];

  constructor(stored: readonly TextVersion[] = []) {
    this.stored = stored;
  }

  /** Remembers the live note of a state where the next one lacks it. */
  follow(before: GroupDocumentReplicaState, after: GroupDocumentReplicaState): void {
    if (before.groupId !== after.groupId) return;
    if (before.history !== after.history)
      this.#forgetDeleted(listHistoryTexts(before), listHistoryTexts(after));
    const { id } = readView(before).document.live;
    const note = entryOf(before.notes, id);
    if (!note || Object.hasOwn(after.notes, id)) return;
    const texts = note.content
      .filter(({ value }) => !isEmptyText(value))
      .map(({ value, ...version }): TextVersion => {
        const letters = storeLetters(NO_AUTHOR, nameApart(readLetters({ value, ...version }), note.origin));
        return { actor: NO_AUTHOR, counter: 0, value, ...(letters && { letters }) };
      });
    if (texts.length > 0) this.stored = [...texts, ...this.stored].slice(0, MAX_CLEARED_TEXTS);
  }

  /** Who deletes a note from the history as well wants nothing of it left. It may go on in another entry, written on. */
  #forgetDeleted(before: readonly string[], after: readonly string[]): void {
    const deleted = before.filter((text) => !after.some((other) => other.includes(text)));
    this.stored = this.stored.filter(({ value }) => !deleted.includes(value.text));
  }

  /** The text with a cleared one in it, if that has come back as a whole: from there the next one was written. */
  putBack(
    text: LetteredText,
    next: LetteredText["value"],
    [change, ...others]: readonly TextChange[],
  ): LetteredText | undefined {
    // Nobody types two letters at once.
    if (!change || others.length > 0 || change.nextEnd - change.nextStart < 2) return undefined;
    const inserted = next.text.slice(change.nextStart, change.nextEnd);
    const isBack = ({ letters }: LetteredText) =>
      [...letters.seen.keys()].some((name) => text.letters.seen.has(name));
    const [cleared] = this.stored
      .map(readText)
      .filter((known) => !isBack(known))
      .map((known) => ({ known, ...compareTexts(known.value.text, inserted) }))
      // Its author hadn't seen all of it, or has deleted some.
      .filter(({ known, lost }) => lost * 2 < known.value.text.length)
      .sort((left, right) => left.lost + left.added - right.lost - right.added);
    return cleared && insertText(text, change, cleared.known);
  }
}

const listHistoryTexts = ({ history }: GroupDocumentReplicaState): string[] =>
  Object.values(history).flatMap((entry) => entry.map(({ value }) => value.note.text));

function readText(version: TextVersion): LetteredText {
  const letters = readLetters(version);
  const seen = new Map(letters.seen);
  seen.delete(NO_AUTHOR);
  return { value: version.value, letters: { ...letters, seen } };
}

/**
 * Letters have their numbers within one note, and this text goes into another. Those that came from an earlier note keep
 * their names, and who has no letter left isn't told any more: a text may come back after each clearing, for years.
 */
function nameApart({ ground, runs, seen }: Letters, origin: string): Letters {
  const tag = origin.slice(0, 16);
  const rename = (name: string) => {
    if (!name.includes(" ")) return `${tag} ${name}`;
    // A ground begins with the number of its write. `actorOf` wants one blank.
    return /^\d+ /.test(name) ? `${tag}:${name}` : name;
  };
  const present = new Set([ground, ...Array.from(runs, ({ author }) => author)]);
  return {
    ground: rename(ground),
    runs: Runs.of(Array.from(runs, (run) => ({ ...run, author: rename(run.author) }))),
    seen: new Map(
      Array.from(seen).flatMap(([name, last]) => (present.has(name) ? [[rename(name), last] as const] : [])),
    ),
  };
}

/** A live note's text as the next one begins with it. */
export const nameForNextNote = ({ value, letters }: LetteredText, origin: string): LetteredText => ({
  value,
  letters: { ...nameApart(letters, origin), ground: "" },
});

/** How many letters differ. */
function compareTexts(text: string, next: string): { lost: number; added: number } {
  const place = (text: string) => ({ text, attachments: [] });
  const changes = findTextChanges(place(text), place(next));
  return {
    lost: changes.reduce((sum, { start, end }) => sum + end - start, 0),
    added: changes.reduce((sum, { nextStart, nextEnd }) => sum + nextEnd - nextStart, 0),
  };
}

function insertText(
  { value: { text, attachments }, letters: { ground, runs, seen } }: LetteredText,
  { start, end }: { start: number; end: number },
  added: LetteredText,
): LetteredText {
  const { length } = added.value.text;
  const move = (placed: LetteredText["value"]["attachments"], by: number) =>
    placed.map(({ textOffset = 0, ...attachment }) => ({ ...attachment, textOffset: textOffset + by }));
  return {
    value: {
      text: text.slice(0, start) + added.value.text + text.slice(end),
      attachments: [
        ...attachments.filter(({ textOffset = 0 }) => textOffset < start),
        ...move(added.value.attachments, start),
        ...move(
          attachments.filter(({ textOffset = 0 }) => textOffset >= end),
          start + length - end,
        ),
      ],
    },
    letters: {
      ground,
      runs: runs.change([{ start, end, runs: added.letters.runs }]),
      seen: new Map([...seen, ...added.letters.seen]),
    },
  };
}
