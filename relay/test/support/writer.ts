import {
  caretAt,
  EMPTY_DOCUMENT,
  type KeptTexts,
  type LiveDocument,
  type NuvrelNote,
  type TextSelection,
} from "@vantorel/protocol";
import {
  EMPTY_HISTORY,
  recordChange,
  recordOthersChange,
  undoChange,
} from "@vantorel/renderer/screens/undo/noteHistory";

/** Full of letters that come twice: those are easily taken for one another. Each word has a digit of its own. */
const WORDS = ["ab0ba", "milk1", "ba2ab", "b3b", "aa4aa", "milk5"];
const SENTENCE = "aab  milk\n\nmilk and 😀😀 abba";

/** Where somebody begins to write: in an empty note, or beside, in or instead of a word. */
export const WRITING_PLACES = ["at the end", "in an empty note", "in words", "instead of words"] as const;
export type WritingPlace = (typeof WRITING_PLACES)[number];

export const startTextOf = (place: WritingPlace): string =>
  place === "in an empty note" ? "" : `${WORDS.join(" ")}\n`;

export function createWrittenDocument(text: string): LiveDocument {
  const document = EMPTY_DOCUMENT(1);
  const live = { ...document.live, text };
  return { ...document, live, active: live };
}

/** A window, or a phone. */
interface EditedWindow {
  readonly document: LiveDocument;
  /** What that has of the texts that were shown before it, where more is known than they tell. */
  readonly keptTexts?: KeptTexts;
  edit(change: (document: LiveDocument) => LiveDocument): void;
}

interface Progress {
  typed: string;
  left: string;
  /** Words that this person still wants to delete, and those that are gone. */
  unwanted: readonly string[];
  deleted: readonly string[];
}

/**
 * Writes a sentence letter by letter, behind its last letter wherever that is by now; corrects itself, deletes whole
 * words and takes things back.
 */
export class Writer {
  #progress: Progress;
  /** As the window remembers it, and how far this person had come before each step, by the selection after it. */
  #history = EMPTY_HISTORY;
  readonly #earlier = new Map<TextSelection, Progress>();
  #shown: NuvrelNote;
  #undos = 0;
  readonly sentence: string;

  constructor(
    readonly window: EditedWindow,
    readonly index: number,
    readonly place: WritingPlace,
  ) {
    this.sentence = `${"XYZ"[index]}${SENTENCE}`;
    const unwanted = place === "in an empty note" ? [] : WORDS.filter((_, at) => at % 3 === index);
    this.#shown = window.document.live;
    this.#progress = { typed: "", left: this.sentence, unwanted, deleted: [] };
  }

  get isDone(): boolean {
    return this.#progress.left === "" && this.#progress.unwanted.length === 0;
  }

  get deleted(): readonly string[] {
    return this.#progress.deleted;
  }

  /** The window shows something else: others have written. */
  look(): void {
    const [before, localAfter] = [this.#shown, this.window.document.live];
    if (before === localAfter) return;
    const kept = this.window.keptTexts?.get(localAfter.id);
    this.#history = recordOthersChange(this.#history, { before, localAfter }, kept);
    this.#shown = localAfter;
  }

  act(random: () => number, now: number): void {
    this.look();
    const { typed, left, unwanted } = this.#progress;
    const chance = random();
    if (chance < 0.05 && this.#history.own.length > 0 && this.#undos++ < 12) this.#undo(now);
    else if (chance < 0.15 && typed !== "") this.#type(-1, now);
    else if (unwanted.length > 0 && (left === "" || chance < 0.2)) this.#deleteWord(unwanted[0]!, now);
    else if (left !== "") this.#type(1, now);
  }

  /** The next letter, or a backspace. */
  #type(by: 1 | -1, now: number): void {
    const { typed, left } = this.#progress;
    const all = typed + left;
    const step = by > 0 ? String.fromCodePoint(left.codePointAt(0)!) : [...typed].at(-1)!;
    const next = all.slice(0, typed.length + by * step.length);
    const { unwanted } = this.#progress;
    const replaced = typed === "" && this.place === "instead of words" ? unwanted[0] : undefined;
    this.#edit(now, (text) => {
      const word = replaced && text.includes(replaced) ? replaced : "";
      const start = typed !== "" ? text.indexOf(typed) : word ? text.indexOf(word) : this.#findPlace(text);
      if (start === -1) throw new Error(`${JSON.stringify(typed)} was torn apart: ${JSON.stringify(text)}`);
      const progress = { ...this.#progress, typed: next, left: all.slice(next.length) };
      if (word) Object.assign(progress, this.#without(word));
      const end = start + (typed || word).length;
      const selected = { start: word ? start : end, end };
      return [text.slice(0, start) + next + text.slice(end), progress, selected, start + next.length];
    });
  }

  #findPlace(text: string): number {
    if (this.place !== "in words") return text.length;
    // In the middle of somebody else's word.
    const digit = text.indexOf(`${this.index + 1}`);
    return digit === -1 ? text.length : digit + 1;
  }

  #without(word: string): Pick<Progress, "unwanted" | "deleted"> {
    const { unwanted, deleted } = this.#progress;
    return { unwanted: unwanted.filter((other) => other !== word), deleted: [...deleted, word] };
  }

  #deleteWord(word: string, now: number): void {
    this.#edit(now, (text) => {
      const start = text.indexOf(word);
      // Somebody writes in it: then it stays.
      if (start === -1)
        return [
          text,
          { ...this.#progress, unwanted: this.#progress.unwanted.filter((other) => other !== word) },
          caretAt(0),
          0,
        ];
      return [
        text.slice(0, start) + text.slice(start + word.length),
        { ...this.#progress, ...this.#without(word) },
        { start, end: start + word.length },
        start,
      ];
    });
  }

  #edit(
    now: number,
    change: (text: string) => [string, Progress, selected: TextSelection, caret: number],
  ): void {
    this.window.edit((document) => {
      const before = document.live;
      const [text, progress, selectionBefore, caret] = change(before.text);
      const earlier = this.#progress;
      this.#progress = progress;
      if (text === before.text) return document;
      const after = { ...before, text, updatedAt: now };
      const made = { before, localAfter: after };
      const record = { kind: "editing", selectionBefore, selectionAfter: caretAt(caret) } as const;
      this.#earlier.set(record.selectionAfter, earlier);
      const steps = [...this.#history.own, record].map(({ selectionAfter }) => selectionAfter!);
      this.#history = recordChange(this.#history, made, record);
      const left = new Set(this.#history.own.map(({ selectionAfter }) => selectionAfter));
      // One that has become a part of the next: that begins where it began.
      const joined = steps.findIndex((step) => !left.has(step));
      if (joined >= 0) this.#earlier.set(steps[joined + 1]!, this.#earlier.get(steps[joined]!)!);
      this.#shown = after;
      return { ...document, live: after, active: after };
    });
  }

  #undo(now: number): void {
    this.window.edit((document) => {
      const step = undoChange(this.#history, document.live, "recorded");
      // Nothing that this person did is left to be seen: the next would be others' changes.
      if (step?.history.undone.at(-1)?.kind !== "editing") return document;
      const { selectionAfter } = this.#history.own[step.history.own.length]!;
      const progress = this.#earlier.get(selectionAfter!)!;
      const live = { ...step.note, updatedAt: now };
      // The note alone tells neither who stands first in one place nor which of the same words is whose.
      const isClear =
        removeOnce(live.text, progress.typed) === removeOnce(document.live.text, this.#progress.typed);
      if (!isClear && progress.typed !== this.#progress.typed) return document;
      this.#history = step.history;
      this.#progress = progress;
      this.#shown = live;
      return { ...document, live, active: live };
    });
  }
}

/** What is missing in the note, what is too much in it, and what went beside it. */
export function findWritingFaults(
  { live, pins }: LiveDocument,
  writers: readonly Writer[],
  startText: string,
): string[] {
  const sentences = writers.map(({ sentence }) => sentence);
  const rest = sentences.reduce((text, sentence) => text.replace(sentence, ""), live.text);
  const expected = writers
    .flatMap(({ deleted }) => deleted)
    .reduce((text, word) => text.replace(word, ""), startText);
  return [
    ...sentences.filter((sentence) => !live.text.includes(sentence)),
    // Between two sentences that were begun in one place is a blank.
    ...(rest.replaceAll(" ", "") === expected.replaceAll(" ", "")
      ? []
      : [`${JSON.stringify(rest)} instead of ${JSON.stringify(expected)}`]),
    ...pins.map(({ text }) => `beside it: ${JSON.stringify(text)}`),
  ];
}

/** The text with a mark in place of that part. */
const removeOnce = (text: string, part: string): string | undefined =>
  text.includes(part) ? text.replace(part, "|") : undefined;
