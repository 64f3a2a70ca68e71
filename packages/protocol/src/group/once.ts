export type Rule = (value: unknown) => boolean;

/**
 * Tests each value once. Most of a state stays the same from change to change, and a value that was written is never
 * altered, only replaced.
 */
export function once(rule: Rule): Rule {
  const valid = new WeakSet<object>();
  return (value) => {
    if (typeof value !== "object" || value === null) return rule(value);
    if (valid.has(value)) return true;
    if (!rule(value)) return false;
    valid.add(value);
    return true;
  };
}
