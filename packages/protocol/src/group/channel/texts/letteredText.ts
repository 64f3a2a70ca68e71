import { type Letters, readLetters } from "../../../texts/letters.js";
import { Runs } from "../../../texts/runs.js";
import { isRecord, isWholeNumber } from "../../../values/primitives.js";
import type { NoteContent } from "../../document/notes.js";
import type { CausalClock } from "../../document/registers.js";
import type { TextVersion } from "../../records.js";

/** A text with its letters. */
export interface LetteredText {
  readonly value: NoteContent;
  readonly letters: Letters;
  /** Of each computer, the last version in here that has formatted letters anew. */
  readonly formatted: CausalClock;
}

export const EMPTY_TEXT: LetteredText = {
  value: { text: "", attachments: [] },
  letters: { ground: "", runs: Runs.of([]), seen: new Map([["", -1]]) },
  formatted: {},
};

/** Seven for each of a thousand computers. Whoever joins the text looks through them all, which takes 45 ms for 10,000. */
const MAX_FORMATTED = 7000;

/** What a version doesn't tell of its formatting counts as its author's, as in a text from before the group. */
export function readVersion(version: TextVersion, origin: string): LetteredText {
  const formatted: unknown = version.letters?.formatted;
  // A peer's record may make no sense.
  const counters = isRecord(formatted) ? Object.values(formatted) : null;
  const isClock =
    counters && counters.length <= MAX_FORMATTED && counters.every((counter) => isWholeNumber(counter));
  return {
    value: version.value,
    letters: readLetters(version, origin),
    formatted: isClock ? (formatted as CausalClock) : { [version.actor]: version.counter },
  };
}
