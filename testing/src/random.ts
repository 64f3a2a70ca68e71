/**
 * Gives repeatable random numbers: the state lives in a closure, so equal seeds give equal
 * sequences, and an item can be picked from a list with them.
 */
export type Random = () => number;

/** Numbers from 0 to 1 that the seed alone decides (Mulberry32). */
export function createRandom(seed: number): Random {
  let state = seed * 0x9e3779b9;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/**
 * The list must not be empty: the index would be 0 and the result undefined.
 */
export const pick = <Item>(random: Random, items: readonly Item[]): Item =>
  items[Math.floor(random() * items.length)]!;
