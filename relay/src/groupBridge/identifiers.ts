import { createHash, randomBytes } from "node:crypto";

/** An id that nobody can guess. */
export const createFreshId = (): string => randomBytes(24).toString("base64url");

/** The group that a desktop has to itself. */
export const localGroupId = (deviceId: string): string => `local:${deviceId}`;

/** Names a value by its exact JSON text, the order of the members included. */
export const valueHash = (value: unknown): string =>
  createHash("sha256").update(JSON.stringify(value)).digest("hex");

/** The admission of a member that was paired before there were any: the same, however often it is worked out. */
export const stableEnrollment = (
  groupId: string,
  deviceId: string,
  fingerprintBase64: string,
  pairedAt: number,
): string =>
  createHash("sha256")
    .update(JSON.stringify([groupId, deviceId, fingerprintBase64, pairedAt]))
    .digest("base64url");
