import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { DEVICE_CREDENTIAL_PATTERN } from "@vantorel/protocol";

export const DEVICE_CREDENTIAL_HASH_PREFIX = "sha256:v1:";
export const DEVICE_CREDENTIAL_HASH_PATTERN = /^sha256:v1:[0-9a-f]{64}$/;

/** Compares two texts in a time that tells nothing of where they differ, only whether their lengths do. */
export function constantTimeEqual(left: string, right: string): boolean {
  const [a, b] = [Buffer.from(left), Buffer.from(right)];
  return a.length === b.length && timingSafeEqual(a, b);
}

/** The only form in which a credential is stored. */
export const hashDeviceCredential = (credential: string): string =>
  DEVICE_CREDENTIAL_HASH_PREFIX + createHash("sha256").update(credential).digest("hex");

/** Whether the credential is the one behind the stored hash; false when either is malformed. */
export const deviceCredentialMatches = (
  credential: string | undefined,
  storedHash: string | undefined,
): boolean =>
  credential !== undefined &&
  storedHash !== undefined &&
  DEVICE_CREDENTIAL_PATTERN.test(credential) &&
  DEVICE_CREDENTIAL_HASH_PATTERN.test(storedHash) &&
  constantTimeEqual(hashDeviceCredential(credential), storedHash);

/** 32 random bytes; authorises a connection's attachment requests. */
export const createAssetToken = (): string => randomBytes(32).toString("base64url");

export const createRelayGroupId = (): string => `group:${randomBytes(24).toString("base64url")}`;
