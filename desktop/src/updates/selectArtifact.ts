/*
 * Picks from a manifest's payload the one file meant for the running computer and checks each
 * field that the download will rely on. The process's platform names are first translated into
 * those of the manifest, then exactly one entry has to match. Its two addresses must lie at the
 * policy's origin and follow from the payload's channel, version and commit. The caller has to
 * authenticate the payload beforehand, since no signature is checked here.
 */
import { isRecord } from "@vantorel/protocol";
import type { UpdatePolicy } from "./updatePolicy.js";
import { assertAllowedUpdateUrl, decodeCanonicalBase64, matches } from "./values.js";

const MAX_DESKTOP_UPDATE_BYTES = 4 * 1024 ** 3;
const SHA512_BYTES = 64;

/** The file that a manifest offers to one platform. */
export interface UpdateArtifact {
  readonly platform: "windows" | "macos";
  readonly architecture: string;
  readonly file: string;
  readonly bytes: number;
  /** Upper-case hexadecimal. */
  readonly sha256: string;
  readonly sha512: string;
  readonly url: string;
  /** The folder in which the update engine may look, and nowhere else. */
  readonly feedUrl: string;
}

/** Platform and processor architecture as the running process names them. */
export interface RunningPlatform {
  platform: string;
  arch: string;
}

/** The one artifact for this computer, with normalised addresses. Throws when there isn't exactly one valid one. */
export function selectArtifact(
  payload: Record<string, unknown>,
  running: RunningPlatform,
  policy: UpdatePolicy,
): UpdateArtifact {
  const artifacts = payload.artifacts;
  if (!Array.isArray(artifacts) || !artifacts.length)
    throw new Error("Signed update manifest has no artifacts.");
  const { platform, architecture } = expectedTarget(running);
  const candidates = artifacts.filter(
    (item) => isRecord(item) && item.platform === platform && item.architecture === architecture,
  );
  // Two matching entries are refused just like none, so the order of the list never decides which
  // file is installed.
  if (candidates.length !== 1)
    throw new Error("Signed update manifest does not contain one exact platform artifact.");

  const artifact = candidates[0] as Record<string, unknown>;
  const { file, bytes, sha512 } = artifact;
  // At most 200 characters, without slashes and not starting with a dot, so the name stays a
  // single path segment when it is appended to the feed's path below.
  if (!matches(/^[A-Za-z0-9][A-Za-z0-9._-]{0,199}$/, file))
    throw new Error("Update artifact filename is invalid.");
  if (!Number.isInteger(bytes) || (bytes as number) < 1 || (bytes as number) > MAX_DESKTOP_UPDATE_BYTES)
    throw new Error("Update artifact size is invalid.");
  // A missing checksum becomes the text "UNDEFINED", which the pattern then refuses.
  const sha256 = String(artifact.sha256).toUpperCase();
  if (!/^[0-9A-F]{64}$/.test(sha256)) throw new Error("Update artifact SHA-256 is invalid.");
  // Decoded only as a check. The text itself is kept, and is later compared with the engine's
  // checksum as text.
  if (!decodeCanonicalBase64(sha512, SHA512_BYTES)) throw new Error("Update artifact SHA-512 is invalid.");

  const url = assertAllowedUpdateUrl(artifact.url, "Update artifact URL", "file", policy.updateOrigin);
  const feed = assertAllowedUpdateUrl(artifact.feedUrl, "Update feed URL", "directory", policy.updateOrigin);
  // For channel "beta" and version "1.4.0" the path must be `/releases/beta/1.4.0/`, followed by
  // the commit and a slash.
  if (feed.pathname !== `/releases/${payload.channel}/${payload.version}/${payload.commit}/`)
    throw new Error("Update feed URL does not use the signed immutable release identity.");
  if (url.pathname !== feed.pathname + file)
    throw new Error("Update artifact URL does not match its signed feed directory and filename.");
  // The checked and normalised values come after the spread, so they replace the raw ones; other
  // fields of the entry are carried along.
  return Object.freeze({ ...artifact, sha256, url: url.href, feedUrl: feed.href }) as UpdateArtifact;
}

function expectedTarget({ platform, arch }: RunningPlatform): { platform: string; architecture: string } {
  if (platform === "win32") return { platform: "windows", architecture: arch };
  // On macOS the processor doesn't matter, as one universal file serves them all; on Windows the
  // entry must name the process's own architecture.
  if (platform === "darwin") return { platform: "macos", architecture: "universal" };
  throw new Error("Desktop updates are not supported on this platform.");
}
