/**
 * A row of slots, each of which the first taker keeps. The returned function gives `take` every slot of
 * [from, to) that is still free; taken slots are skipped in nearly constant time, so many overlapping
 * stretches cost no more than disjoint ones.
 */
export function createSlotClaims(
  count: number,
): (from: number, to: number, take: (slot: number) => void) => void {
  // Per slot the next one that may be free: itself while it is.
  const next = new Uint32Array(count + 1);
  for (let slot = 0; slot <= count; slot++) next[slot] = slot;

  const firstFree = (from: number): number => {
    let free = from;
    while (next[free] !== free) free = next[free]!;
    for (let slot = from; slot !== free; ) {
      const after = next[slot]!;
      next[slot] = free;
      slot = after;
    }
    return free;
  };

  return (from, to, take) => {
    for (let slot = firstFree(from); slot < to; slot = firstFree(slot)) {
      next[slot] = slot + 1;
      take(slot);
    }
  };
}
