import type { NoteColor, NuvrelNote } from "@vantorel/protocol";
import { holdsMatch } from "../preview/findMatches.js";

/** Answers again at once as long as it is asked the same: the board is drawn far more often than its pins change. */
export function rememberLast<Inputs extends readonly unknown[], Result>(
  compute: (...inputs: Inputs) => Result,
): (...inputs: Inputs) => Result {
  let last: { inputs: Inputs; result: Result } | undefined;
  return (...inputs) => {
    if (!last || inputs.some((input, index) => input !== last!.inputs[index]))
      last = { inputs, result: compute(...inputs) };
    return last.result;
  };
}

export const sortNewestFirst = (pins: readonly NuvrelNote[]): readonly NuvrelNote[] =>
  pins.toSorted((first, second) => second.updatedAt - first.updatedAt);

/** Newest first, but for one pin that keeps the place it had at that time. */
export function sortAround(pins: readonly NuvrelNote[], kept: NuvrelNote | null): readonly NuvrelNote[] {
  const timeOf = ({ id, updatedAt }: NuvrelNote) => (id === kept?.id ? kept.updatedAt : updatedAt);
  return pins.toSorted((first, second) => timeOf(second) - timeOf(first));
}

/** The open pin stays, whatever colour it gets meanwhile. */
export const filterPins = (
  pins: readonly NuvrelNote[],
  colors: readonly NoteColor[],
  openId: string | null = null,
): readonly NuvrelNote[] =>
  colors.length === 0
    ? pins
    : pins.filter(({ id, color }) => id === openId || colors.includes(color ?? "default"));

export const searchPins = (pins: readonly NuvrelNote[], query: string): readonly NuvrelNote[] =>
  query.trim() === "" ? pins : pins.filter((pin) => holdsMatch(pin, query));

/** From back to front: pins that nobody has put anywhere yet lie at the back. */
export function sortBackToFront(pins: readonly NuvrelNote[], order: readonly string[]): readonly string[] {
  const present = new Set(pins.map(({ id }) => id));
  const ordered = new Set(order);
  return [
    ...pins.map(({ id }) => id).filter((id) => !ordered.has(id)),
    ...order.filter((id) => present.has(id)),
  ];
}
