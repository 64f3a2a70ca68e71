/** Each line is an element of its own, and ten thousand of them take a window about a second. */
const MAX_LINES = 10_000;
/** As long take so many stretches that read from right to left among others, and the time grows with the square of them. */
const MAX_TURNS = 10_000;

const LINE_LIMIT_NOTICE = "10,000 line limit reached.";
const TURN_LIMIT_NOTICE = "This text changes its direction too often.";

/** From a letter of Hebrew, Arabic or a neighbour, or from an isolating mark, to the next letter or digit of any other script. */
const RIGHT_TO_LEFT =
  /[\u0590-\u08ff\u200f\u2066-\u2068\ufb1d-\ufdff\ufe70-\ufefc\ud802\ud803\ud83a\ud83b][^\dA-Za-z\xaa-\u058f\u0900-\u1fff\u200e\u2066-\u2068\u2c00-\u2dff\u3040-\ud801\ud804-\ud839\ud840-\ud87f]*/g;

/** Where the last line ends that a window shows; the whole length of nearly every text. */
function endOfLastLine(text: string): number {
  if (text.length < MAX_LINES) return text.length;
  let end = -1;
  for (let line = 0; line < MAX_LINES; line++) {
    end = text.indexOf("\n", end + 1);
    if (end < 0) return text.length;
  }
  return end;
}

/** Where the direction has changed too often; the whole length of nearly every text. */
function endOfLastTurn(text: string): number {
  if (text.length < MAX_TURNS) return text.length;
  let turns = 0;
  for (const { index } of text.matchAll(RIGHT_TO_LEFT)) if (++turns > MAX_TURNS) return index;
  return text.length;
}

/** Why a window can't show the whole text, or null. */
export function findShownLimit(text: string): string | null {
  if (endOfLastLine(text) < text.length) return LINE_LIMIT_NOTICE;
  return endOfLastTurn(text) < text.length ? TURN_LIMIT_NOTICE : null;
}

/**
 * The text, or its beginning where there is more than a window can show. That ends with words: nobody misses the empty
 * lines below them, which take as long as others.
 */
export function firstLinesOf(text: string): string {
  const end = Math.min(endOfLastLine(text), endOfLastTurn(text));
  return end < text.length ? text.slice(0, end).trimEnd() : text;
}
