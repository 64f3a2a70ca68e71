import { createHash } from "node:crypto";
import {
  beganEmpty,
  createNoteFinder,
  findFreeRenames,
  findNote,
  findRunChanges,
  findTextChanges,
  hasSeenLetters,
  haveCommonLetters,
  type Letters,
  type LiveDocument,
  MAX_LETTERS,
  NO_RENAMES,
  type NoteRenames,
  type NuvrelNote,
  Runs,
  rememberEach,
  renameNotes,
  writeLetters,
  writerOf,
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
  /**
   * Oldest first. They outlive the relay: of a hundred people who write while it starts again, one or two would find their words
   * torn apart.
   */
  readonly steps: readonly TextStep[];
  /**
   * The version at the last start. The state may be from a backup, and the next letters of an older name known to other computers: so
   * nobody goes on under one.
   */
  readonly start?: number;
}

/** A note got another text or another id, or is gone. */
export interface TextStep {
  /** The first version with it. */
  readonly version: number;
  readonly noteId: string;
  /** The id that the note had before. */
  readonly formerId?: string;
  /** The letters that it had before, maybe of another text; null where there was none. */
  readonly before?: Letters | null;
}

/** What whoever changed the texts knows of that; the rest is found by comparing. */
export interface KnownLetters {
  /** By note id. */
  letters?: ReadonlyMap<string, Letters> | undefined;
  /** Those that the room's group has by other names, or that it has where the room has others. */
  shared?: ReadonlyMap<string, Letters> | undefined;
  renames?: NoteRenames | undefined;
}

/** Far more than change while somebody is away for a moment. */
const MAX_STEPS = 400;

/** Notes that are deleted at once, and in which somebody may be writing. Thousands would push out the steps of all other texts. */
const MAX_DELETED = 40;

/** Of texts that have just come into the room: the same for the same document. */
export const createTextHistory = rememberEach(
  ({ version }: LiveDocument): TextHistory => ({ since: version, letters: new Map(), steps: [] }),
);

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
    seen: new Map(length > 0 ? [[ground, length - 1]] : []),
  };
}

export const hasLength = ({ runs }: Letters, { length }: string): boolean => runs.length === length;

/** The letters of a note that the room has. One that was deleted may be back with another text. */
export function findPresentLetters({ letters }: TextHistory, note: NuvrelNote): Letters {
  const known = letters.get(note.id);
  return known && hasLength(known, note.text) ? known : beginLetters(note.id, note);
}

/**
 * The id that a note of an earlier version has by now, and the letters that it had then: undefined where it still has them, null where
 * nobody knows them any more. It may be called by any id that it has had.
 */
export function followNote(
  history: TextHistory,
  noteId: string,
  version: number,
): { id: string; letters: Letters | null | undefined } {
  const { since, steps } = history;
  const later = steps.filter((step) => step.version > version);
  let letters: Letters | null | undefined = version < since ? null : undefined;
  const first = later.find((step) => step.noteId === noteId || step.formerId === noteId);
  if (!first) return { id: noteId, letters };
  // It has got that id since.
  if (first.formerId !== undefined && first.formerId !== noteId)
    return followNote(history, first.formerId, version);
  let id = noteId;
  for (const step of later) {
    if (step.formerId === id) id = step.noteId;
    else if (step.noteId === id && letters === undefined) letters = step.before ?? null;
  }
  return { id, letters };
}

/** The history with notes of that document under their new ids, from a later version on. */
export function renameTexts(
  history: TextHistory,
  document: LiveDocument,
  renames: NoteRenames,
  version: number,
): TextHistory {
  const own = [...findFreeRenames(document, renames)].filter(([formerId]) => findNote(document, formerId));
  if (own.length === 0) return history;
  const letters = new Map(history.letters);
  for (const [formerId, noteId] of own)
    letters.set(noteId, findPresentLetters(history, findNote(document, formerId)!));
  const added = own.map(([formerId, noteId]) => ({ version, noteId, formerId }));
  return { ...history, letters, steps: [...history.steps, ...added] };
}

/**
 * The history with the step to the next document. A note that was emptied otherwise, as by the timer, is no text from
 * which letters were deleted: whoever is writing in it has all of it back.
 */
export function followTexts(
  history: TextHistory,
  former: LiveDocument,
  after: LiveDocument,
  { letters: known, shared, renames = NO_RENAMES }: KnownLetters = {},
  computer = ALONE,
): TextHistory {
  const { version } = after;
  const author = authorOf(computer);
  const before = renameNotes(former, renames);
  const renamed = renameTexts(history, former, renames, version);
  const letters = new Map<string, Letters>();
  const { live, pins } = before;
  const findAfter = createNoteFinder(after);
  const gone = (pins === after.pins ? [live] : [live, ...pins]).filter(
    ({ id }, place) => !findAfter(id, place) && (place === 0 || renamed.letters.has(id)),
  );
  // Whoever is writing there goes on in the next one. That may begin with a text of its own, which is a later step.
  const added: TextStep[] = gone
    .slice(0, MAX_DELETED)
    .map((note) => ({ version, noteId: note.id, before: findPresentLetters(renamed, note) }));
  let isChanged = renamed !== history;
  const findFormer = createNoteFinder(before);
  for (const [place, note] of [after.live, ...after.pins].entries()) {
    const { id, text } = note;
    const previous = findFormer(id, place);
    const present = previous && renamed.letters.get(id);
    const isSame = previous ? hasSameText(previous, note) : text === "";
    const theirs = shared?.get(id);
    if (isSame && !theirs && !known?.has(id)) {
      if (present) letters.set(id, present);
      continue;
    }
    const earlier = previous && findPresentLetters(renamed, previous);
    const compared = () =>
      earlier && text !== ""
        ? writeLetters(
            earlier,
            findTextChanges(previous, note),
            findName(history, earlier, author, id, version),
          )
        : beginLetters(nameAuthor(version, author, id), note);
    // Only where it is asked for: to work out the name takes long.
    const ground = () => (earlier && isSame ? earlier.ground : nameAuthor(version, author, id));
    const told =
      known?.get(id) ?? (theirs && (isSame || isTold(theirs, earlier)) && goOn(theirs, earlier, ground()));
    // The merge may have gone on from there.
    const next = told && hasLength(told, text) ? told : compared();
    letters.set(id, next);
    isChanged = true;
    // A text that nobody has touched here just gets the names that its letters have in the group.
    if (!isSame || present) added.push({ version, noteId: id, before: earlier ?? null });
  }
  if (!isChanged && added.length === 0) return history;
  const steps = renamed.steps.concat(added);
  const dropped = steps.at(-MAX_STEPS - 1);
  return { ...history, since: dropped?.version ?? history.since, letters, steps: steps.slice(-MAX_STEPS) };
}

/**
 * Whether a group's letters tell what became of the text before. A text of too many pieces tells none, nor does that of a
 * member who doesn't name them: with each change it seems to have begun anew.
 */
const isTold = (letters: Letters, earlier: Letters | undefined): boolean =>
  !earlier?.runs.length || beganEmpty(letters) || haveCommonLetters(letters, earlier);

/** The letters that a group has, as those of the text before if they go on from there. */
const goOn = (letters: Letters, earlier: Letters | undefined, ground: string): Letters => ({
  ...letters,
  ground: earlier && hasSeenLetters(letters, earlier) ? earlier.ground : ground,
});

/** Those of a group's letters that the room hasn't by the same names. */
export const findNewLetters = (
  { letters }: TextHistory,
  shared: ReadonlyMap<string, Letters>,
): ReadonlyMap<string, Letters> =>
  new Map(
    [...shared].filter(([id, theirs]) => {
      const ours = letters.get(id);
      return !ours || !hasSeenLetters(ours, theirs) || findRunChanges(ours, theirs).length > 0;
    }),
  );

/** Stands for a computer that shares no letters with others. */
export const ALONE = "room";

/** Who writes on a computer; without a client, nobody knows. Other computers may have clients of the same ids. */
export const authorOf = (computer: string, clientId = ""): string =>
  `${clientId.replaceAll(" ", "_")} ${computer}`;

/**
 * Whether the letters' names mean the same on other computers. Those of a text whose letters the room didn't know are named
 * by the note alone, and another computer may have another text there.
 */
export const haveOwnNames = ({ seen }: Letters): boolean =>
  [...seen.keys()].every((name) => name === "" || name.includes(" "));

/** The name of the letters that somebody types in a note. Two notes may become one: so it tells since when, and in which. */
export const nameAuthor = (version: number, author: string, noteId: string): string =>
  `${version}_${hashText(noteId).slice(0, 8)}:${author}`;

const hashText = (text: string): string => createHash("sha256").update(text).digest("hex");

/** The name of letters that came all at once. Whoever restores the same pin on another computer brings the same ones. */
export const nameWhole = ({ id, text }: NuvrelNote): string =>
  `${hashText(`${id} ${text}`).slice(0, 16)} whole`;

export const isNameOf = (author: string, name: string): boolean => writerOf(name) === author;

/** Nobody knows who has typed these letters: they came without a base, or all at once. */
export const isNobodys = (name: string): boolean => /^\w+: | whole$/.test(name);

/** How many people have typed these letters. */
export const countAuthors = (runs: Runs): number =>
  new Set(Array.from(runs, ({ author }) => writerOf(author))).size;

/**
 * The last name under which somebody has typed in a text. One from before another text took its place may have letters that aren't
 * here: in the note that the timer has cleared, or in what he has written on another computer meanwhile.
 */
export function findLastName({ ground, seen }: Letters, author: string): string | undefined {
  const isOpen = (name: string) => name === ground || versionOf(name) > versionOf(ground);
  return [...seen.keys()]
    .filter((name) => isNameOf(author, name) && isOpen(name) && seen.get(name)! < MAX_LETTERS)
    .sort((left, right) => versionOf(left) - versionOf(right))
    .at(-1);
}

/** The name of what he types next, from that version on. */
export function findName(
  { start = 0 }: TextHistory,
  letters: Letters,
  author: string,
  noteId: string,
  version: number,
): string {
  const last = findLastName(letters, author);
  return last !== undefined && versionOf(last) >= start ? last : nameAuthor(version, author, noteId);
}

/** Since when a name has been used. */
const versionOf = (name: string): number => Number(/^(\d+)[:_]/.exec(name)?.[1] ?? 0);
