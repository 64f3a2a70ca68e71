import { sha256HexOfText } from "./incrementalSha256.js";

/**
 * The one text of a JSON value, the same on every device, for signatures, digests and comparisons: no white space,
 * keys in the order of their UTF-16 code units. What JSON has no text for is written as `JSON.stringify` would.
 */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  const record = value as Record<string, unknown>;
  const members: string[] = [];
  for (const key of Object.keys(record).sort())
    if (record[key] !== undefined) members.push(`${JSON.stringify(key)}:${canonicalJson(record[key])}`);
  return `{${members.join(",")}}`;
}

/** SHA-256 of the value's canonical text: whoever holds the same value derives the same id from it. */
export const digest = (value: unknown): string => sha256HexOfText(canonicalJson(value));
