import {
  addRun,
  findRunsBetween,
  findTextChanges,
  type JoinedNoteText,
  joinNoteTexts,
  type NuvrelNote,
  type TextRun,
  type WrittenText,
} from "@vantorel/protocol";

interface NoteVersions {
  readonly base: NuvrelNote;
  readonly current: NuvrelNote;
  readonly incoming: NuvrelNote;
}

/**
 * Joins two versions of a text of which the incoming one may have words that the current one got from the same place
 * already, and others that it got from there: nobody remembers that. `own` are the current one's words from there. Undefined
 * where the incoming version has none of them.
 */
export function joinSameTexts(notes: NoteVersions, own: WrittenText): JoinedNoteText | null | undefined {
  if (own.length === 0) return undefined;
  const repeated = findRepeated(notes, own, MIN_REPEATED_PART, countWritten(notes));
  if (repeated.length === 0) return undefined;
  const whole = findRepeated(notes, [{ start: 0, end: notes.current.text.length }], 0);
  // Either comparison may miss some that the other one finds.
  return joinRecalled(notes, unite([...repeated, ...whole]));
}

function joinRecalled(notes: NoteVersions, repeated: WrittenText): JoinedNoteText | null {
  const { base, kept, words } = recallBase(notes, repeated);
  return joinNoteTexts({ ...notes, base }, { kept, findWritten: () => words });
}

/** Whoever writes on may have deleted some, but who wrote something else has many letters in common by chance. */
const MIN_REPEATED_PART = 0.75;

/** How many letters the incoming version has beyond the base. */
const countWritten = ({ base, incoming }: NoteVersions): number =>
  measure(
    findTextChanges(base, incoming).map(({ nextStart, nextEnd }) => ({ start: nextStart, end: nextEnd })),
  );

/**
 * Those of the words that the incoming version has as well. None where that is less than a part of them, unless it is `all`
 * that the incoming version could have.
 */
function findRepeated(
  notes: NoteVersions,
  wanted: WrittenText,
  minPart: number,
  all = Number.POSITIVE_INFINITY,
): Stretch[] {
  const { base, words } = recallBase(notes, wanted);
  const runs = findRunsBetween(findTextChanges(base, notes.incoming), base.text.length);
  const repeated = words.flatMap(({ start, end, at }) =>
    runs.flatMap(({ from, length }) => {
      const [first, last] = [Math.max(start, from), Math.min(end, from + length)];
      return first < last ? { start: at + first - start, end: at + last - start } : [];
    }),
  );
  return measure(repeated) >= Math.min(measure(words) * minPart, all) ? repeated : [];
}

interface Stretch {
  start: number;
  end: number;
}

/** The same letters, each once and in their order. */
function unite(stretches: readonly Stretch[]): Stretch[] {
  let reached = 0;
  return stretches
    .toSorted((left, right) => left.start - right.start)
    .flatMap(({ start, end }) => {
      const from = Math.max(start, reached);
      reached = Math.max(reached, end);
      return from < end ? { start: from, end } : [];
    });
}

const measure = (stretches: readonly Stretch[]): number =>
  stretches.reduce((sum, { start, end }) => sum + end - start, 0);

/** What the incoming version was made from, had its author heard that his words had arrived. */
interface RecalledBase {
  base: NuvrelNote;
  /** What the current text has of it. */
  kept: TextRun[];
  /** The words that the known base lacks, with their place in the current text. */
  words: (Stretch & { at: number })[];
}

function recallBase({ base, current }: NoteVersions, own: WrittenText): RecalledBase {
  let text = "";
  const attachments = base.attachments.filter(({ textOffset }) => textOffset === undefined);
  const kept: TextRun[] = [];
  const words: RecalledBase["words"] = [];
  const add = (note: NuvrelNote, start: number, end: number) => {
    for (const { textOffset, ...attachment } of note.attachments)
      if (textOffset !== undefined && start <= textOffset && textOffset < end)
        attachments.push({ ...attachment, textOffset: textOffset - start + text.length });
    text += note.text.slice(start, end);
  };
  let [reached, reachedNow] = [0, 0];
  const ends = { start: base.text.length, end: base.text.length };
  const last = { ...ends, nextStart: current.text.length, nextEnd: current.text.length };
  for (const { start, end, nextStart, nextEnd } of [...findTextChanges(base, current), last]) {
    addRun(kept, { from: text.length, to: reachedNow, length: start - reached });
    add(base, reached, end);
    for (const word of own) {
      const [from, to] = [Math.max(word.start, nextStart), Math.min(word.end, nextEnd)];
      if (from >= to) continue;
      addRun(kept, { from: text.length, to: from, length: to - from });
      words.push({ start: text.length, end: text.length + to - from, at: from });
      add(current, from, to);
    }
    [reached, reachedNow] = [end, nextEnd];
  }
  // How those words were formatted isn't known: what either side has counts.
  const { richText: _, ...rest } = base;
  return { base: { ...rest, text, attachments }, kept, words };
}
