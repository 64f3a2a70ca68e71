/*
 * Maps operation names to the steps of pairing, reconnecting and channel use, and keeps the state
 * between two calls behind text handles. Pairing runs an OPAQUE login whose keys feed a Noise
 * handshake with a pre-shared key; reconnecting runs Noise alone and compares the peer's
 * fingerprint instead. Both end in a channel. States meant for one further step are fetched with
 * take, invitations and channels with get, because they serve many calls.
 */
import type { Handles } from "./handles.js";
import { failingAs, NativeCryptoError } from "./nativeCryptoError.js";
import { HandshakeState } from "./noise/handshakeState.js";
import type { KeyPair } from "./noise/keyPair.js";
import { ClientLogin, Invitation, type PairingKeys } from "./opaque.js";
import { commitToSecret, generatePairingCode, generateQrSecret } from "./pairingSecrets.js";
import { requirePeer, SecureChannel } from "./secureChannel.js";

/**
 * May return a value or a promise; the service's invoke awaits either.
 */
type Operation = (...args: unknown[]) => unknown;

function text(value: unknown): string {
  if (typeof value !== "string") throw new NativeCryptoError("invalid_native_crypto_request");
  return value;
}

function bytes(value: unknown): Uint8Array {
  if (!(value instanceof Uint8Array)) throw new NativeCryptoError("invalid_native_crypto_request");
  return value;
}

/** Runs one step of a handshake; if it fails, the handshake is over and its keys are overwritten. */
function step<Result>(handshake: HandshakeState, run: () => Result): Result {
  try {
    return failingAs("handshake_failed", run);
  } catch (error) {
    handshake.wipe();
    throw error;
  }
}

/** The operations of the service by name. Arguments come from outside and are checked here. */
export function createOperations(identity: KeyPair, handles: Handles): ReadonlyMap<string, Operation> {
  function startPairing({ psk, prologue }: PairingKeys, initiator: boolean): HandshakeState {
    const pattern = "Noise_XXpsk3_25519_ChaChaPoly_SHA256";
    const handshake = new HandshakeState({ pattern, initiator, prologue, psk, s: identity });
    // Cleared once the handshake has been built from it. This touches just the second half of the
    // buffer that both keys share; the psk stays, as psk3 calls for it only in the third message.
    prologue.fill(0);
    return handshake;
  }
  // The transcript isn't sent, but both ends must pass the same one: with another prologue the
  // hashes differ, and the initiator fails to decrypt the second message.
  const startReconnect = (transcript: string, initiator: boolean) =>
    new HandshakeState({
      pattern: "Noise_XX_25519_ChaChaPoly_SHA256",
      initiator,
      prologue: Buffer.from(transcript),
      s: identity,
    });
  // The channel's constructor reads the peer's key and splits the handshake, so the wipe has to
  // follow it. No handshake message can be written after this.
  function openChannel(handshake: HandshakeState): string {
    const channel = new SecureChannel(handshake);
    handshake.wipe();
    return handles.add("channel", channel);
  }

  // A Map finds nothing but the names listed here, whereas a lookup on a plain object would also
  // find inherited ones such as "constructor".
  return new Map<string, Operation>(
    Object.entries({
      generatePairingCode,
      generateQrSecret,
      qrSecretCommitment: (secret) => commitToSecret(text(secret)),

      createInvitation: (secret, invitationId, serverDeviceId) =>
        handles.add("invitation", new Invitation(text(secret), text(invitationId), text(serverDeviceId))),
      invitationBeginLogin(handle, request, transcript) {
        const invitation = handles.get("invitation", text(handle));
        // Both arguments are checked before beginLogin counts the attempt, so a value of the wrong
        // type costs none. A request of the wrong length does cost one: after it, 4 of 5 remain.
        const { login, response } = invitation.beginLogin(bytes(request), text(transcript));
        return { handle: handles.add("serverLogin", login), message: response };
      },
      invitationMarkConsumed: (handle) => handles.get("invitation", text(handle)).markConsumed(),
      invitationRemainingAttempts: (handle) => handles.get("invitation", text(handle)).remainingAttempts,

      clientStart(secret, transcript) {
        const login = new ClientLogin(text(secret), text(transcript));
        return { handle: handles.add("clientLogin", login), message: login.request };
      },
      clientFinish(handle, response) {
        // The login is taken before the response is checked, so even a response that isn't bytes
        // comes too late to spare it.
        const { keys, finalization } = handles.take("clientLogin", text(handle)).finish(bytes(response));
        return { handle: handles.add("clientKeys", keys), message: finalization };
      },
      serverFinish: (handle, finalization) =>
        handles.add("serverKeys", handles.take("serverLogin", text(handle)).finish(bytes(finalization))),

      clientNoiseStart(handle) {
        // The joining device, which started the login, is also the Noise initiator; the inviting
        // one passes false. Two equal roles could not talk to each other.
        const handshake = startPairing(handles.take("clientKeys", text(handle)), true);
        const message = step(handshake, () => handshake.writeMessage());
        return { handle: handles.add("clientNoise", handshake), message };
      },
      serverNoiseStart(handle, message1) {
        const handshake = startPairing(handles.take("serverKeys", text(handle)), false);
        // The argument check runs inside the step too, so a message that isn't bytes also ends the
        // handshake and wipes its keys. A handle is added only after success.
        const message = step(handshake, () => {
          handshake.readMessage(bytes(message1));
          return handshake.writeMessage();
        });
        return { handle: handles.add("serverNoise", handshake), message };
      },
      clientNoiseFinish(handle, message2) {
        const handshake = handles.take("clientNoise", text(handle));
        return step(handshake, () => {
          handshake.readMessage(bytes(message2));
          // The third message must be written before openChannel, which uses up the handshake.
          const message = handshake.writeMessage();
          return { handle: openChannel(handshake), message };
        });
      },
      serverNoiseFinish(handle, message3) {
        const handshake = handles.take("serverNoise", text(handle));
        return step(handshake, () => {
          // The third message decrypts only if the initiator holds the same psk, and so took part
          // in the login. That is why pairing compares no fingerprint; the host can read it from
          // the channel afterwards.
          handshake.readMessage(bytes(message3));
          return openChannel(handshake);
        });
      },

      reconnectInitiatorStart(transcript) {
        const handshake = startReconnect(text(transcript), true);
        const message = handshake.writeMessage();
        return { handle: handles.add("reconnectInitiator", handshake), message };
      },
      reconnectResponderStart(transcript, message1) {
        const handshake = startReconnect(text(transcript), false);
        const message = step(handshake, () => {
          handshake.readMessage(bytes(message1));
          return handshake.writeMessage();
        });
        return { handle: handles.add("reconnectResponder", handshake), message };
      },
      reconnectInitiatorFinish(handle, message2, expectedFingerprint) {
        const handshake = handles.take("reconnectInitiator", text(handle));
        return step(handshake, () => {
          handshake.readMessage(bytes(message2));
          // Before the third message, which would show a stranger who is calling.
          requirePeer(handshake, bytes(expectedFingerprint));
          const message = handshake.writeMessage();
          return { handle: openChannel(handshake), message };
        });
      },
      reconnectResponderFinish(handle, message3, expectedFingerprint) {
        const handshake = handles.take("reconnectResponder", text(handle));
        return step(handshake, () => {
          // In the XX pattern the initiator's static key arrives with this third message, so the
          // responder can't check the peer any earlier. No channel exists until the check has
          // passed.
          handshake.readMessage(bytes(message3));
          requirePeer(handshake, bytes(expectedFingerprint));
          return openChannel(handshake);
        });
      },

      // Sealing and opening advance separate cipher states, so records must be opened in the order
      // in which the other end sealed them.
      channelSeal: (handle, plaintext) => handles.get("channel", text(handle)).seal(bytes(plaintext)),
      channelOpen: (handle, record) => handles.get("channel", text(handle)).open(bytes(record)),
      channelPeerFingerprint: (handle) => handles.get("channel", text(handle)).peerFingerprint,
      dropHandle: (handle) => handles.drop(text(handle)),
    } satisfies Record<string, Operation>),
  );
}
