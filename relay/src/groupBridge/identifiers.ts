import { createHash, randomBytes } from "node:crypto";

const ID_BYTES = 24;
/** For many ids at once: on a machine at rest each draw takes 0.07 ms, longer than to note a letter on the disk. */
let drawn = Buffer.alloc(0);

/** An id that nobody can guess. */
export function createFreshId(): string {
  if (drawn.length === 0) drawn = randomBytes(ID_BYTES * 128);
  const id = drawn.toString("base64url", 0, ID_BYTES);
  drawn = drawn.subarray(ID_BYTES);
  return id;
}

/** The group that a desktop has to itself. */
export const localGroupId = (deviceId: string): string => `local:${deviceId}`;

const hash = (value: unknown) => createHash("sha256").update(JSON.stringify(value));

/** Names a value by its exact JSON text, the order of the members included. */
export const valueHash = (value: unknown): string => hash(value).digest("hex");

/** The admission of a member that was paired before there were any: the same, however often it is worked out. */
export const stableEnrollment = (
  groupId: string,
  deviceId: string,
  fingerprintBase64: string,
  pairedAt: number,
): string => hash([groupId, deviceId, fingerprintBase64, pairedAt]).digest("base64url");
