import { encodeNativeBase64 } from "../base64.js";
import type { VantorelNativeCrypto } from "../crypto/nativeCryptoTypes.js";
import { type SecureErrorCode, secureError } from "../errors.js";
import type { NativeSecureChannel } from "../records/secureChannel.js";
import type { PairingOpaqueRequestFrame, SecurePairingFrame } from "./pairing/frames.js";
import { NativePairingHost } from "./pairing/host.js";
import type { SecurePairingTranscript } from "./pairing/transcript.js";
import type { SecureReconnectFrame } from "./reconnect/frames.js";
import { NativeReconnectResponder } from "./reconnect/handshake.js";
import type { SecureReconnectTranscript } from "./reconnect/transcript.js";

/** The other end of a handshake. `receive` fails when its next frame doesn't come, or isn't of this handshake. */
export interface HandshakeCaller<Frame> {
  send(frame: Frame): void;
  receive(): Promise<Frame>;
}

/** Runs one step of a handshake; its failure gets the step's name as its code, and the cause stays with it. */
export async function runHandshakeStage<Result>(
  stage: SecureErrorCode,
  step: () => Promise<Result>,
): Promise<Result> {
  try {
    return await step();
  } catch (cause) {
    throw secureError(stage, { cause });
  }
}

/** Lets a device prove that it knows the secret of an invitation. The channel is the caller's to close. */
export async function answerPairing(
  native: VantorelNativeCrypto,
  secret: string,
  transcript: SecurePairingTranscript,
  request: PairingOpaqueRequestFrame,
  caller: HandshakeCaller<SecurePairingFrame>,
): Promise<{ channel: NativeSecureChannel; fingerprintBase64: string }> {
  const host = await runHandshakeStage("pairing_host_create_failed", () =>
    NativePairingHost.create(native, secret, transcript),
  );
  const receive = async (type: SecurePairingFrame["type"]) => {
    const frame = await caller.receive();
    if (frame.type !== type) throw secureError("pairing_failed");
    return frame;
  };
  try {
    caller.send(
      await runHandshakeStage("pairing_opaque_request_failed", () => host.acceptOpaqueRequest(request)),
    );
    const proof = await receive("pairing.opaque.finalization");
    caller.send(
      await runHandshakeStage("pairing_opaque_finalization_failed", () =>
        host.acceptOpaqueFinalization(proof),
      ),
    );
    const last = await receive("pairing.noise.finalization");
    const channel = await runHandshakeStage("pairing_noise_finalization_failed", () =>
      host.acceptNoiseFinalization(last),
    );
    const fingerprint = await runHandshakeStage("pairing_peer_fingerprint_failed", () =>
      channel.peerFingerprint().catch(async (error) => {
        await channel.close();
        throw error;
      }),
    );
    return { channel, fingerprintBase64: encodeNativeBase64(fingerprint) };
  } catch (error) {
    // Not awaited: a crypto service that hangs must not hold up the refusal.
    void host.abort();
    throw error;
  }
}

/** Lets a known device prove that it is the one with this fingerprint. The channel is the caller's to close. */
export async function answerReconnect(
  native: VantorelNativeCrypto,
  transcript: SecureReconnectTranscript,
  expectedFingerprintBase64: string,
  request: SecureReconnectFrame,
  caller: HandshakeCaller<SecureReconnectFrame>,
): Promise<NativeSecureChannel> {
  const responder = new NativeReconnectResponder(native, transcript, expectedFingerprintBase64);
  try {
    caller.send(
      await runHandshakeStage("reconnect_noise_request_failed", () => responder.acceptRequest(request)),
    );
    const finalization = await caller.receive();
    if (finalization.type !== "reconnect.noise.finalization") throw secureError("reconnect_failed");
    return await runHandshakeStage("reconnect_noise_finalization_failed", () =>
      responder.acceptFinalization(finalization),
    );
  } catch (error) {
    void responder.abort();
    throw error;
  }
}
