/*
 * Makes new key pairs on each load, a policy that lists their public halves, and manifests signed
 * with the private ones. Times are offsets from one fixed `now`, so results don't depend on the
 * clock. Tests change fields before signing to get a manifest that is authentic but wrong.
 */
import { generateKeyPairSync, type KeyObject, sign } from "node:crypto";
import { APPLICATION_ID } from "../../src/buildSettings.js";
import { canonicalJson, type UpdatePolicy } from "../../src/updates/updateManifest.js";

// A policy, and manifests that its keys have signed.

export const now = Date.parse("2030-06-01T12:00:00.000Z");
export const at = (offset: number) => new Date(now + offset).toISOString();
export const MINUTE = 60_000;
export const DAY = 24 * 60 * MINUTE;

const pair = () => generateKeyPairSync("ed25519");
const keys: Record<string, { privateKey: KeyObject; publicKey: KeyObject }> = {
  primary: pair(),
  recovery: pair(),
  spare: pair(),
  old: pair(),
};
export const trustedKey = (id: string, status: "active" | "recovery" | "revoked", notAfter = at(DAY)) => ({
  id,
  algorithm: "ed25519" as const,
  status,
  notBefore: at(-DAY),
  notAfter,
  publicKeyPem: keys[id]!.publicKey.export({ type: "spki", format: "pem" }).toString(),
});
/**
 * The recovery key ends exactly at `now`, so one millisecond later it no longer counts, while the
 * spare stays usable.
 */
export const policy: UpdatePolicy = {
  enabled: true,
  schemaVersion: 1,
  appId: APPLICATION_ID,
  channel: "stable",
  updateOrigin: "https://updates.example",
  manifestUrl: "https://updates.example/channels/stable.json",
  trustedKeys: [
    trustedKey("primary", "active"),
    trustedKey("recovery", "recovery", at(0)),
    trustedKey("spare", "recovery"),
    trustedKey("old", "revoked"),
  ],
};

const commit = "a".repeat(40);
/**
 * `changes` come last and don't reach the other fields: a changed feedUrl leaves url as it was.
 */
export function artifact(version = "2.0.0", changes = {}) {
  const feedUrl = `https://updates.example/releases/stable/${version}/${commit}/`;
  return {
    platform: "macos",
    architecture: "universal",
    file: "Vantorel.zip",
    bytes: 1000,
    sha256: "ab".repeat(32),
    sha512: Buffer.alloc(64, 1).toString("base64"),
    url: `${feedUrl}Vantorel.zip`,
    feedUrl,
    ...changes,
  };
}
/**
 * A changed version is handed on to the artifact, so that its addresses still agree with it.
 */
export const payload = (changes: Record<string, unknown> = {}) => ({
  product: "Vantorel",
  appId: APPLICATION_ID,
  channel: "stable",
  version: "2.0.0",
  commit,
  publishedAt: at(-DAY),
  expiresAt: at(DAY),
  artifacts: [artifact(changes.version as string | undefined)],
  ...changes,
});
/**
 * Signs the canonical JSON of the content, not the envelope's text. Ed25519 takes no separate
 * digest name, hence the null.
 */
export const signed = (content: object, keyId = "primary") =>
  JSON.stringify({
    schemaVersion: 1,
    keyId,
    payload: content,
    signature: sign(null, Buffer.from(canonicalJson(content)), keys[keyId]!.privateKey).toString("base64"),
  });
