import {
  type AutoDeletedNote,
  type EditHistoryEntry,
  hasSameContent,
  type NuvrelNote,
  rememberEach,
} from "@vantorel/protocol";
import {
  type Continuation,
  countLost,
  EMPTY_HISTORY,
  joinChanges,
  type NoteHistory,
  recordChange,
  repeatChange,
} from "../../undo/noteHistory.js";
import type { PinCardSize, PinPosition } from "../geometry/board.js";
import { isManualPinSize } from "../geometry/cardSize.js";
import type { BoardLayout } from "./boardRecords.js";

/** Actions that can be taken back. Of more, what was done to the same pins is joined, and only then older ones are forgotten. */
const MAX_STEPS = 100;

/** Before an action, and after it. */
type Change<Value> = readonly [from: Value, to: Value];

interface Place {
  readonly position: PinPosition | undefined;
  /** Where the user chose it: what was measured is nobody's action. */
  readonly size: PinCardSize | undefined;
}

/** What an action did to one pin. */
export interface PinChange {
  readonly id: string;
  readonly place: Change<Place>;
  /** The pin's content where the action changed it; null while there was no such pin. */
  readonly note?: Change<NuvrelNote | null>;
  /** The entry of the history that holds the pin since it was deleted. */
  readonly historyId?: string;
}

/**
 * What one action did, and nothing else: to take it back leaves alone what others did meanwhile, and what was done here
 * without a step of its own.
 */
export interface BoardStep {
  readonly pins: readonly PinChange[];
  /** From back to front. */
  readonly order: Change<readonly string[]>;
  /** The pins went to the history, and go there again when this is repeated. */
  readonly isDeletion?: boolean;
  /** Older entries of the history that had to leave it for the step's pins. */
  readonly pushedOut?: readonly AutoDeletedNote[];
}

export interface BoardHistory {
  readonly done: readonly BoardStep[];
  readonly undone: readonly BoardStep[];
  /** Entries of the history with what was written in pins that undos have emptied. They leave it when a redo brings that back. */
  readonly emptied: readonly AutoDeletedNote[];
  /** Older entries that had to leave it for those, newest first. */
  readonly pushedOut: readonly AutoDeletedNote[];
}

export const EMPTY_BOARD_HISTORY: BoardHistory = { done: [], undone: [], emptied: [], pushedOut: [] };

/** Pins that the action created, changed or deleted; others only moved. */
export type NoteChanges = ReadonlyMap<string, Pick<PinChange, "note" | "historyId">>;

function placeOf({ positions, sizes }: BoardLayout, id: string): Place {
  const size = sizes.get(id);
  return { position: positions.get(id), size: isManualPinSize(size) ? size : undefined };
}

/** Describes an action by the layouts around it. Only the places of the named pins are its own. */
export function describeStep(
  before: BoardLayout,
  after: BoardLayout,
  ids: Iterable<string>,
  notes: NoteChanges = new Map(),
  deletion: Pick<BoardStep, "isDeletion" | "pushedOut"> = {},
): BoardStep {
  const pins = Array.from(new Set([...ids, ...notes.keys()]), (id) => ({
    id,
    place: [placeOf(before, id), placeOf(after, id)] as const,
    ...notes.get(id),
  }));
  return { pins, order: [before.order, after.order], ...deletion };
}

/**
 * A new action, or more of the newest: what was taken back before it can't be repeated any more. Who takes back or repeats something
 * in the open pin goes the same way here, whatever was done elsewhere since.
 */
export function recordStep(
  history: BoardHistory,
  step: BoardStep,
  continuation?: Continuation,
): BoardHistory {
  const { done, undone } = history;
  const without = (steps: readonly BoardStep[], left: BoardStep) => steps.filter((other) => other !== left);
  const takenBack = continuation === "undone" && findSameWay(done, step, 0);
  if (takenBack)
    return { ...history, done: without(done, takenBack), undone: [...undone, reverseStep(step)] };
  const repeated = continuation === "redone" && findSameWay(undone, step, 1);
  if (repeated) return { ...history, done: [...done, step], undone: without(undone, repeated) };
  const newest = done.at(-1);
  const extended = continuation === "continued" && newest ? joinSteps(newest, step) : null;
  return {
    ...EMPTY_BOARD_HISTORY,
    done: extended ? [...done.slice(0, -1), extended] : [...makeRoom(done), step],
  };
}

const reverse = <Value>([from, to]: Change<Value>): Change<Value> => [to, from];

const reverseStep = ({ pins, order }: BoardStep): BoardStep => ({
  order: reverse(order),
  pins: pins.map(({ id, place, note }) => ({
    id,
    place: reverse(place),
    ...(note && { note: reverse(note) }),
  })),
});

/** The newest of the steps that wrote in the same pin, where this one leads to before (0) or after (1) that. */
function findSameWay(
  steps: readonly BoardStep[],
  { pins: [pin] }: BoardStep,
  side: 0 | 1,
): BoardStep | undefined {
  const known = steps.findLast(({ pins: [change] }) => change?.id === pin?.id && change && findEdit(change));
  const [way, wanted] = [known?.pins[0], pin].map((change) => change && findEdit(change));
  if (!way || !wanted) return undefined;
  const [from, to] = side === 0 ? [way.localAfter, way.before] : [way.before, way.localAfter];
  return hasSameContent(repeatChange(from, to, wanted.before), wanted.localAfter) ? known : undefined;
}

/** Room for one more, which stays a step of its own. */
function makeRoom(steps: readonly BoardStep[]): readonly BoardStep[] {
  if (steps.length < MAX_STEPS) return steps;
  for (const [index, second] of steps.slice(1).entries()) {
    const joined = joinSteps(steps[index]!, second, 0);
    if (joined) return steps.toSpliced(index, 2, joined);
  }
  return steps.slice(1);
}

/**
 * Two steps as one that moved the same pins, or wrote in them; null for others, and where more letters and drawings than that
 * have stood in a pin only between the two.
 */
function joinSteps(first: BoardStep, second: BoardStep, mostLost = Infinity): BoardStep | null {
  if (first.pins.length !== second.pins.length) return null;
  const pins: PinChange[] = [];
  for (const [index, later] of second.pins.entries()) {
    const joined = joinPinChanges(first.pins[index]!, later, mostLost);
    if (!joined) return null;
    pins.push(joined);
  }
  return { ...second, order: [first.order[0], second.order[1]], pins };
}

function joinPinChanges(earlier: PinChange, later: PinChange, mostLost: number): PinChange | null {
  if (earlier.id !== later.id) return null;
  const place = [earlier.place[0], later.place[1]] as const;
  if (!earlier.note && !later.note) return { ...later, place };
  const [first, second] = [findEdit(earlier), findEdit(later)];
  if (!first || !second || countLost(first, second) > mostLost) return null;
  const { before, localAfter } = joinChanges(first, second);
  return { ...later, place, note: [before, localAfter] };
}

/**
 * What was written in a pin; null where it came, went or only moved. Always the same object, by which its measure is remembered:
 * with a full history, each letter asks for that of all steps, which took 100 ms in a pin with 3000 drawings.
 */
const findEdit = rememberEach(({ note }: PinChange): EditHistoryEntry | null => {
  const [before, localAfter] = note ?? [];
  return before && localAfter ? { before, localAfter } : null;
});

/** What was done in a pin, for whoever opens it again. */
export function readNoteHistory({ done, undone }: BoardHistory, pinId: string): NoteHistory {
  const findEdits = (steps: readonly BoardStep[]) =>
    steps.flatMap(({ pins }) => pins.flatMap((pin) => (pin.id === pinId && findEdit(pin)) || []));
  const record = { kind: "editing" } as const;
  const history = findEdits(done).reduce((all, edit) => recordChange(all, edit, record), EMPTY_HISTORY);
  return { ...history, undone: findEdits(undone).map((edit) => ({ ...record, ...edit })) };
}

/** The layout with the step's pins where they were before it (0) or after it (1). */
export function applyLayout<Layout extends BoardLayout>(
  layout: Layout,
  step: BoardStep,
  side: 0 | 1,
): Layout {
  const positions = new Map(layout.positions);
  const sizes = new Map(layout.sizes);
  const put = <Value>(
    values: Map<string, Value>,
    id: string,
    from: Value | undefined,
    to: Value | undefined,
  ) => {
    if (from === to) return;
    if (to) values.set(id, to);
    else values.delete(id);
  };
  for (const { id, place } of step.pins) {
    const [from, to] = [place[1 - side]!, place[side]];
    put(positions, id, from.position, to.position);
    put(sizes, id, from.size, to.size);
  }
  const [from, to] = step.order;
  const order = from === to ? layout.order : restoreOrder(layout.order, step.order[side]);
  return { ...layout, positions, sizes, order, isManual: true };
}

/** The wanted order, in which pins that it doesn't know lie above the same pin as now. */
function restoreOrder(current: readonly string[], wanted: readonly string[]): readonly string[] {
  const known = new Set(wanted);
  const above = new Map<string | undefined, string[]>();
  let below: string | undefined;
  for (const id of current)
    if (known.has(id)) below = id;
    else above.set(below, [...(above.get(below) ?? []), id]);
  return [...(above.get(undefined) ?? []), ...wanted.flatMap((id) => [id, ...(above.get(id) ?? [])])];
}

/**
 * A deleted pin was brought back by hand: taking back its deletion must not bring it a second time. The entry is that of the
 * deletion, or what others have put in its place.
 */
export function forgetDeletion(history: BoardHistory, entry: AutoDeletedNote): BoardHistory {
  const isIt = ({ id, historyId }: PinChange) => historyId === entry.id || id === entry.note.id;
  const forget = (step: BoardStep): BoardStep[] => {
    const pins = step.pins.filter((change) => !isIt(change));
    if (pins.length === step.pins.length) return [step];
    // An undo of nothing would be a key that does nothing.
    return pins.length === 0 ? [] : [{ ...step, pins }];
  };
  return { ...history, done: history.done.flatMap(forget), undone: history.undone.flatMap(forget) };
}

/** The history of pins that came back under new ids. */
export function renamePins(history: BoardHistory, names: ReadonlyMap<string, string>): BoardHistory {
  if (names.size === 0) return history;
  const rename = (step: BoardStep): BoardStep => renameInStep(step, names);
  return { ...history, done: history.done.map(rename), undone: history.undone.map(rename) };
}

export function renameInStep(step: BoardStep, names: ReadonlyMap<string, string>): BoardStep {
  const nameOf = (id: string) => names.get(id) ?? id;
  const renameNote = (note: NuvrelNote | null) => note && { ...note, id: nameOf(note.id) };
  const isNamed = (ids: readonly string[]) => ids.some((id) => names.has(id));
  const renameOrder = (ids: readonly string[]) => (isNamed(ids) ? ids.map(nameOf) : ids);
  const [before, after] = step.order;
  const order = renameOrder(before);
  return {
    ...step,
    order: [order, before === after ? order : renameOrder(after)],
    pins: step.pins.map((change) =>
      names.has(change.id)
        ? {
            ...change,
            id: nameOf(change.id),
            ...(change.note && { note: [renameNote(change.note[0]), renameNote(change.note[1])] as const }),
          }
        : change,
    ),
  };
}
