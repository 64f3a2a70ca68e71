/*
 * Decides whether a downloaded manifest may change the installed version, and to which file. The
 * raw bytes are parsed, the policy is validated, and the signature is checked with a key from that
 * policy; only then are the release's own fields examined. The version comparison comes next and
 * separates updates from rollbacks, and the artifact is chosen last. The resulting decision is
 * needed once more when the update engine has looked at its feed, to make sure that it found the
 * same release.
 */
import { createPublicKey, verify } from "node:crypto";
import { canonicalJson as canonicalText, isRecord } from "@vantorel/protocol";
import { compareSemver, parseSemver } from "./compareSemver.js";
import { type RunningPlatform, selectArtifact, type UpdateArtifact } from "./selectArtifact.js";
import { isInValidityWindow, type UpdatePolicy, validatePolicy } from "./updatePolicy.js";
import { decodeCanonicalBase64, KEY_ID_PATTERN, matches, parseTimestamp } from "./values.js";

export { compareSemver } from "./compareSemver.js";
export { UPDATE_POLICY_SCHEMA_VERSION, type UpdatePolicy, validatePolicy } from "./updatePolicy.js";

export const UPDATE_MANIFEST_SCHEMA_VERSION = 1;
export const MAX_UPDATE_MANIFEST_BYTES = 128 * 1024; // of text that is parsed before anybody has vouched for it
const MAX_UPDATE_MANIFEST_LIFETIME_MS = 30 * 24 * 60 * 60 * 1000; // how long an old release can be passed off as new
/**
 * Tolerance for a computer whose clock is slow. It applies to the publishing time only, not to any
 * expiry.
 */
const MAX_CLOCK_DIFFERENCE_MS = 5 * 60 * 1000;
const SIGNATURE_BYTES = 64;
const PRODUCT = "Vantorel";

export interface UpdateManifestPayload {
  readonly product: string;
  readonly appId: string;
  readonly channel: UpdatePolicy["channel"];
  readonly version: string;
  readonly commit: string;
  readonly publishedAt: string;
  readonly expiresAt: string;
  readonly rollback?: { fromVersions: string[]; reason: string; expiresAt: string };
  readonly artifacts: readonly unknown[];
}

export interface SignedUpdateManifest {
  readonly schemaVersion: typeof UPDATE_MANIFEST_SCHEMA_VERSION;
  readonly keyId: string;
  readonly payload: UpdateManifestPayload;
  readonly signature: string;
}

export interface UpdateContext extends RunningPlatform {
  currentVersion: string;
  /** Milliseconds since the epoch. */
  now: number;
}

/** What an authenticated manifest allows this computer to install. */
export interface UpdateDecision {
  readonly envelope: SignedUpdateManifest;
  readonly payload: UpdateManifestPayload;
  readonly artifact: UpdateArtifact;
  /** The manifest's version against the running one. */
  readonly comparison: -1 | 0 | 1;
  readonly updateAvailable: boolean;
  /** True only for a signed emergency rollback. */
  readonly allowDowngrade: boolean;
}

/** Verifies the raw manifest against the pinned policy. Throws one sentence at the first rule that it breaks. */
export function verifySignedUpdateManifest(
  raw: Uint8Array | string,
  policy: UpdatePolicy,
  context: UpdateContext,
): UpdateDecision {
  const manifest = parseManifest(raw);
  // Must come before `authenticate`, which relies on its work: there the key's dates are parsed
  // without a check of their format, and the key is taken to be Ed25519.
  validatePolicy(policy, context.now);
  const envelope = requireEnvelope(manifest);
  authenticate(envelope, policy, context.now);

  const payload = Object.freeze(envelope.payload);
  validateRelease(payload, policy, context.now);
  // With 1.5.0 running, a manifest for 1.4.0 gives -1 and needs a rollback authorization, and one
  // for 1.6.0 gives 1. Versions that differ only in their build identifiers give 0, so no update
  // is offered.
  const comparison = compareSemver(payload.version as string, context.currentVersion);
  if (comparison < 0) requireRollback(payload, context);
  else if (Object.hasOwn(payload, "rollback"))
    throw new Error("Rollback authorization is only valid for a downgrade.");
  return Object.freeze({
    envelope: envelope as unknown as SignedUpdateManifest,
    payload: payload as unknown as UpdateManifestPayload,
    artifact: selectArtifact(payload, context, policy),
    comparison,
    updateAvailable: comparison !== 0,
    allowDowngrade: comparison < 0,
  });
}

/** What the update engine found in its feed. */
export interface UpdaterResult {
  version: string;
  files?: readonly { url: string; sha512: string }[];
}

/** True when the engine found exactly the release that the manifest promised; throws otherwise. */
export function assertUpdaterResultMatchesManifest(
  updateInfo: UpdaterResult | null | undefined,
  { payload, artifact }: UpdateDecision,
): true {
  // Compared as text and not by precedence, so a different build identifier is a mismatch too. A
  // missing result has the version `undefined` and fails here as well.
  if (updateInfo?.version !== payload.version)
    throw new Error("Update feed version does not match the authenticated manifest.");
  // The engine may give a bare file name or a whole address: only what follows the last slash is
  // compared. Name and checksum must agree in the same entry.
  const isSigned = (file: { url: string; sha512: string }) =>
    String(file.url).split("/").at(-1) === artifact.file && file.sha512 === artifact.sha512;
  if (!updateInfo.files?.some(isSigned))
    throw new Error("Update feed artifact does not match the authenticated manifest.");
  return true;
}

/** The text over which manifests are signed. */
export function canonicalJson(payload: unknown): string {
  // The text made here is thrown away; the call serves to visit each nested value. JSON can bring
  // in such a number: `1e400` is parsed as Infinity, which `JSON.stringify` would otherwise write
  // as null.
  JSON.stringify(payload, (_key, value) => {
    if (typeof value === "number" && !Number.isFinite(value))
      throw new Error("Update manifests cannot contain non-finite numbers.");
    return value;
  });
  return canonicalText(payload);
}

type Envelope = Record<string, unknown> & { payload: Record<string, unknown> };

function parseManifest(raw: Uint8Array | string): unknown {
  // Turned into bytes first, because the limit counts bytes and a character can take several of
  // them in UTF-8.
  const bytes = typeof raw === "string" ? Buffer.from(raw) : raw;
  if (!bytes.length || bytes.length > MAX_UPDATE_MANIFEST_BYTES)
    throw new Error("Signed update manifest size is invalid.");
  try {
    // With `fatal`, malformed UTF-8 throws and ends in the error below, instead of being replaced
    // by substitute characters and parsed all the same.
    return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    throw new Error("Signed update manifest is not valid JSON.");
  }
}

/**
 * Checks only the shape that `authenticate` needs. The payload's fields are still unverified when
 * this returns.
 */
function requireEnvelope(envelope: unknown): Envelope {
  if (!isRecord(envelope) || envelope.schemaVersion !== UPDATE_MANIFEST_SCHEMA_VERSION)
    throw new Error("Signed update manifest envelope is invalid.");
  if (!matches(KEY_ID_PATTERN, envelope.keyId) || !isRecord(envelope.payload))
    throw new Error("Signed update manifest identity is invalid.");
  return envelope as Envelope;
}

function authenticate({ keyId, payload, signature }: Envelope, policy: UpdatePolicy, now: number): void {
  const key = policy.trustedKeys.find(({ id }) => id === keyId);
  // Active and recovery keys are equally good for signing; an unknown ID and a revoked key get the
  // same answer.
  if (!key || key.status === "revoked") throw new Error("Signed update manifest key is not trusted.");
  if (!isInValidityWindow(key, now))
    throw new Error("Signed update manifest key is outside its validity window.");
  const bytes = decodeCanonicalBase64(signature, SIGNATURE_BYTES);
  if (!bytes) throw new Error("Signed update manifest signature is invalid.");
  // Ed25519 does its own hashing, so Node wants null in place of a digest name. The signature
  // covers the payload's canonical text; the envelope's other fields aren't part of it.
  if (!verify(null, Buffer.from(canonicalJson(payload)), createPublicKey(key.publicKeyPem), bytes))
    throw new Error("Signed update manifest authentication failed.");
}

function validateRelease(payload: Record<string, unknown>, policy: UpdatePolicy, now: number): void {
  if (payload.product !== PRODUCT || payload.appId !== policy.appId)
    throw new Error("Signed update manifest targets another product.");
  if (payload.channel !== policy.channel) throw new Error("Signed update manifest channel is invalid.");
  // Called for its exception alone, so that a bad version is refused before any comparison.
  parseSemver(payload.version);
  if (!matches(/^[0-9a-f]{40}$/i, payload.commit)) throw new Error("Signed update commit is invalid.");
  const publishedAt = parseTimestamp(payload.publishedAt, "Update publishedAt");
  const expiresAt = parseTimestamp(payload.expiresAt, "Update expiresAt");
  // The limits themselves still pass: a lifetime of exactly 30 days, and a check in the very
  // millisecond of expiry.
  if (
    expiresAt <= publishedAt ||
    expiresAt - publishedAt > MAX_UPDATE_MANIFEST_LIFETIME_MS ||
    now > expiresAt
  )
    throw new Error("Signed update manifest is expired or has an excessive lifetime.");
  // At 12:00 on this computer, a manifest published at 12:05 is accepted and one published at
  // 12:06 is not.
  if (publishedAt > now + MAX_CLOCK_DIFFERENCE_MS)
    throw new Error("Signed update manifest is from the future.");
}

function requireRollback(payload: Record<string, unknown>, { currentVersion, now }: UpdateContext): void {
  const { rollback } = payload;
  // The running version must be listed literally, as there are no ranges. The upper limit of the
  // reason counts all its characters, the lower one leaves out the white space around it, so
  // padding doesn't help a short reason.
  if (
    !isRecord(rollback) ||
    !Array.isArray(rollback.fromVersions) ||
    !rollback.fromVersions.includes(currentVersion) ||
    typeof rollback.reason !== "string" ||
    rollback.reason.length > 500 ||
    rollback.reason.trim().length < 12
  )
    throw new Error("A downgrade requires an explicit signed emergency rollback authorization.");
  const expiresAt = parseTimestamp(rollback.expiresAt, "Rollback expiresAt");
  // `validateRelease` has already parsed the manifest's own expiry, so `Date.parse` can't yield
  // NaN here, with which the second comparison would never be true.
  if (now > expiresAt || expiresAt > Date.parse(payload.expiresAt as string))
    throw new Error("Signed rollback authorization is expired or outlives the manifest.");
}
