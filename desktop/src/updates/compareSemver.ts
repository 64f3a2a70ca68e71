/** Semantic Versioning 2.0.0, section 9 to 11. */

const NUMBER = "0|[1-9]\\d*";
const PRERELEASE_IDENTIFIER = `(?:${NUMBER}|\\d*[A-Za-z-][0-9A-Za-z-]*)`;
const BUILD_IDENTIFIER = "[0-9A-Za-z-]+";
const SEMVER_PATTERN = new RegExp(
  `^(${NUMBER})\\.(${NUMBER})\\.(${NUMBER})` +
    `(?:-(${PRERELEASE_IDENTIFIER}(?:\\.${PRERELEASE_IDENTIFIER})*))?` +
    `(?:\\+${BUILD_IDENTIFIER}(?:\\.${BUILD_IDENTIFIER})*)?$`,
);

type Order = -1 | 0 | 1;

/** The precedence of two versions; build identifiers don't count. Throws when one of them is no version. */
export function compareSemver(left: string, right: string): Order {
  const [a, b] = [parseSemver(left), parseSemver(right)];
  const numbers = compareLists(a.numbers, b.numbers);
  if (numbers) return numbers;
  if (!a.prerelease.length || !b.prerelease.length)
    return compare(Number(!a.prerelease.length), Number(!b.prerelease.length)); // the release ranks above
  return compareLists(a.prerelease, b.prerelease);
}

/** Throws when the text is no semantic version. Numbers stay texts: they may exceed what a number can hold. */
export function parseSemver(version: unknown): { numbers: string[]; prerelease: string[] } {
  const match = typeof version === "string" ? SEMVER_PATTERN.exec(version) : null;
  if (!match) throw new Error("Update version is not a supported semantic version.");
  return { numbers: match.slice(1, 4), prerelease: match[4]?.split(".") ?? [] };
}

function compareLists(left: string[], right: string[]): Order {
  for (let at = 0; at < Math.min(left.length, right.length); at++) {
    const order = compareIdentifiers(left[at]!, right[at]!);
    if (order) return order;
  }
  return compare(left.length, right.length);
}

function compareIdentifiers(left: string, right: string): Order {
  const [leftNumeric, rightNumeric] = [/^\d+$/.test(left), /^\d+$/.test(right)];
  if (leftNumeric !== rightNumeric) return leftNumeric ? -1 : 1;
  if (leftNumeric) return compare(BigInt(left), BigInt(right));
  return compare(left, right);
}

function compare<Value extends number | bigint | string>(left: Value, right: Value): Order {
  return left < right ? -1 : left > right ? 1 : 0;
}
