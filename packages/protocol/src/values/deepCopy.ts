/** A copy of JSON data that shares no record or list with its source. */
export function deepCopy<T>(value: T): T {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map(deepCopy) as T;
  // The spread makes own fields of every key, also of "__proto__", which an assignment would not.
  const copy = { ...value } as Record<string, unknown>;
  for (const key of Object.keys(copy)) {
    const field = copy[key];
    if (typeof field === "object" && field !== null) copy[key] = deepCopy(field);
  }
  return copy as T;
}
