import { hkdfSync } from "node:crypto";
import { client, ready, server } from "@serenity-kit/opaque";
import { failingAs, NativeCryptoError } from "./nativeCryptoError.js";

/** Guesses that one invitation takes before it is worthless. */
const MAX_LOGIN_ATTEMPTS = 5;

/** The smallest setting, the same at both ends: the password file never leaves memory, so stretching buys nothing. */
const keyStretching = { "argon2id-custom": { iterations: 1, memory: 8, parallelism: 1 } };

/** What each message of the exchange measures; the library would overlook further bytes. */
const REQUEST_BYTES = 96;
const RESPONSE_BYTES = 320;
const FINALIZATION_BYTES = 64;

function toText(message: Uint8Array, length: number): string {
  if (message.length !== length) throw new NativeCryptoError("opaque_failed");
  return Buffer.from(message).toString("base64url");
}
const toBytes = (text: string) => new Uint8Array(Buffer.from(text, "base64url"));

/** Resolves when the library can be used. */
export const opaqueReady: Promise<void> = ready;

/** Keys of the pairing handshake. Both are secret: a listener could test guesses against a known prologue. */
export class PairingKeys {
  readonly psk: Uint8Array;
  readonly prologue: Uint8Array;

  constructor(sessionKey: string, transcript: string) {
    const key = toBytes(sessionKey);
    const both = new Uint8Array(hkdfSync("sha256", key, transcript, "vantorel pairing noise v1", 64));
    key.fill(0);
    this.psk = both.subarray(0, 32);
    this.prologue = both.subarray(32);
  }

  wipe(): void {
    this.psk.fill(0);
    this.prologue.fill(0);
  }
}

/** A secret that another device may prove, and how often it may still try. */
export class Invitation {
  #setup = server.createSetup();
  #remainingAttempts = MAX_LOGIN_ATTEMPTS;
  #consumed = false;

  constructor(
    readonly secret: string,
    readonly invitationId: string,
    readonly serverDeviceId: string,
  ) {}

  get remainingAttempts(): number {
    return this.#consumed ? 0 : this.#remainingAttempts;
  }

  markConsumed(): void {
    this.#consumed = true;
  }

  /**
   * Answers a login. The password file binds the transcript, and so is made only now that the joining
   * device is known.
   */
  beginLogin(request: Uint8Array, transcript: string): { login: ServerLogin; response: Uint8Array } {
    if (this.remainingAttempts === 0) throw new NativeCryptoError("invitation_unavailable");
    this.#remainingAttempts--;
    return failingAs("opaque_failed", () => {
      const userIdentifier = `${this.serverDeviceId}/${this.invitationId}`;
      const identifiers = { client: transcript };
      const { secret: password } = this;
      const start = client.startRegistration({ password });
      const { registrationResponse } = server.createRegistrationResponse({
        serverSetup: this.#setup,
        userIdentifier,
        registrationRequest: start.registrationRequest,
      });
      const { registrationRecord } = client.finishRegistration({
        password,
        registrationResponse,
        clientRegistrationState: start.clientRegistrationState,
        identifiers,
        keyStretching,
      });
      const { serverLoginState, loginResponse } = server.startLogin({
        serverSetup: this.#setup,
        registrationRecord,
        userIdentifier,
        startLoginRequest: toText(request, REQUEST_BYTES),
        identifiers,
      });
      return { login: new ServerLogin(serverLoginState, transcript), response: toBytes(loginResponse) };
    });
  }
}

/** The inviting end after its answer. */
export class ServerLogin {
  constructor(
    readonly state: string,
    readonly transcript: string,
  ) {}

  /** Throws unless the other end has proved the secret. */
  finish(finalization: Uint8Array): PairingKeys {
    return failingAs("opaque_failed", () => {
      const { sessionKey } = server.finishLogin({
        serverLoginState: this.state,
        finishLoginRequest: toText(finalization, FINALIZATION_BYTES),
        identifiers: { client: this.transcript },
      });
      return new PairingKeys(sessionKey, this.transcript);
    });
  }
}

/** The joining end after its request. */
export class ClientLogin {
  readonly request: Uint8Array;
  readonly #state: string;

  constructor(
    readonly secret: string,
    readonly transcript: string,
  ) {
    const start = client.startLogin({ password: secret });
    this.#state = start.clientLoginState;
    this.request = toBytes(start.startLoginRequest);
  }

  /** Throws when the other end has another secret or transcript. */
  finish(response: Uint8Array): { keys: PairingKeys; finalization: Uint8Array } {
    return failingAs("opaque_failed", () => {
      const done = client.finishLogin({
        clientLoginState: this.#state,
        loginResponse: toText(response, RESPONSE_BYTES),
        password: this.secret,
        identifiers: { client: this.transcript },
        keyStretching,
      });
      if (!done) throw new NativeCryptoError("opaque_failed");
      return {
        keys: new PairingKeys(done.sessionKey, this.transcript),
        finalization: toBytes(done.finishLoginRequest),
      };
    });
  }
}
