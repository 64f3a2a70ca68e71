/*
 * Runs the inviting side of a pairing as a chain of native handles: the invitation starts a login,
 * the login yields a key, the key starts a Noise responder, and the responder becomes a secure
 * channel. The accept methods must run in the order request, OPAQUE finalization, Noise
 * finalization, since each needs the handle that the one before it stored. Secrets and keys are
 * passed on as handles, while the frames carry only base64 messages. The shared `finished` flag
 * ends the attempt, whether by success or by `abort`.
 */
import type { VantorelNativeCrypto } from "../../crypto/nativeCryptoTypes.js";
import { dropHandles, keepHandle } from "../../crypto/nativeHandles.js";
import { secureError } from "../../errors.js";
import { NativeSecureChannel } from "../../records/secureChannel.js";
import { requireFrame, type SecurePairingFrame } from "./frames.js";
import { encodeSecurePairingTranscript, type SecurePairingTranscript } from "./transcript.js";

const INVALID_STATE = "invalid_pairing_state";

/** The inviting end of one pairing attempt. The driver awaits each step and aborts after any failure. */
export class NativePairingHost {
  /**
   * Set while a login waits for the joining end's finalization, otherwise null.
   */
  private serverHandle: string | null = null;
  private responderHandle: string | null = null;
  private finished = false;

  private constructor(
    private readonly native: VantorelNativeCrypto,
    private readonly transcript: SecurePairingTranscript,
    private readonly invitationHandle: string,
  ) {}

  /** Opens an attempt; fails with "native_crypto_unavailable" when the service has no identity. */
  static async create(
    native: VantorelNativeCrypto,
    secret: string,
    transcript: SecurePairingTranscript,
  ): Promise<NativePairingHost> {
    // Checked before the invitation is created, so this failure leaves no handle to release.
    if (!(await native.status()).available) throw secureError("native_crypto_unavailable");
    const { invitation_id, server_device_id } = transcript;
    const invitationHandle = await native.createInvitation(secret, invitation_id, server_device_id);
    return new NativePairingHost(native, transcript, invitationHandle);
  }

  /** Takes the joining end's request and returns the answer to send. */
  async acceptOpaqueRequest(frame: SecurePairingFrame): Promise<SecurePairingFrame> {
    // Refuses a second request while a login is pending, which would overwrite its handle and
    // leave it unreleased.
    if (this.finished || this.serverHandle) throw secureError(INVALID_STATE);
    const request = this.expect(frame, "pairing.opaque.request");
    const { handle, messageBase64 } = await this.native.invitationBeginLogin(
      this.invitationHandle,
      request.payloadBase64,
      encodeSecurePairingTranscript(this.transcript),
    );
    this.serverHandle = await this.keep(handle);
    return this.answer("pairing.opaque.response", messageBase64);
  }

  /** Checks the joining end's proof of the secret and returns the answer to send. */
  async acceptOpaqueFinalization(frame: SecurePairingFrame): Promise<SecurePairingFrame> {
    if (this.finished) throw secureError(INVALID_STATE);
    // The frame is checked before the handle is taken, so after a wrong frame the login is still
    // in its field for `abort` to release.
    const finalization = this.expect(frame, "pairing.opaque.finalization");
    const login = this.serverHandle;
    if (!login) throw secureError(INVALID_STATE);
    // Cleared before the native call uses it: an `abort` during that call won't release it too,
    // and a repeated finalization fails.
    this.serverHandle = null;
    const keyHandle = await this.native.serverFinish(login, finalization.finalizationBase64);
    const { handle, messageBase64 } = await this.native.serverNoiseStart(
      keyHandle,
      finalization.noiseMessage1Base64,
    );
    this.responderHandle = await this.keep(handle);
    return this.answer("pairing.noise.response", messageBase64);
  }

  /** Completes the pairing: the invitation is consumed and the channel is open. */
  async acceptNoiseFinalization(frame: SecurePairingFrame): Promise<NativeSecureChannel> {
    if (this.finished) throw secureError(INVALID_STATE);
    const { payloadBase64 } = this.expect(frame, "pairing.noise.finalization");
    const responder = this.responderHandle;
    if (!responder) throw secureError(INVALID_STATE);
    this.responderHandle = null;
    const channelHandle = await this.keep(await this.native.serverNoiseFinish(responder, payloadBase64));
    const channel = new NativeSecureChannel(this.native, channelHandle);
    try {
      // Needs the invitation's handle, so it comes before the drop. If it fails, `finished` is
      // still false and `abort` can release the invitation.
      await this.native.invitationMarkConsumed(this.invitationHandle);
      await this.native.dropHandle(this.invitationHandle);
      // An `abort` may have run during the two awaits above; it doesn't know of the channel, so
      // the catch closes it.
      if (this.finished) throw secureError(INVALID_STATE);
    } catch (error) {
      await channel.close();
      throw error;
    }
    // From here the channel is the caller's, and a later `abort` does nothing.
    this.finished = true;
    return channel;
  }

  remainingAttempts(): Promise<number> {
    // Works through the invitation's handle, so ask before the attempt completes or is aborted.
    return this.native.invitationRemainingAttempts(this.invitationHandle);
  }

  /** Gives the attempt up and releases what it holds. Does nothing once the attempt has ended. */
  async abort(): Promise<void> {
    if (this.finished) return;
    // Set before the first await, so a second `abort` returns at once and a step still running can
    // see that the attempt is over.
    this.finished = true;
    const held = [this.serverHandle, this.responderHandle, this.invitationHandle];
    this.serverHandle = null;
    this.responderHandle = null;
    await dropHandles(this.native, ...held);
  }

  private expect<Type extends SecurePairingFrame["type"]>(frame: SecurePairingFrame, type: Type) {
    return requireFrame(frame, type, this.transcript.invitation_id);
  }

  private answer(
    type: "pairing.opaque.response" | "pairing.noise.response",
    payloadBase64: string,
  ): SecurePairingFrame {
    return { type, invitationId: this.transcript.invitation_id, payloadBase64 };
  }

  private keep(handle: string): Promise<string> {
    // Reads `finished` after the native call has returned, so an `abort` during that call is
    // noticed.
    return keepHandle(this.native, handle, this.finished, INVALID_STATE);
  }
}
