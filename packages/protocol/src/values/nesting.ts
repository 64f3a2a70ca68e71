/** Far above what any record needs, far below the few thousand levels at which JSON can be read but not written. */
const MAX_NESTING = 64;

/**
 * Whether a value is nested shallowly enough to be written as JSON again. Records carry unknown fields along,
 * and one that could be read but never sent or stored would silence its whole room.
 */
export function hasBoundedNesting(value: unknown, levels: number = MAX_NESTING): boolean {
  if (typeof value !== "object" || value === null) return true;
  if (levels === 0) return false;
  if (Array.isArray(value)) {
    for (const item of value) if (!hasBoundedNesting(item, levels - 1)) return false;
    return true;
  }
  for (const key in value) {
    if (!hasBoundedNesting((value as Record<string, unknown>)[key], levels - 1)) return false;
  }
  return true;
}
