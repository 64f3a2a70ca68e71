/*
 * Checks the update settings that a build carries: its channel, the address of its manifest and
 * the public keys that may sign for it. A policy passes only as a whole, and is then returned as
 * the same object with a narrower type. Whether it passes also depends on the time, because enough
 * keys must be valid at the given moment. The test of a key's validity window is shared with the
 * code that checks signatures.
 */
import { createPublicKey } from "node:crypto";
import { isRecord } from "@vantorel/protocol";
import { APPLICATION_ID } from "../buildSettings.js";
import { KEY_ID_PATTERN, matches, parseHttpsUrl, parseTimestamp } from "./values.js";

export const UPDATE_POLICY_SCHEMA_VERSION = 1;
const CHANNELS: readonly unknown[] = ["stable", "beta"];
const KEY_STATUSES: readonly unknown[] = ["active", "recovery", "revoked"];
const MIN_USABLE_KEYS = 2; // a primary one, and an offline one for the day the first is lost

/** What a build pins about its updates. */
export interface UpdatePolicy {
  enabled: boolean;
  schemaVersion: typeof UPDATE_POLICY_SCHEMA_VERSION;
  appId: string;
  channel: "stable" | "beta";
  /** Manifests, feeds and artifacts come from nowhere else. */
  updateOrigin: string;
  manifestUrl: string;
  trustedKeys: TrustedUpdateKey[];
}

export interface TrustedUpdateKey {
  id: string;
  algorithm: "ed25519";
  status: "active" | "recovery" | "revoked";
  notBefore: string;
  notAfter: string;
  publicKeyPem: string;
}

/** Returns the policy unchanged, or throws a sentence that names what is wrong with it. */
export function validatePolicy(value: unknown, now = Date.now()): UpdatePolicy {
  if (!isRecord(value) || value.schemaVersion !== UPDATE_POLICY_SCHEMA_VERSION)
    throw new Error("Desktop update policy schema is invalid.");
  if (value.appId !== APPLICATION_ID) throw new Error("Desktop update policy app ID is invalid.");
  if (!CHANNELS.includes(value.channel)) throw new Error("Desktop update channel is invalid.");
  const origin = parseHttpsUrl(value.updateOrigin, "Update policy origin").origin;
  const manifest = parseHttpsUrl(value.manifestUrl, "Update manifest URL");
  // The channel fixes the path: "beta" must use `/channels/beta.json` at the pinned origin,
  // without a query.
  if (
    manifest.origin !== origin ||
    manifest.pathname !== `/channels/${value.channel}.json` ||
    manifest.search
  )
    throw new Error("Update manifest URL must use the pinned channel endpoint.");

  const keys = value.trustedKeys;
  // This counts entries, whatever their state; the second check below counts those that can be
  // used now.
  if (!Array.isArray(keys) || keys.length < MIN_USABLE_KEYS)
    throw new Error("Desktop update policy must pin a primary and an offline recovery key.");
  const ids = new Set<string>();
  let usable = 0;
  // Each key has to be well-formed, even a revoked one: a single bad entry fails the whole policy.
  for (const key of keys) {
    const { id, isUsable } = validateKey(key, ids, now);
    ids.add(id);
    if (isUsable) usable++;
  }
  // Three keys of which one is revoked and one has expired leave a single usable key, and so the
  // policy is refused.
  if (usable < MIN_USABLE_KEYS)
    throw new Error("Desktop update policy does not have two currently usable keys.");
  return value as unknown as UpdatePolicy;
}

/** True between the key's two instants, both included. */
export function isInValidityWindow(key: TrustedUpdateKey, now: number): boolean {
  // Says nothing about revocation, which callers check themselves. A date that can't be parsed
  // gives NaN, and the answer is then false.
  return Date.parse(key.notBefore) <= now && now <= Date.parse(key.notAfter);
}

function validateKey(key: unknown, knownIds: Set<string>, now: number): { id: string; isUsable: boolean } {
  if (!isRecord(key) || !matches(KEY_ID_PATTERN, key.id)) throw new Error("Update key ID is invalid.");
  const { id } = key;
  const name = `Update key ${id}`;
  // `knownIds` holds the keys before this one; the caller adds each ID after its check. Unique IDs
  // matter because a manifest's key is looked up by ID and the first match is taken.
  if (knownIds.has(id)) throw new Error("Desktop update policy contains a duplicate key ID.");
  if (key.algorithm !== "ed25519") throw new Error(`${name} uses an unsupported algorithm.`);
  if (!KEY_STATUSES.includes(key.status)) throw new Error(`${name} has an invalid status.`);
  const notBefore = parseTimestamp(key.notBefore, `${name} notBefore`);
  const notAfter = parseTimestamp(key.notAfter, `${name} notAfter`);
  if (notAfter <= notBefore) throw new Error(`${name} validity window is invalid.`);
  // `algorithm` is merely a label in the policy, so the type is also read from the key material
  // itself.
  if (createPublicKey(key.publicKeyPem as string).asymmetricKeyType !== "ed25519")
    throw new Error(`${name} is not Ed25519.`);
  // A recovery key counts like an active one.
  return { id, isUsable: key.status !== "revoked" && notBefore <= now && now <= notAfter };
}
