import {
  createNoteFinder,
  findNote,
  findTextChanges,
  type Letters,
  type LiveDocument,
  type NuvrelNote,
  Runs,
  writeLetters,
} from "@vantorel/protocol";

/**
 * The letters of a room's texts, now and in each version that a client may still go on from. The relay takes each letter in
 * once and gives it a name, so nobody has to find out by comparing what became of it: that can't tell equal letters apart.
 */
export interface TextHistory {
  /** The version from which on every step is there. */
  readonly since: number;
  /** By note id, of the present texts. One that has no entry hasn't changed. */
  readonly letters: ReadonlyMap<string, Letters>;
  /** Oldest first. */
  readonly steps: readonly TextStep[];
}

/** A note got another text or another id. */
export interface TextStep {
  /** The first version with it. */
  readonly version: number;
  readonly noteId: string;
  /** The id that the note had before. */
  readonly formerId?: string;
  /** The letters that it had before; null where the text has nothing to do with that one. */
  readonly before?: Letters | null;
}

/** What whoever changed the texts knows of that; the rest is found by comparing. */
export interface KnownTexts {
  /** By note id. */
  letters?: ReadonlyMap<string, Letters>;
  /** Of notes that got another id, the former one. */
  formerIds?: ReadonlyMap<string, string>;
}

/** Far more than change while somebody is away for a moment. */
const MAX_STEPS = 400;

export const createTextHistory = ({ version }: LiveDocument): TextHistory => ({
  since: version,
  letters: new Map(),
  steps: [],
});

/** Whether two notes have the same text with the same attachments in it. */
export const hasSameText = (left: NuvrelNote, right: NuvrelNote): boolean =>
  left === right ||
  (left.text === right.text &&
    left.attachments.length === right.attachments.length &&
    left.attachments.every(({ id, textOffset }, index) => {
      const other = right.attachments[index]!;
      return id === other.id && textOffset === other.textOffset;
    }));

/** Those of a text that nobody has seen being typed. */
export function beginLetters(ground: string, { text: { length } }: NuvrelNote): Letters {
  return {
    ground,
    runs: Runs.of([{ author: ground, first: 0, length }]),
    seen: new Map([[ground, length - 1]]),
  };
}

export const hasLength = ({ runs }: Letters, { length }: string): boolean => runs.length === length;

/** The letters of a note that the room has. One that was deleted may be back with another text. */
export function findPresentLetters({ letters }: TextHistory, note: NuvrelNote): Letters {
  const known = letters.get(note.id);
  return known && hasLength(known, note.text) ? known : beginLetters(note.id, note);
}

/** Those that a note had in an earlier version, before it had the present ones. Undefined where nobody knows them any more. */
export function findLetters(
  { since, steps }: TextHistory,
  note: NuvrelNote,
  version: number,
  present: Letters,
): Letters | undefined {
  if (version < since) return undefined;
  let { id } = note;
  let { runs } = present;
  for (let index = steps.length - 1; index >= 0 && steps[index]!.version > version; index--) {
    const { noteId, formerId, before } = steps[index]!;
    if (noteId !== id) continue;
    if (before === null) return note.text === "" ? { ...present, runs: Runs.of([]) } : undefined;
    if (before) runs = before.runs;
    id = formerId ?? id;
  }
  return runs === present.runs ? present : { ...present, runs };
}

/** The history with notes of that document under other ids, from a later version on. */
export function renameTexts(
  history: TextHistory,
  document: LiveDocument,
  formerIds: ReadonlyMap<string, string>,
  version: number,
): TextHistory {
  if (formerIds.size === 0) return history;
  const letters = new Map(history.letters);
  for (const [noteId, formerId] of formerIds)
    letters.set(noteId, findPresentLetters(history, findNote(document, formerId)!));
  const added = Array.from(formerIds, ([noteId, formerId]) => ({ version, noteId, formerId }));
  return { ...history, letters, steps: [...history.steps, ...added] };
}

/**
 * The history with the step to the next document. A note that was emptied otherwise, as by the timer, is no text from
 * which letters were deleted: whoever is writing in it has all of it back.
 */
export function followTexts(
  history: TextHistory,
  before: LiveDocument,
  after: LiveDocument,
  { letters: known, formerIds = new Map() }: KnownTexts = {},
): TextHistory {
  const { version } = after;
  const renamed = renameTexts(history, before, formerIds, version);
  const letters = new Map<string, Letters>();
  const steps = [...renamed.steps];
  const findFormer = createNoteFinder(before);
  for (const [place, note] of [after.live, ...after.pins].entries()) {
    const { id, text } = note;
    const previous = findFormer(formerIds.get(id) ?? id, place);
    if (previous ? hasSameText(previous, note) : text === "") {
      const same = previous && renamed.letters.get(id);
      if (same) letters.set(id, same);
      continue;
    }
    const earlier = previous && findPresentLetters(renamed, { ...previous, id });
    const compared = () =>
      earlier && text !== ""
        ? writeLetters(earlier, findTextChanges(previous, note))
        : beginLetters(nameAuthor(version), note);
    const told = known?.get(id);
    // The merge may have gone on from there.
    const next = told && hasLength(told, text) ? told : compared();
    letters.set(id, next);
    steps.push({ version, noteId: id, before: earlier?.ground === next.ground ? earlier : null });
  }
  if (steps.length === history.steps.length) return history;
  const dropped = steps.slice(0, -MAX_STEPS).at(-1);
  return { since: dropped?.version ?? history.since, letters, steps: steps.slice(-MAX_STEPS) };
}

/**
 * The name of the letters that a client types in a note, or of those whose author nobody knows. Two notes may become one: so it
 * tells since when.
 */
export const nameAuthor = (version: number, clientId = ""): string => `${version}:${clientId}`;

export const isNameOf = (clientId: string, name: string): boolean =>
  name.slice(name.indexOf(":") + 1) === clientId;
