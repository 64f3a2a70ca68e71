type Fields = Record<string, unknown>;

/** The windows' equality: a missing field equals one that is present without a value. */
export const deepEqual = (left: unknown, right: unknown): boolean => isEqual(left, right, false);

/**
 * The documents' equality: records are equal only when they have the same fields, and -0 is 0, as JSON writes it on
 * the way to the next device.
 */
export const deepEqualSameKeys = (left: unknown, right: unknown): boolean => isEqual(left, right, true);

/** Whether two lists have the same length and the same items. */
export function hasSameItems<Item>(
  left: readonly Item[],
  right: readonly Item[],
  isSame: (left: Item, right: Item) => boolean = Object.is,
): boolean {
  if (left === right) return true;
  if (left.length !== right.length) return false;
  for (let index = 0; index < left.length; index++) if (!isSame(left[index]!, right[index]!)) return false;
  return true;
}

function isEqual(left: unknown, right: unknown, sameKeys: boolean): boolean {
  if (Object.is(left, right) || (sameKeys && left === right)) return true;
  if (typeof left !== "object" || typeof right !== "object" || left === null || right === null) return false;
  if (Array.isArray(left) || Array.isArray(right)) {
    if (!Array.isArray(left) || !Array.isArray(right) || left.length !== right.length) return false;
    return left.every((item, index) => isEqual(item, right[index], sameKeys));
  }
  return sameKeys
    ? hasSameFields(left as Fields, right as Fields)
    : hasSameValues(left as Fields, right as Fields);
}

function hasSameFields(left: Fields, right: Fields): boolean {
  const keys = Object.keys(left);
  return (
    keys.length === Object.keys(right).length &&
    keys.every((key) => Object.hasOwn(right, key) && isEqual(left[key], right[key], true))
  );
}

function hasSameValues(left: Fields, right: Fields): boolean {
  return (
    Object.keys(left).every((key) =>
      isEqual(left[key], Object.hasOwn(right, key) ? right[key] : undefined, false),
    ) && Object.keys(right).every((key) => Object.hasOwn(left, key) || right[key] === undefined)
  );
}
