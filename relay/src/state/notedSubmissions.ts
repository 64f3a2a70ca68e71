import {
  applyDifference,
  findDifference,
  isRecord,
  isValidLiveDocument,
  type LiveDocument,
  type TextRun,
} from "@vantorel/protocol";
import type { Submission } from "../merging/submissions.js";
import {
  createTextHistory,
  type TextHistory,
  type TextOrigin,
  type TextStep,
} from "../merging/textHistory.js";
import type { ClientSubmission, RelayRoom } from "../rooms/room.js";
import { normalizeAutoDeletedNotes } from "./normalize.js";

/**
 * What clients submitted last and how the texts have changed, as the change log tells it. Mostly lists of numbers, since
 * this is written at every keystroke: with names it takes twice the time.
 */
interface NotedTexts {
  /** Whatever the log has told before means nothing any more. */
  isWhole?: true;
  /** The client's id alone where the log has told its submission before. */
  submissions: (string | NotedSubmission)[];
  since: number;
  /** The steps that the log hasn't told before. */
  steps: NotedStep[];
  /** What the room had in common with its group, where the log hasn't told it before. */
  base?: NotedBase;
}

/** Nothing while they have the same, null when nobody knows, else the difference to the room's. */
type NotedBase = [] | [null] | [difference: unknown];

/** The document is told by its difference to the room's. */
type NotedSubmission = [
  clientId: string,
  deviceId: string,
  difference: unknown,
  originVersion: number,
  origins: [noteId: string, version: number, kept: number[] | null][],
  written: [noteId: string, ...stretches: number[]][],
  renames: [string, string][],
];

type NotedStep = [version: number, noteId: string, kept: number[] | null, formerId?: string | null];

/** What the log has told of a room. */
export interface ToldTexts {
  submissions: ReadonlySet<Submission>;
  history: TextHistory;
  base: RelayRoom["groupBase"];
}

/** A change that is on its way into the group counts as the room's own: nobody knows after a kill whether the group has it. */
export const findToldTexts = ({ submissions, textHistory, groupBase, meshBase }: RelayRoom): ToldTexts => ({
  submissions: new Set(submissions.values()),
  history: textHistory,
  base: groupBase === undefined ? meshBase : groupBase,
});

/** Whether there is anything that `told` lacks. */
export const hasNewTexts = (
  { submissions, history, base }: ToldTexts,
  told: ToldTexts | undefined,
): boolean =>
  history !== told?.history ||
  base !== told.base ||
  [...submissions].some((submission) => !told.submissions.has(submission));

/** The room's submissions and the steps of its texts as JSON, without those that the log has told before. */
export function encodeTexts(room: RelayRoom, told?: ToldTexts): string {
  const { base } = findToldTexts(room);
  const { since, steps } = room.textHistory;
  const last = told?.history.steps.at(-1);
  const noted: NotedTexts = {
    ...(!told && { isWhole: true }),
    submissions: Array.from(room.submissions, ([clientId, submission]) =>
      told?.submissions.has(submission) ? clientId : describe(clientId, submission, room.document),
    ),
    since,
    steps: steps.slice(last ? steps.lastIndexOf(last) + 1 : 0).map(describeStep),
    ...(base !== told?.base && { base: describeBase(room, base) }),
  };
  return JSON.stringify(noted);
}

function describeStep({ version, noteId, kept, formerId }: TextStep): NotedStep {
  const step = [version, noteId, writeRuns(kept)] as const;
  return formerId === undefined ? [...step] : [...step, formerId];
}

function describeBase({ document, autoDeletedNotes }: RelayRoom, base: RelayRoom["groupBase"]): NotedBase {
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
  clientId: string,
  { document, deviceId, originVersion, origins, written, renames = new Map() }: ClientSubmission,
  current: LiveDocument,
): NotedSubmission {
  return [
    clientId,
    deviceId,
    findDifference(current, document) ?? {},
    originVersion,
    Array.from(origins, ([noteId, { version, kept }]) => [noteId, version, writeRuns(kept)]),
    Array.from(written, ([noteId, stretches]) => [
      noteId,
      ...stretches.flatMap(({ start, end }) => [start, end]),
    ]),
    [...renames],
  ];
}

const writeRuns = (runs: readonly TextRun[] | null | undefined): number[] | null =>
  runs?.flatMap(({ from, to, length }) => [from, to, length]) ?? null;

/** Throws when they make no sense. */
function readRuns(numbers: number[] | null): TextRun[] | null {
  if (numbers === null) return null;
  if (!numbers.every((number) => Number.isSafeInteger(number) && number >= 0)) throw new Error("No runs.");
  return Array.from({ length: numbers.length / 3 }, (_, index) => {
    const [from, to, length] = numbers.slice(index * 3) as [number, number, number];
    return { from, to, length };
  });
}

/** What the log tells up to one of its lines. */
export interface ReadTexts {
  submissions: ReadonlyMap<string, ClientSubmission>;
  textHistory: TextHistory;
  groupBase?: RelayRoom["groupBase"];
}

/** A room as it is stored. */
interface NotedRoom {
  document?: unknown;
  autoDeletedNotes?: unknown;
}

/**
 * What the log has told after one more line; `room` is the room by then. A line that makes no sense ends all that
 * was known.
 */
export function followNotedTexts(
  told: ReadTexts | undefined,
  noted: unknown,
  { document, autoDeletedNotes }: NotedRoom,
): ReadTexts | undefined {
  if (noted === undefined) return told;
  try {
    const { isWhole, submissions, since, steps, base } = noted as NotedTexts;
    const earlier = isWhole ? undefined : told;
    const known = earlier?.textHistory.steps ?? [];
    const added = steps.map(
      ([version, noteId, kept, formerId]): TextStep => ({
        version,
        noteId,
        kept: readRuns(kept),
        ...(typeof formerId === "string" && { formerId }),
      }),
    );
    return {
      submissions: new Map(
        submissions.flatMap((submission): [string, ClientSubmission][] => {
          if (typeof submission !== "string") return [readSubmission(submission, document)];
          const submitted = earlier?.submissions.get(submission);
          return submitted ? [[submission, submitted]] : [];
        }),
      ),
      textHistory: { since, steps: [...known, ...added].filter(({ version }) => version > since) },
      groupBase: base ? readBase(base, { document, autoDeletedNotes }) : earlier?.groupBase,
    };
  } catch {
    return undefined;
  }
}

function readSubmission(
  [clientId, deviceId, difference, originVersion, origins, written, renames]: NotedSubmission,
  current: unknown,
): [string, ClientSubmission] {
  const document = applyDifference(current, difference);
  if (!isValidLiveDocument(document)) throw new Error("No document.");
  const submission: ClientSubmission = {
    document,
    deviceId,
    originVersion,
    origins: new Map(
      origins.map(([noteId, version, kept]): [string, TextOrigin] => {
        const runs = readRuns(kept);
        return [noteId, runs ? { version, kept: runs } : { version }];
      }),
    ),
    written: new Map(
      written.map(([noteId, ...numbers]) => [
        noteId,
        Array.from({ length: numbers.length / 2 }, (_, index) => ({
          start: numbers[index * 2]!,
          end: numbers[index * 2 + 1]!,
        })),
      ]),
    ),
    renames: new Map(renames),
  };
  return [clientId, submission];
}

/** What a room that was stored with this document knows, from what the log has told. */
export function readNotedTexts(
  told: unknown,
  document: LiveDocument,
): Pick<RelayRoom, "submissions" | "textHistory" | "groupBase"> {
  if (!isRecord(told)) return { submissions: new Map(), textHistory: createTextHistory(document) };
  const { submissions, textHistory, groupBase } = told as unknown as ReadTexts;
  return { submissions: new Map(submissions), textHistory, groupBase };
}
