/**
 * Freezes a value of JSON data with all that is in it. What is frozen already counts as done: from one state to the
 * next most records stay the same.
 */
export function freezeDeep<Value>(value: Value): Value {
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return value;
  Object.freeze(value);
  for (const item of Object.values(value)) freezeDeep(item);
  return value;
}
