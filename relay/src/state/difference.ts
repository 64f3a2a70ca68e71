type Members = Readonly<Record<string, unknown>>;

/**
 * What one JSON value has differently from another, itself JSON: the members that differ, null for one that is gone, or
 * the whole new value in a list of its own. Undefined when there is nothing.
 */
export function findDifference(known: unknown, value: unknown): Members | [unknown] | undefined {
  if (Object.is(known, value)) return undefined;
  if (!isHolder(known) || !isHolder(value) || Array.isArray(known) !== Array.isArray(value)) return [value];
  const members: [string, unknown][] = [];
  for (const name in value) {
    const member = findDifference(known[name], value[name]);
    if (member) members.push([name, member]);
  }
  for (const name in known) if (!Object.hasOwn(value, name)) members.push([name, null]);
  return members.length > 0 ? Object.fromEntries(members) : undefined;
}

/** The value that differs so from the known one; undefined when that isn't a difference. */
export function applyDifference(known: unknown, difference: unknown): unknown {
  if (Array.isArray(difference)) return difference[0];
  if (!isHolder(difference)) return undefined;
  const members = new Map(isHolder(known) ? Object.entries(known) : []);
  for (const [name, member] of Object.entries(difference))
    if (member === null) members.delete(name);
    else members.set(name, applyDifference(members.get(name), member));
  return Array.isArray(known) ? [...members.values()] : Object.fromEntries(members);
}

/** A record or a list. */
const isHolder = (value: unknown): value is Members => typeof value === "object" && value !== null;
