/*
 * Keeps one 32-byte private key on disk, as base64 text sealed by the secret store. Loading checks
 * that the store is available, reads the file, tests its size and then decrypts; saving encrypts
 * before it touches the folder or the file. Nothing is remembered between calls, so each load
 * reads the disk again. A missing file counts as a new installation only while no pins or pairings
 * lie beside it.
 */
import { CRYPTO_IDENTITY_FILE_NAME, hasRetainedDesktopState } from "./dataFiles.js";
import { isCiphertext, openProtectedFile, type ProtectedFileOptions, StoreError } from "./protectedFile.js";

const PRIVATE_KEY_BYTES = 32;
/**
 * Base64 writes 4 characters for each 3 bytes begun: 32 bytes make 11 groups, so 44 characters.
 */
const MAX_ENCRYPTED_IDENTITY_BYTES = 4096; // 44 characters and what any platform adds to them

export type CryptoIdentityStoreErrorCode =
  | "CRYPTO_IDENTITY_STORAGE_UNAVAILABLE"
  | "CRYPTO_IDENTITY_MISSING_WITH_SAVED_STATE"
  | "CRYPTO_IDENTITY_READ_FAILED"
  | "CRYPTO_IDENTITY_CORRUPT"
  | "CRYPTO_IDENTITY_INVALID"
  | "CRYPTO_IDENTITY_WRITE_FAILED";

export class CryptoIdentityStoreError extends StoreError<CryptoIdentityStoreErrorCode> {
  override name = "CryptoIdentityStoreError";
}

export interface CryptoIdentityStore {
  readonly identityPath: string;
  /** The private key, or null on a new installation. The caller overwrites the bytes with zeros when done. */
  load(): Promise<Uint8Array | null>;
  /** Durable once resolved. Keeps no copy of the key. */
  save(privateKey: Uint8Array): Promise<void>;
}

/** The encrypted file of the desktop's private key. Failures are `CryptoIdentityStoreError`s. */
export function createCryptoIdentityStore(options: ProtectedFileOptions): CryptoIdentityStore {
  const { secretStore, userData } = options;
  const file = openProtectedFile(CRYPTO_IDENTITY_FILE_NAME, options);

  function requireStorage(): void {
    if (!file.isAvailable())
      throw new CryptoIdentityStoreError(
        "CRYPTO_IDENTITY_STORAGE_UNAVAILABLE",
        "Secure operating-system storage for the protocol-v2 identity is unavailable.",
      );
  }

  function decrypt(bytes: Uint8Array): Uint8Array {
    let decoded: Uint8Array | null = null;
    try {
      decoded = Buffer.from(secretStore.decryptString(bytes), "base64");
      // Node's base64 decoder skips characters it doesn't know instead of failing, so this length
      // test is what catches damaged text. Its error is caught below and becomes the cause of the
      // CORRUPT one.
      if (decoded.length !== PRIVATE_KEY_BYTES) throw new Error("The stored key has another length.");
      return new Uint8Array(decoded); // a buffer of its own: the decoded one may share memory with others
    } catch (cause) {
      throw new CryptoIdentityStoreError(
        "CRYPTO_IDENTITY_CORRUPT",
        "The protocol-v2 identity cannot be decrypted or validated.",
        cause,
      );
    } finally {
      // Runs after the returned copy was made, so the caller's bytes stay whole. `decoded` is
      // still null when decryption itself failed.
      decoded?.fill(0);
    }
  }

  function encrypt(privateKey: Uint8Array): Uint8Array {
    // A copy, so that the zeroing below leaves the caller's key as it was. Null or undefined gives
    // an empty buffer, which fails the length test with a store error instead of a type error.
    const copy = Buffer.from(privateKey ?? []);
    try {
      if (copy.length !== PRIVATE_KEY_BYTES)
        throw new CryptoIdentityStoreError(
          "CRYPTO_IDENTITY_INVALID",
          "The native protocol-v2 identity has an invalid length.",
        );
      const bytes = secretStore.encryptString(copy.toString("base64"));
      if (isCiphertext(bytes)) return bytes;
    } finally {
      copy.fill(0);
    }
    throw new CryptoIdentityStoreError(
      "CRYPTO_IDENTITY_WRITE_FAILED",
      "The operating system returned invalid encrypted identity data.",
    );
  }

  return {
    identityPath: file.path,
    async load() {
      requireStorage();
      const bytes = await file.read().catch((cause) => {
        throw new CryptoIdentityStoreError(
          "CRYPTO_IDENTITY_READ_FAILED",
          "The protocol-v2 identity could not be read.",
          cause,
        );
      });
      // Null stands for no file. An empty file gives an empty array, which is truthy, and so ends
      // as CORRUPT below, not as a new installation.
      if (!bytes) {
        if (!(await hasRetainedDesktopState(file.fileSystem, userData))) return null;
        throw new CryptoIdentityStoreError(
          "CRYPTO_IDENTITY_MISSING_WITH_SAVED_STATE",
          "The saved encryption identity is unavailable. Existing data was kept.",
        );
      }
      if (!isCiphertext(bytes, MAX_ENCRYPTED_IDENTITY_BYTES))
        throw new CryptoIdentityStoreError(
          "CRYPTO_IDENTITY_CORRUPT",
          "The encrypted protocol-v2 identity is malformed.",
        );
      return decrypt(bytes);
    },
    async save(privateKey) {
      requireStorage();
      // Comes before the folder and the file, so a key of the wrong length changes nothing on
      // disk.
      const bytes = encrypt(privateKey);
      await file.createFolder();
      await file.replace(bytes).catch((cause) => {
        throw new CryptoIdentityStoreError(
          "CRYPTO_IDENTITY_WRITE_FAILED",
          "The protocol-v2 identity could not be stored atomically.",
          cause,
        );
      });
    },
  };
}
