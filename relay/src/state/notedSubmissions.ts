import {
  applyDifference,
  findDifference,
  findRunChanges,
  isRecord,
  isValidLiveDocument,
  type Letters,
  type LiveDocument,
  type RunChange,
  Runs,
  rememberPairs,
} from "@vantorel/protocol";
import { createTextHistory, type TextHistory, type TextStep } from "../merging/textHistory.js";
import type { ClientSubmission, RelayRoom } from "../model/room.js";
import { normalizeAutoDeletedNotes } from "./normalize.js";

/**
 * What clients submitted last and how the texts have changed, as the disk has it. Mostly lists of numbers, since
 * this is written at every keystroke: with names it takes twice the time.
 */
interface NotedTexts {
  /** The submitter alone where its submission was told before. */
  submissions: (string | NotedSubmission)[];
  since: number;
  /** Those that weren't told before. */
  steps: NotedStep[];
  /** The present letters of the notes whose text has changed. */
  texts: [noteId: string, NotedLetters][];
  /** What the room had in common with its group, where that wasn't told before. */
  base?: NotedBase;
}

/** Nothing while they have the same, null when nobody knows, else the difference to the room's. */
type NotedBase = [] | [null] | [difference: unknown];

/** The document is told by its difference to the room's. */
type NotedSubmission = [
  submitter: string,
  deviceId: string,
  difference: unknown,
  originVersion: number,
  letters: [noteId: string, NotedLetters | null][],
  renames: [string, string][],
];

type NotedChange = [start: number, end: number, ...runs: [author: string, first: number, length: number][]];

/** Whole, or without a ground: then by their difference to the room's, or to those that were told last of the note. */
type NotedLetters = [ground: string | null, changes: NotedChange[], seen: [author: string, last: number][]];

/** Last comes what the note had before: its letters, or another id. */
type NotedStep = [version: number, noteId: string, before: NotedLetters | null | string];

/** What a room remembers of those who write in it. */
export type RoomMemory = Readonly<Pick<RelayRoom, "submissions" | "textHistory" | "groupBase">>;

/** What is new of that since the room was as in `before`; undefined when nothing is. */
export function describeTexts(room: RelayRoom, before: RelayRoom): NotedTexts | undefined {
  const { groupBase, submissions, textHistory } = room;
  const isKnown = ([submitter, submission]: [string, ClientSubmission]) =>
    before.submissions.get(submitter) === submission;
  if (
    textHistory === before.textHistory &&
    groupBase === before.groupBase &&
    submissions.size === before.submissions.size &&
    [...submissions].every(isKnown)
  )
    return undefined;
  return {
    submissions: Array.from(submissions, (submission) =>
      isKnown(submission) ? submission[0] : describe(...submission, room),
    ),
    ...describeHistory(textHistory, before.textHistory),
    ...(groupBase !== before.groupBase && { base: describeBase(room) }),
  };
}

type NotedHistory = Pick<NotedTexts, "since" | "steps" | "texts">;

/** The letters of a note are told in the order in which it had them, each time by what is different. */
function describeHistory({ since, letters, steps }: TextHistory, told: TextHistory): NotedHistory {
  const known = new Map(told.letters);
  const tell = (noteId: string, own: Letters): NotedLetters => {
    const noted = describeLetters(own, known.get(noteId));
    known.set(noteId, own);
    return noted;
  };
  const last = told.steps.at(-1);
  const added = steps.slice(last ? steps.lastIndexOf(last) + 1 : 0);
  const noted = added.map(({ version, noteId, formerId, before }): NotedStep => {
    return [version, noteId, formerId ?? (before ? tell(noteId, before) : null)];
  });
  const changed = [...letters].filter(([noteId, own]) => own !== known.get(noteId));
  return { since, steps: noted, texts: changed.map(([noteId, own]) => [noteId, tell(noteId, own)]) };
}

const NO_LETTERS: Letters = { ground: "", runs: Runs.of([]), seen: new Map() };

const writeChange = ({ start, end, runs }: RunChange): NotedChange => [
  start,
  end,
  ...Array.from(runs, ({ author, first, length }): [string, number, number] => [author, first, length]),
];

/** Throws when it makes no sense. */
function readChange([start, end, ...runs]: NotedChange): RunChange {
  const isSound = ([author, first, length]: (typeof runs)[number]) =>
    typeof author === "string" && Number.isSafeInteger(first) && length > 0;
  if (!runs.every(isSound)) throw new Error("No letters.");
  return { start, end, runs: Runs.of(runs.map(([author, first, length]) => ({ author, first, length }))) };
}

const describeLetters = (letters: Letters, known = NO_LETTERS): NotedLetters =>
  letters === known ? [null, [], []] : compareLetters(letters, known);

/** Each state file tells the last hundreds of steps again: to compare them all takes 50 ms, in which nobody's letter comes in. */
const compareLetters = rememberPairs((letters: Letters, known: Letters): NotedLetters => {
  const { ground, seen } = letters;
  const from = known.ground === ground ? known : NO_LETTERS;
  const isNew = ([author, last]: [string, number]) => from.seen.get(author) !== last;
  const changes = findRunChanges(from, letters).map(writeChange);
  return [from === NO_LETTERS ? ground : null, changes, [...seen].filter(isNew)];
});

function readLetters([ground, noted, seen]: NotedLetters, known = NO_LETTERS): Letters {
  const from = ground === null ? known : { ...NO_LETTERS, ground };
  return {
    ...from,
    runs: from.runs.change(noted.map(readChange)),
    seen: new Map([...from.seen, ...seen]),
  };
}

function describeBase({ document, autoDeletedNotes, groupBase: base }: RelayRoom): NotedBase {
  if (!base) return base === null ? [null] : [];
  const { history } = base;
  return [
    findDifference({ document, autoDeletedNotes }, { document: base.document, autoDeletedNotes: history }) ??
      {},
  ];
}

function readBase([difference]: NotedBase, room: NotedRoom): RelayRoom["groupBase"] {
  if (difference === undefined || difference === null) return difference;
  const { document, autoDeletedNotes } = applyDifference(room, difference) as NotedRoom;
  // Without it nothing of the room counts as deleted.
  return isValidLiveDocument(document)
    ? { document, history: normalizeAutoDeletedNotes(autoDeletedNotes), deletedPinIds: [] }
    : null;
}

function describe(
  submitter: string,
  { document, deviceId, originVersion, letters, renames }: ClientSubmission,
  { document: current, textHistory }: RelayRoom,
): NotedSubmission {
  return [
    submitter,
    deviceId,
    findDifference(current, document) ?? {},
    originVersion,
    Array.from(letters, ([noteId, own]) => [
      noteId,
      own && describeLetters(own, textHistory.letters.get(noteId)),
    ]),
    [...renames],
  ];
}

/** A room as it is stored. */
type NotedRoom = Readonly<Record<string, unknown>>;

/**
 * What the disk has told by now; `room` is the room by then. What makes no sense ends all that was known.
 */
export function followNotedTexts(
  told: RoomMemory | undefined,
  noted: unknown,
  { document, autoDeletedNotes }: NotedRoom,
): RoomMemory | undefined {
  if (noted === undefined) return told;
  try {
    const { submissions, base, ...history } = noted as NotedTexts;
    const textHistory = followHistory(
      told?.textHistory ?? createTextHistory(document as LiveDocument),
      history,
    );
    return {
      submissions: new Map(
        submissions.flatMap((submission): [string, ClientSubmission][] => {
          if (typeof submission !== "string") return [readSubmission(submission, document, textHistory)];
          const submitted = told?.submissions.get(submission);
          return submitted ? [[submission, submitted]] : [];
        }),
      ),
      textHistory,
      groupBase: base ? readBase(base, { document, autoDeletedNotes }) : told?.groupBase,
    };
  } catch {
    return undefined;
  }
}

function followHistory(known: TextHistory, { since, steps, texts }: NotedHistory): TextHistory {
  const letters = new Map(known.letters);
  const read = (noteId: string, noted: NotedLetters): Letters => {
    const own = readLetters(noted, letters.get(noteId));
    letters.set(noteId, own);
    return own;
  };
  const added = steps.map(
    ([version, noteId, before]): TextStep =>
      typeof before === "string"
        ? { version, noteId, formerId: before }
        : { version, noteId, before: before && read(noteId, before) },
  );
  for (const [noteId, noted] of texts) read(noteId, noted);
  return { since, letters, steps: [...known.steps, ...added].filter(({ version }) => version > since) };
}

/** Throws where it lacks a list; what is in its notes is looked at when all are read. */
function readSubmission(
  [submitter, deviceId, difference, originVersion, letters, renames]: NotedSubmission,
  current: unknown,
  history: TextHistory,
): [string, ClientSubmission] {
  const submission: ClientSubmission = {
    document: applyDifference(current, difference) as LiveDocument,
    deviceId,
    originVersion,
    letters: new Map(
      letters.map(([noteId, own]) => [noteId, own && readLetters(own, history.letters.get(noteId))]),
    ),
    renames: new Map(renames),
  };
  return [submitter, submission];
}

/** What a room that was stored with this document knows, from what the disk has told. */
export function readNotedTexts(told: unknown, document: LiveDocument): RoomMemory {
  if (!isRecord(told)) return { submissions: new Map(), textHistory: createTextHistory(document) };
  const { submissions, textHistory, groupBase } = told as unknown as RoomMemory;
  // Once they are all read: a burst of letters tells thousands.
  const sound = [...submissions].filter(([, submission]) => isValidLiveDocument(submission.document));
  return { submissions: new Map(sound), textHistory, groupBase };
}
