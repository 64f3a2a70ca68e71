import { deepCopy } from "../../values/deepCopy.js";
import { deepEqual } from "../../values/equality.js";

/** The target's value where only the target changed it since the base, else the current one; always a copy. */
export function mergeValueThreeWay<T>(target: T, base: T, current: T): T {
  return deepCopy(!deepEqual(target, base) && deepEqual(current, base) ? target : current);
}

/**
 * Repeats on the current list what the target added, changed or removed since the base. An item that the current
 * list changed or removed itself stays as it has it. Every item of the result is a copy.
 */
export function mergeListByIdThreeWay<T extends { id: string }>(
  target: readonly T[],
  base: readonly T[],
  current: readonly T[],
): T[] {
  if (deepEqual(current, base)) return deepCopy([...target]);
  const targetById = new Map(target.map((item) => [item.id, item]));
  const baseById = new Map(base.map((item) => [item.id, item]));
  const merged = current.flatMap((item) => {
    const known = baseById.get(item.id);
    if (!known || !deepEqual(item, known)) return [item];
    return targetById.get(item.id) ?? [];
  });
  const ids = new Set(merged.map((item) => item.id));
  for (const [index, item] of target.entries()) {
    if (baseById.has(item.id) || ids.has(item.id)) continue;
    ids.add(item.id);
    merged.splice(index, 0, item);
  }
  return deepCopy(merged);
}

/** The name under which lists are merged whose items the caller goes on to change. */
export const mergeListByIdThreeWayCopy = mergeListByIdThreeWay;
