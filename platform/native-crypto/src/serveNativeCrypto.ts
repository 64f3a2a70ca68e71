import { NativeCryptoError } from "./nativeCryptoError.js";
import { type NativeCrypto, startNativeCrypto } from "./startNativeCrypto.js";

export interface NativeCryptoRequest {
  readonly id: number;
  readonly operation: string;
  readonly args: readonly unknown[];
}

export type NativeCryptoResponse =
  | { readonly id: number; readonly ok: true; readonly value: unknown }
  | { readonly id: number; readonly ok: false; readonly error: string };

/** The end of a worker thread or of any other pair of ports. */
export interface NativeCryptoPort {
  on(event: "message", listener: (request: NativeCryptoRequest) => void): unknown;
  postMessage(response: NativeCryptoResponse): void;
}

/**
 * Answers the numbered requests of one host. The first must be "initializeIdentity" with the stored private
 * key or nothing; its answer is the identity.
 */
export function serveNativeCrypto(port: NativeCryptoPort): void {
  let service: NativeCrypto | undefined;

  async function initializeIdentity(privateKey: unknown): Promise<unknown> {
    if (service || (privateKey !== undefined && !(privateKey instanceof Uint8Array)))
      throw new NativeCryptoError("invalid_native_crypto_request");
    try {
      service = await startNativeCrypto({ privateKey });
      return service.identity;
    } finally {
      privateKey?.fill(0);
    }
  }

  function run({ operation, args }: NativeCryptoRequest): Promise<unknown> {
    if (operation === "initializeIdentity") return initializeIdentity(args[0]);
    if (!service) return Promise.reject(new NativeCryptoError("native_crypto_unavailable"));
    return service.invoke(operation, args);
  }

  port.on("message", (request) => {
    const { id } = request;
    run(request).then(
      (value) => {
        port.postMessage({ id, ok: true, value });
        // The host has its own copy now, and a new key is to be known to its storage alone.
        if (request.operation === "initializeIdentity")
          service?.identity.privateKeyForPlatformStorage?.fill(0);
      },
      (error: unknown) => {
        const code = error instanceof NativeCryptoError ? error.code : "native_crypto_failure";
        port.postMessage({ id, ok: false, error: code });
      },
    );
  });
}
