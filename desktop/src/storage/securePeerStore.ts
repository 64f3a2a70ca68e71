/*
 * Keeps the records of up to four paired devices together in one encrypted file. Both directions
 * first ask whether the storage is available. Loading then takes the bytes through a ciphertext
 * check, decryption, parsing and validation; saving runs the other way, and validates before it
 * encrypts. No document is held in memory here, so each load reads the file again. One bad record
 * makes the whole document fail, and a caller never gets a shortened list.
 */
import { type SecurePeerRecord, toSecurePeerRecord } from "@vantorel/protocol/v2";
import { SECURE_PEER_FILE_NAME } from "./dataFiles.js";
import {
  isCiphertext,
  openProtectedFile,
  type ProtectedFileOptions,
  parseSecretJson,
  StoreError,
} from "./protectedFile.js";

export const MAX_PEERS = 4; // with this desktop the group of five is complete
/**
 * Bounds the ciphertext, not the JSON inside it. `load` and `save` apply the same limit, so a file
 * too large to be read back isn't written in the first place.
 */
const MAX_ENCRYPTED_PEER_BYTES = 256 * 1024;

export interface SecurePeerDocument {
  readonly schemaVersion: 2;
  readonly peers: readonly SecurePeerRecord[];
}

export type SecurePeerStoreErrorCode =
  | "SECURE_PEER_STORAGE_UNAVAILABLE"
  | "SECURE_PEER_STORE_READ_FAILED"
  | "SECURE_PEER_STORE_CORRUPT"
  | "SECURE_PEER_STORE_WRITE_FAILED";

export class SecurePeerStoreError extends StoreError<SecurePeerStoreErrorCode> {
  override name = "SecurePeerStoreError";
}

export interface SecurePeerStore {
  readonly storePath: string;
  /** What is on disk now; without a file, a document without peers. */
  load(): Promise<SecurePeerDocument>;
  /** Replaces the file whole; durable once resolved. */
  save(document: SecurePeerDocument): Promise<void>;
}

/** The encrypted file of the paired devices. Failures are `SecurePeerStoreError`s. */
export function createSecurePeerStore(options: ProtectedFileOptions): SecurePeerStore {
  const { secretStore } = options;
  const file = openProtectedFile(SECURE_PEER_FILE_NAME, options);

  function requireStorage(): void {
    if (!file.isAvailable())
      throw new SecurePeerStoreError(
        "SECURE_PEER_STORAGE_UNAVAILABLE",
        "Secure operating-system storage for paired devices is unavailable.",
      );
  }

  return {
    storePath: file.path,
    async load() {
      requireStorage();
      const bytes = await file.read().catch((cause) => {
        throw new SecurePeerStoreError(
          "SECURE_PEER_STORE_READ_FAILED",
          "Paired devices could not be read.",
          cause,
        );
      });
      if (!bytes) return canonicalDocument([]);
      if (!isCiphertext(bytes, MAX_ENCRYPTED_PEER_BYTES)) throw malformed();
      let document: unknown;
      try {
        document = parseSecretJson(secretStore.decryptString(bytes));
      } catch (cause) {
        throw new SecurePeerStoreError(
          "SECURE_PEER_STORE_CORRUPT",
          "The secure peer store cannot be decrypted or validated.",
          cause,
        );
      }
      // Outside the `try` above, so a refused document keeps its own error and isn't wrapped in a
      // second one.
      return validateDocument(document);
    },
    async save(document) {
      requireStorage();
      // The document is validated before anything touches the disk: if it breaks a rule, this
      // throws while the previous file is still in place.
      const bytes = secretStore.encryptString(JSON.stringify(validateDocument(document)));
      if (!isCiphertext(bytes, MAX_ENCRYPTED_PEER_BYTES))
        throw new SecurePeerStoreError(
          "SECURE_PEER_STORE_WRITE_FAILED",
          "Secure paired devices could not be encrypted.",
        );
      await file.createFolder();
      await file.replace(bytes).catch((cause) => {
        throw new SecurePeerStoreError(
          "SECURE_PEER_STORE_WRITE_FAILED",
          "Secure paired devices could not be stored atomically.",
          cause,
        );
      });
    },
  };
}

/** The frozen canonical document; a value that breaks any rule is refused whole with a `SecurePeerStoreError`. */
export function validateDocument(value: unknown): SecurePeerDocument {
  // `Object(null)` is an empty object, so null or a bare number fails the check below instead of
  // causing a TypeError here.
  const { schemaVersion, peers } = Object(value) as Record<string, unknown>;
  if (Array.isArray(value) || schemaVersion !== 2 || !Array.isArray(peers) || peers.length > MAX_PEERS)
    throw malformed();
  // Records that come back as null are dropped, which makes the list shorter than `peers`; the
  // length check below turns that into a refusal. Duplicates show in the same way: two peers with
  // one device ID give a set of size 1 against a length of 2.
  const records = Array.from(peers, toSecurePeerRecord).filter((peer) => peer !== null);
  const distinct = (key: "deviceId" | "fingerprintBase64") => new Set(records.map((peer) => peer[key])).size;
  if (
    records.length !== peers.length ||
    distinct("deviceId") !== peers.length ||
    distinct("fingerprintBase64") !== peers.length
  )
    throw malformed();
  return canonicalDocument(records);
}

function canonicalDocument(peers: SecurePeerRecord[]): SecurePeerDocument {
  // Freezing reaches one level only, so the list needs its own call. It freezes the very array
  // passed in, which both callers have just made.
  return Object.freeze({ schemaVersion: 2, peers: Object.freeze(peers) });
}

function malformed(): SecurePeerStoreError {
  return new SecurePeerStoreError("SECURE_PEER_STORE_CORRUPT", "The secure peer store is malformed.");
}
