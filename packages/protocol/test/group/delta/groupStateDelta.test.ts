/*
 * Checks the differences that HeldState finds between two JSON values and the patches that
 * applyToSnapshot accepts. Random pairs make a round trip: a delta is found, turned into JSON text
 * and back, and applied to the earlier value, which must then serialize exactly like the later
 * one. Fixed cases settle which steps are chosen, where the limits lie, and which patches and base
 * values are refused. Both helpers turn a missing result into null, so no difference and a refused
 * patch are compared alike.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { HeldState } from "../../../src/group/channel/replica/heldState.js";
import { applyToSnapshot } from "../../../src/group/delta/groupStateDelta.js";
import { jsonBytes } from "../../../src/group/delta/json.js";
import { GROUP_STATE_DELTA_MAX_BYTES } from "../../../src/group/index.js";

const difference = (before: unknown, after: unknown) =>
  new HeldState(after).findDeltaFrom(new HeldState(before))?.patch ?? null;
const apply = (before: unknown, patch: unknown) =>
  applyToSnapshot(new HeldState(before), patch)?.value ?? null;

/**
 * Integer-like names such as "1" come first in an object whatever the order of insertion, and
 * `__proto__` and `constructor` exist on Object.prototype. Object.fromEntries makes `__proto__` an
 * own member, where an assignment would set the prototype.
 */
const name = fc.constantFrom("a", "b", "c", "é", "1", "0", "__proto__", "constructor", "");
const { value: json } = fc.letrec<{ value: unknown }>((tie) => ({
  value: fc.oneof(
    { maxDepth: 4 },
    fc.constantFrom<unknown>(null, true, 0, -1.5, 1e21, "", "text", "\ud800", '"'),
    fc.array(tie("value"), { maxLength: 3 }),
    fc.array(fc.tuple(name, tie("value")), { maxLength: 5 }).map((entries) => Object.fromEntries(entries)),
  ),
}));

test("a difference leads from any value to any other, to the letter, or there is none", () => {
  let found = 0;
  fc.assert(
    fc.property(json, json, (before, after) => {
      const next = new HeldState(after);
      const delta = next.findDeltaFrom(new HeldState(before));
      if (!delta) return;
      found++;
      expect([delta.nextBytes, next.bytes]).toEqual([jsonBytes(after), jsonBytes(after)]);
      const patch = JSON.parse(JSON.stringify(delta.patch));
      // Comparing text makes the order of members count, which toEqual would ignore.
      expect(JSON.stringify(apply(before, patch))).toBe(JSON.stringify(after));
    }),
    { numRuns: 2000 },
  );
  // Pairs without a delta return early, so without this floor the property could pass having
  // compared almost nothing.
  expect(found).toBeGreaterThan(500);
});

// Setting a new name puts it at the end: setting only `b` in { a, c } would give a, c, b. The
// member in between therefore needs the whole of `x` replaced.
test.each([
  ["nothing changed", { a: [1] }, { a: [1] }, []],
  ["a member more at the end", { a: 1 }, { a: 1, b: 2 }, [{ op: "set", path: ["b"], value: 2 }]],
  [
    "a member more in between",
    { x: { a: 1, c: 3 } },
    { x: { a: 1, b: 2, c: 3 } },
    [{ op: "set", path: ["x"], value: { a: 1, b: 2, c: 3 } }],
  ],
  ["a change in a list", { a: [1, 2] }, { a: [1, 3] }, [{ op: "set", path: ["a"], value: [1, 3] }]],
  ["a member less", { a: { b: 1, c: 2 } }, { a: { c: 2 } }, [{ op: "delete", path: ["a", "b"] }]],
])("%s", (_name, before, after, patch) => {
  expect(difference(before, after)).toEqual(patch);
});

test("128 steps are a difference, 129 are none; one of 256 KiB is sent, a byte more is not", () => {
  const counts = (count: number, value: number) =>
    Object.fromEntries(Array.from({ length: count }, (_, index) => [`n${index}`, value]));
  expect(difference(counts(128, 0), counts(128, 1))).toHaveLength(128);
  expect(difference(counts(129, 0), counts(129, 1))).toBeNull();

  // The length of the patch around an empty text. Each "x" adds one byte, so `text` fills the
  // serialized patch to exactly the limit.
  const frame = JSON.stringify([{ op: "set", path: ["a"], value: "" }]).length;
  const text = "x".repeat(GROUP_STATE_DELTA_MAX_BYTES - frame);
  const patch = difference({ a: "" }, { a: text });
  expect(apply({ a: "" }, patch)).toEqual({ a: text });
  expect(difference({ a: "" }, { a: `${text}x` })).toBeNull();
  // The applying side keeps the same limit, even for a patch that was not found by HeldState.
  expect(apply({ a: "" }, [{ op: "set", path: ["a"], value: `${text}x` }])).toBeNull();
});

const nested = (levels: number): unknown => (levels === 0 ? 1 : { a: nested(levels - 1) });

test("a peer's difference is refused whole when one step breaks a rule", () => {
  const base = { a: { b: 1 }, list: [{}] };
  // In the last patch the order is at fault: `n` does not exist yet when the first step needs it
  // as a parent.
  const refused: unknown[] = [
    null,
    [null],
    [{ op: "delete", path: ["missing"] }],
    [{ op: "delete", path: [] }],
    [{ op: "set", path: ["missing", "b"], value: 1 }],
    [{ op: "set", path: ["list", "0"], value: 1 }],
    [{ op: "set", path: ["a", "b", "c"], value: 1 }],
    [{ op: "set", path: ["a"], value: 1, extra: 1 }],
    [{ op: "delete", path: ["a"], value: 1 }],
    [{ op: "move", path: ["a"], value: 1 }],
    [{ op: "set", path: ["a"] }],
    [{ op: "set", path: ["__proto__"], value: {} }],
    [{ op: "set", path: ["a"], value: JSON.parse('[{"constructor":1}]') }],
    [{ op: "set", path: ["x".repeat(1025)], value: 1 }],
    [{ op: "set", path: ["a"], value: Number.POSITIVE_INFINITY }],
    [{ op: "set", path: ["a"], value: nested(32) }],
    [{ op: "set", path: [], value: null }],
    [
      { op: "set", path: ["n", "m"], value: 1 },
      { op: "set", path: ["n"], value: {} },
    ],
  ];
  for (const patch of refused) expect(apply(base, patch), JSON.stringify(patch)).toBeNull();
  // One level less than the refused nested(32): with the root around it, the result is 32 objects
  // deep.
  expect(apply(base, [{ op: "set", path: ["a"], value: nested(31) }])).toEqual({ ...base, a: nested(31) });
  // An empty path replaces the whole value, and each step works on the result of the one before.
  expect(
    apply(base, [
      { op: "set", path: [], value: {} },
      { op: "set", path: ["n"], value: {} },
      { op: "set", path: ["n", "m"], value: 1 },
    ]),
  ).toEqual({ n: { m: 1 } });
  // A `b` written to Object.prototype would show up on this empty object.
  expect(({} as Record<string, unknown>).b).toBeUndefined();
});

test("only safe JSON up to 16 MiB serves as a base", () => {
  const limit = 16 * 1024 * 1024;
  // 1e400 parses to Infinity, which JSON cannot express. The two quotes count as well, so limit -
  // 2 characters make exactly 16 MiB.
  const cases: [string, boolean][] = [
    ['{ "a": 1 }', true],
    ["1e400", false],
    ['{"prototype":1}', false],
    [`"${"x".repeat(limit - 2)}"`, true],
    [`"${"x".repeat(limit - 1)}"`, false],
  ];
  for (const [text, isSnapshot] of cases)
    expect(new HeldState(JSON.parse(text)).isSnapshot, text.slice(0, 20)).toBe(isSnapshot);
});
