import type { VantorelNativeCrypto } from "../crypto/nativeCryptoTypes.js";
import { dropHandles } from "../crypto/nativeHandles.js";
import { secureError } from "../errors.js";
import type { SecureSessionChannel } from "./secureSession.js";

/** The sealed channel that a finished handshake leaves. Whoever gets it owns it and closes it. */
export class NativeSecureChannel implements SecureSessionChannel {
  private closed = false;

  constructor(
    private readonly native: VantorelNativeCrypto,
    private readonly channelHandle: string,
  ) {}

  async seal(plaintext: Uint8Array): Promise<Uint8Array> {
    return this.native.channelSeal(this.requireOpen(), plaintext);
  }

  /** Records open in the order in which the other end sealed them; any other record is refused. */
  async open(record: Uint8Array): Promise<Uint8Array> {
    return this.native.channelOpen(this.requireOpen(), record);
  }

  /** The 16-byte fingerprint of the other device's key. */
  async peerFingerprint(): Promise<Uint8Array> {
    return this.native.channelPeerFingerprint(this.requireOpen());
  }

  /** Releases the keys. Further calls do nothing; it never fails. */
  async close(): Promise<void> {
    if (this.closed) return;
    this.closed = true;
    await dropHandles(this.native, this.channelHandle);
  }

  private requireOpen(): string {
    if (this.closed) throw secureError("secure_channel_closed");
    return this.channelHandle;
  }
}
