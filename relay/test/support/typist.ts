import type { ScriptedClient } from "@vantorel/phone/scriptedClient";
import { EMPTY_DOCUMENT, type LiveDocument } from "@vantorel/protocol";
import type { RelayRoom } from "../../src/rooms/room.js";

/** Full of letters that come twice: those are easily taken for one another. */
const START = "milk 0 and milk\n\n1 and milk 2\n";
const SENTENCE = "aab  milk\n\nmilk and eggs 😀😀";

/** Where each person begins to write. */
export const TYPING_PLACES: [string, (person: number) => (text: string) => number][] = [
  ["in different places", (person) => (text) => text.indexOf(`${person}`)],
  ["in the same place", () => (text) => text.length],
];

/** The document that typists write in. */
export function createTypedDocument(): LiveDocument {
  const document = EMPTY_DOCUMENT(1);
  const live = { ...document.live, text: START };
  return { ...document, live, active: live };
}

export function startWithText(room: RelayRoom): void {
  const document = createTypedDocument();
  Object.assign(room, { document, documentHistory: new Map([[document.version, document]]) });
}

/** Types a sentence letter by letter into the live note, behind its last letter wherever that is by now. */
export class Typist {
  #typed = "";
  #left: string;
  readonly sentence: string;

  constructor(
    readonly window: ScriptedClient,
    /** Begins the sentence and is in no other. */
    mark: string,
    readonly place: (text: string) => number,
  ) {
    this.sentence = mark + SENTENCE;
    this.#left = this.sentence;
  }

  get isDone(): boolean {
    return this.#left === "";
  }

  /** The next letter, or a backspace. */
  type(now: number, isCorrection: boolean): void {
    this.window.edit((document) => {
      const { text } = document.live;
      const start = this.#typed === "" ? this.place(text) : text.indexOf(this.#typed);
      if (start === -1) throw new Error(`${JSON.stringify(this.#typed)} was torn apart: ${text}`);
      const end = start + this.#typed.length;
      const all = this.#typed + this.#left;
      const length = this.#typed.length + (isCorrection && this.#typed.length > 1 ? -1 : 1);
      this.#typed = all.slice(0, length);
      this.#left = all.slice(length);
      const live = {
        ...document.live,
        text: text.slice(0, start) + this.#typed + text.slice(end),
        updatedAt: now,
      };
      return { ...document, live, active: live };
    });
  }
}

/** What is missing in the note, what is too much in it, and what went beside it. */
export function findTypingFaults({ live, pins }: LiveDocument, typists: readonly Typist[]): string[] {
  const sentences = typists.map(({ sentence }) => sentence);
  const rest = sentences.reduce((text, sentence) => text.replace(sentence, ""), live.text);
  return [
    ...sentences.filter((sentence) => !live.text.includes(sentence)),
    ...(rest === START ? [] : [rest]),
    ...pins.map(({ text }) => text),
  ];
}
