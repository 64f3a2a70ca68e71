import { randomBytes } from "node:crypto";
import { encodeBase64Url, encodeNativeBase64, type SecureReconnectProfile } from "@vantorel/protocol/v2";
import { createServerDeviceId } from "@vantorel/relay";

/** Of what a profile takes; a credential that an earlier version has made may be longer. */
const MAX_DEVICE_ID_LENGTH = 128;

const createToken = () => randomBytes(32).toString("base64url");

export type LocalSecureProfileBase = Omit<SecureReconnectProfile, "roomCode">;

/**
 * How the windows reach the local relay, until this process ends. Both ends of that connection use the same private
 * key, so each expects the desktop's own fingerprint. The admission only completes the form: no cloud relay is asked.
 */
export function createLocalSecureProfile(
  deviceCredential: string,
  fingerprint: Uint8Array,
  port: number,
): LocalSecureProfileBase {
  const peer = encodeBase64Url(fingerprint);
  return Object.freeze<LocalSecureProfileBase>({
    version: 2,
    localDeviceId: deviceCredential.slice(0, MAX_DEVICE_ID_LENGTH),
    remoteDeviceId: createServerDeviceId(deviceCredential),
    remoteFingerprintBase64: encodeNativeBase64(fingerprint),
    sessionId: createToken(),
    groupEpoch: 0,
    relayUrl: `ws://127.0.0.1:${port}/sync/v2`,
    relayAdmission: Object.freeze({ session: createToken(), access: createToken(), peer }),
    lanUrls: Object.freeze([]),
  });
}
