/*
 * Works out which layout records to write when pins go from one room to another, without writing
 * any itself. Both entry points read the two rooms into `Layout` objects, join them, and turn the
 * result into key and value pairs under the destination's keys. The first lets the destination win
 * wherever it has an entry. The late one starts from the same join, but compares the source with
 * its values at the time of the move and lets what differs win. Nothing is remembered between the
 * calls, so the caller has to hand those earlier values in.
 */
import { deepEqual } from "@vantorel/protocol";
import {
  pinBoardManualKey,
  pinBoardOrderKey,
  pinBoardPositionsKey,
  pinBoardSizesKey,
  pinBoardViewportKey,
} from "../storage/storageKeys.js";
import {
  type LayoutReader,
  readPinBoardManualFlag,
  readPinBoardOrder,
  readPinBoardPositions,
  readPinBoardSizes,
  readPinBoardViewport,
} from "./boardLayoutRecords.js";

/**
 * A change for the caller to carry out. `listWrites` skips null values, so none of the writes made
 * here removes a key.
 */
export interface PinBoardLayoutWrite {
  key: string;
  /** Null removes the key. */
  value: string | null;
}

const readLayout = (storage: LayoutReader, code: string) => ({
  positions: readPinBoardPositions(storage, pinBoardPositionsKey(code)),
  sizes: readPinBoardSizes(storage, pinBoardSizesKey(code)),
  order: readPinBoardOrder(storage, pinBoardOrderKey(code)),
  viewport: readPinBoardViewport(storage, pinBoardViewportKey(code)),
  isManual: readPinBoardManualFlag(storage, pinBoardManualKey(code)),
});

type Layout = ReturnType<typeof readLayout>;
type Entries<Entry> = ReadonlyMap<string, Entry> | null;

/** The destination's entries with those of the source's moving pins that it lacks, or that `isNewer` prefers. */
function joinEntries<Entry>(
  source: Entries<Entry>,
  destination: Entries<Entry>,
  pinIds: ReadonlySet<string>,
  isNewer: (id: string, entry: Entry) => boolean = () => false,
): Entries<Entry> {
  // Null only when neither side has a map. An empty map is still a record and ends up as `{}`.
  if (!source && !destination) return null;
  const joined = new Map(destination);
  for (const [id, entry] of source ?? [])
    if (pinIds.has(id) && (!joined.has(id) || isNewer(id, entry))) joined.set(id, entry);
  return joined;
}

const listWrites = (code: string, { positions, sizes, order, viewport, isManual }: Layout) => {
  const write = (key: string, value: unknown): PinBoardLayoutWrite[] =>
    value === null ? [] : [{ key, value: JSON.stringify(value) }];
  return [
    ...write(pinBoardPositionsKey(code), positions && Object.fromEntries(positions)),
    ...write(pinBoardSizesKey(code), sizes && Object.fromEntries(sizes)),
    ...write(pinBoardOrderKey(code), order),
    ...write(pinBoardViewportKey(code), viewport),
    ...write(pinBoardManualKey(code), isManual),
  ];
};

function joinLayouts(source: Layout, destination: Layout, pinIds: ReadonlySet<string>): Layout {
  const positions = joinEntries(source.positions, destination.positions, pinIds);
  // `joinEntries` starts from the destination's entries, so the size grows only by pins that had
  // no position there. With A and B there and C arriving, 3 > 2 makes the board manual, even if
  // neither room had the flag.
  const hasNewPositions = (positions?.size ?? 0) > (destination.positions?.size ?? 0);
  const hasFlag = source.isManual !== null || destination.isManual !== null;
  // Moving pins go behind the destination's own, and the Set keeps an id's first place: [A, B]
  // joined with [B, C] gives [A, B, C].
  const moving = source.order?.filter((id) => pinIds.has(id)) ?? [];
  return {
    positions,
    sizes: joinEntries(source.sizes, destination.sizes, pinIds),
    order: source.order || destination.order ? [...new Set([...(destination.order ?? []), ...moving])] : null,
    viewport: destination.viewport ?? source.viewport,
    isManual:
      hasFlag || hasNewPositions
        ? source.isManual === true || destination.isManual === true || hasNewPositions
        : null,
  };
}

/** Takes the places of the moving pins along. What the destination has already stays as it is. */
export const mergePinBoardLayout = (
  storage: LayoutReader,
  sourceCode: string,
  destinationCode: string,
  pinIds: ReadonlySet<string>,
): PinBoardLayoutWrite[] =>
  listWrites(
    destinationCode,
    joinLayouts(readLayout(storage, sourceCode), readLayout(storage, destinationCode), pinIds),
  );

/**
 * The same after the move: what the user has arranged in the source room since counts more than what the destination has.
 * `earlier` holds the source room's layout values of the move, by key.
 */
export function mergeLatePinBoardLayout(
  storage: LayoutReader,
  sourceCode: string,
  destinationCode: string,
  pinIds: ReadonlySet<string>,
  earlier: Readonly<Record<string, string | null>> = {},
): PinBoardLayoutWrite[] {
  const source = readLayout(storage, sourceCode);
  const destination = readLayout(storage, destinationCode);
  // Sends the earlier values through the same readers, so that both sides of the comparison have
  // the same shape. A key that `earlier` lacks reads as null, and then whatever the source has now
  // counts as changed.
  const before = readLayout({ getItem: (key) => earlier[key] ?? null }, sourceCode);
  const joined = joinLayouts(source, destination, pinIds);
  // A source value that is null now never wins, even if there was one before.
  const pickChanged = <Value>(now: Value | null, then: Value | null, other: Value | null) =>
    now !== null && !deepEqual(now, then) ? now : other;
  const isOrderChanged = source.order !== null && !deepEqual(source.order, before.order);
  // Here the source comes first: [C, A] and [A, B] give [C, A, B] after the Set, if `pinIds` has
  // all three.
  const order = [...(source.order ?? []), ...(destination.order ?? [])].filter((id) => pinIds.has(id));
  return listWrites(destinationCode, {
    positions: joinEntries(
      source.positions,
      destination.positions,
      pinIds,
      (id, entry) => !deepEqual(entry, before.positions?.get(id)),
    ),
    sizes: joinEntries(
      source.sizes,
      destination.sizes,
      pinIds,
      (id, entry) => !deepEqual(entry, before.sizes?.get(id)),
    ),
    order: isOrderChanged ? [...new Set(order)] : joined.order,
    viewport: pickChanged(source.viewport, before.viewport, joined.viewport),
    isManual: pickChanged(source.isManual, before.isManual, joined.isManual),
  });
}
