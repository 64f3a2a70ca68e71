/*
 * Hands out the installation's identity, a device credential and an auxiliary token, from one
 * encrypted file. The first call reads that file or, on a new installation, builds the identity
 * from legacy values or random bytes, writes it and reads it back. The result stays in memory and
 * later calls are served from there. Calls that overlap share one run, and a failed run leaves
 * nothing behind in memory, so the next call starts over.
 */
import { randomBytes as secureRandomBytes } from "node:crypto";
import {
  AUXILIARY_TOKEN_PATTERN,
  DESKTOP_IDENTITY_VERSION,
  DEVICE_CREDENTIAL_PATTERN,
  type DesktopIdentity,
  isDesktopIdentity,
} from "@vantorel/protocol";
import { DESKTOP_IDENTITY_FILE_NAME, hasRetainedDesktopState } from "./dataFiles.js";
import {
  isCiphertext,
  openProtectedFile,
  type ProtectedFileOptions,
  parseSecretJson,
  StoreError,
} from "./protectedFile.js";

const MAX_ENCRYPTED_IDENTITY_BYTES = 64 * 1024; // far above any record; keeps a foreign file from being decrypted
const TOKEN_BYTES = 32;

/** Values that windows of an earlier version kept in their own storage. */
export interface LegacyIdentity {
  /**
   * Typed as unknown because nothing has tested them yet; `legacyToken` does before they are used.
   */
  deviceCredential?: unknown;
  auxiliaryToken?: unknown;
}

export type DesktopIdentityErrorCode =
  | "IDENTITY_ENCRYPTION_UNAVAILABLE"
  | "IDENTITY_READ_FAILED"
  | "IDENTITY_CORRUPT"
  | "IDENTITY_MISSING_WITH_SAVED_STATE"
  | "IDENTITY_MIGRATION_INVALID"
  | "IDENTITY_ENCRYPT_FAILED"
  | "IDENTITY_WRITE_FAILED"
  | "IDENTITY_VERIFY_FAILED";

export class DesktopIdentityError extends StoreError<DesktopIdentityErrorCode> {
  override name = "DesktopIdentityError";
}

export interface DesktopIdentityStore {
  readonly identityPath: string;
  /**
   * The installation's identity, made on the first start; each caller gets a copy of its own. A damaged file, or a
   * missing one beside saved pins or pairings, fails with a `DesktopIdentityError` and is never replaced.
   */
  getOrCreate(legacy?: LegacyIdentity | null): Promise<DesktopIdentity>;
}

/** Touches no file before `getOrCreate`. */
export function createDesktopIdentityStore(
  options: ProtectedFileOptions & { randomBytes?: (size: number) => Uint8Array },
): DesktopIdentityStore {
  const { secretStore, userData, randomBytes = secureRandomBytes } = options;
  const file = openProtectedFile(DESKTOP_IDENTITY_FILE_NAME, options);
  // Set only after a whole run succeeded, so an identity that failed its read-back is never handed
  // out.
  let cached: DesktopIdentity | null = null;
  // The run in progress, if there is one. Without it two early callers could each find no file and
  // make different identities.
  let running: Promise<DesktopIdentity> | null = null;

  async function readExisting(): Promise<DesktopIdentity | null> {
    const bytes = await file.read().catch((cause) => {
      throw new DesktopIdentityError(
        "IDENTITY_READ_FAILED",
        "The encrypted desktop identity could not be read.",
        cause,
      );
    });
    // Only a missing file gives null. An empty one is a truthy array, goes on to `decrypt` and
    // fails as corrupt, so it is never taken for a first start.
    return bytes && decrypt(bytes);
  }

  function decrypt(bytes: Uint8Array): DesktopIdentity {
    if (!isCiphertext(bytes, MAX_ENCRYPTED_IDENTITY_BYTES))
      throw new DesktopIdentityError(
        "IDENTITY_CORRUPT",
        "The encrypted desktop identity is missing or malformed.",
      );
    try {
      const value: unknown = parseSecretJson(secretStore.decryptString(bytes));
      if (!isDesktopIdentity(value)) throw new Error("Not a desktop identity.");
      // Takes over the three known fields and nothing else that the parsed object may carry.
      return copyOf(value);
    } catch (cause) {
      throw new DesktopIdentityError(
        "IDENTITY_CORRUPT",
        "The encrypted desktop identity cannot be decrypted or validated.",
        cause,
      );
    }
  }

  function encrypt(identity: DesktopIdentity): Uint8Array {
    let bytes: Uint8Array;
    try {
      bytes = secretStore.encryptString(JSON.stringify(identity));
    } catch (cause) {
      throw new DesktopIdentityError(
        "IDENTITY_ENCRYPT_FAILED",
        "The desktop identity could not be encrypted.",
        cause,
      );
    }
    if (isCiphertext(bytes)) return bytes;
    throw new DesktopIdentityError(
      "IDENTITY_ENCRYPT_FAILED",
      "The operating system returned an invalid encrypted identity.",
    );
  }

  async function persist(identity: DesktopIdentity): Promise<DesktopIdentity> {
    const bytes = encrypt(identity);
    await file.createFolder();
    try {
      await file.replace(bytes);
    } catch (cause) {
      throw new DesktopIdentityError(
        "IDENTITY_WRITE_FAILED",
        "The encrypted desktop identity could not be stored atomically.",
        cause,
      );
    }
    // What the caller gets is what the disk now holds, decrypted and validated anew, not the
    // object that was passed in.
    const stored = await readExisting();
    // A file that is gone again gives null here; undefined then differs from the credential, so
    // this fails too.
    if (
      stored?.deviceCredential !== identity.deviceCredential ||
      stored.auxiliaryToken !== identity.auxiliaryToken
    )
      throw new DesktopIdentityError(
        "IDENTITY_VERIFY_FAILED",
        "The encrypted desktop identity failed its read-back verification.",
      );
    return stored;
  }

  // The order matters: an existing file wins over legacy values, which are then not even tested,
  // and saved pins or pairings stop the run before anything new is made.
  async function initialize(legacy: LegacyIdentity): Promise<DesktopIdentity> {
    if (!file.isAvailable())
      throw new DesktopIdentityError(
        "IDENTITY_ENCRYPTION_UNAVAILABLE",
        "Secure operating-system identity storage is unavailable.",
      );
    const existing = await readExisting();
    if (existing) return existing;
    if (await hasRetainedDesktopState(file.fileSystem, userData))
      throw new DesktopIdentityError(
        "IDENTITY_MISSING_WITH_SAVED_STATE",
        "The saved device identity is unavailable. Existing data was kept.",
      );
    // Both values are tested before anything is written, so one invalid value fails the whole run
    // and leaves no file.
    const credential = legacyToken(legacy.deviceCredential, DEVICE_CREDENTIAL_PATTERN, "device credential");
    const token = legacyToken(legacy.auxiliaryToken, AUXILIARY_TOKEN_PATTERN, "Pin Board token");
    // 32 bytes make 43 characters of base64url, which has no padding. Each value falls back on its
    // own: a legacy credential can be kept beside a new token.
    const newToken = () => Buffer.from(randomBytes(TOKEN_BYTES)).toString("base64url");
    return persist({
      version: DESKTOP_IDENTITY_VERSION,
      deviceCredential: credential ?? newToken(),
      auxiliaryToken: token ?? newToken(),
    });
  }

  return {
    identityPath: file.path,
    async getOrCreate(legacy) {
      if (cached) return copyOf(cached);
      // Only the call that starts a run has its `legacy` looked at; those that join it, or come
      // after it, get the same identity whatever they pass.
      running ??= initialize(legacy ?? {})
        .then((identity) => {
          cached = Object.freeze(identity);
          return cached;
        })
        .finally(() => {
          // Also after a failure, so that the next call tries again instead of getting the old
          // rejection. After a success `cached` is already set, so no second run can slip in
          // between.
          running = null;
        });
      return copyOf(await running);
    },
  };
}

function copyOf({ version, deviceCredential, auxiliaryToken }: DesktopIdentity): DesktopIdentity {
  return { version, deviceCredential, auxiliaryToken };
}

/**
 * Undefined, null and "" mean that there was no old value, and the caller makes a new one.
 * Anything else must match: the number 42 throws instead of being replaced silently. The message
 * names the kind of value but doesn't quote it, as it may be a secret.
 */
function legacyToken(value: unknown, pattern: RegExp, name: string): string | null {
  if (value === undefined || value === null || value === "") return null;
  if (typeof value === "string" && pattern.test(value)) return value;
  throw new DesktopIdentityError(
    "IDENTITY_MIGRATION_INVALID",
    `The legacy ${name} is invalid and cannot be migrated.`,
  );
}
