/*
 * Builds a complete peer record from fixed values; the caller's changes are spread last, so a
 * changed field wins.
 */
import type { SecurePeerRecord } from "@vantorel/protocol/v2";

export function peerRecord(changes: Partial<SecurePeerRecord> = {}): SecurePeerRecord {
  return {
    deviceId: "phone-0000000001",
    fingerprintBase64: `${"A".repeat(22)}==`,
    groupEpoch: 0,
    session: "s".repeat(43),
    access: "a".repeat(43),
    peer: "p".repeat(22),
    lanUrls: ["ws://192.168.1.5:8787/sync/v2"],
    createdAt: 1,
    ...changes,
  };
}
