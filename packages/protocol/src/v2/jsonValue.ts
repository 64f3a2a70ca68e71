/**
 * Throws a `TypeError` unless the value is plain JSON data that the other end gets back unchanged: nothing
 * absent, no functions, no instances of classes, no holes, no cycles.
 */
export function assertJsonValue(value: unknown): void {
  walk(value, new Set());
}

function walk(value: unknown, path: Set<object>): void {
  if (value === null || typeof value === "string" || typeof value === "boolean") return;
  if (typeof value === "number" && Number.isFinite(value)) return;
  if (typeof value !== "object" || path.has(value)) throw invalidValue();
  path.add(value);
  if (Array.isArray(value)) {
    for (let index = 0; index < value.length; index++) {
      if (!Object.hasOwn(value, index)) throw invalidValue();
      walk(value[index], path);
    }
  } else {
    const prototype: unknown = Object.getPrototypeOf(value);
    if (prototype !== Object.prototype && prototype !== null) throw invalidValue();
    for (const key of Object.keys(value)) walk((value as Record<string, unknown>)[key], path);
  }
  path.delete(value);
}

const invalidValue = () => new TypeError("Invalid secure JSON value.");
