import { join } from "node:path";
import { type FileSystem, readIfPresent, realFileSystem, replaceFile, temporaryPath } from "@vantorel/files";
import type { SecretStore } from "@vantorel/shell";

export interface ProtectedFileOptions {
  secretStore: SecretStore;
  /** The application-data folder; created by the first write. */
  userData: string;
  platform?: NodeJS.Platform;
  fileSystem?: FileSystem;
  /** Milliseconds since the epoch; only names temporary files. */
  now?: () => number;
  processId?: number;
}

/** One encrypted file of the application-data folder, read and replaced whole. */
export interface ProtectedFile {
  readonly path: string;
  readonly fileSystem: FileSystem;
  isAvailable(): boolean;
  /** The ciphertext, or null when there is no file. */
  read(): Promise<Uint8Array | null>;
  createFolder(): Promise<void>;
  /** Durable once resolved; `createFolder` comes first. */
  replace(ciphertext: Uint8Array): Promise<void>;
}

/** Error of a store: a stable code for the program, a sentence for people. */
export class StoreError<Code extends string> extends Error {
  constructor(
    readonly code: Code,
    message: string,
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause });
  }
}

/** Refuses an empty folder with a type error; touches no file. */
export function openProtectedFile(name: string, options: ProtectedFileOptions): ProtectedFile {
  const { secretStore, platform = process.platform, fileSystem = realFileSystem, now = Date.now } = options;
  const userData = requireUserData(options.userData);
  const path = join(userData, name);
  return {
    path,
    fileSystem,
    isAvailable: () => isAccountProtected(secretStore, platform),
    read: () => readIfPresent(path, fileSystem),
    async createFolder() {
      await fileSystem.mkdir(userData, { recursive: true, mode: 0o700 });
    },
    replace: (ciphertext) =>
      replaceFile(path, ciphertext, {
        fileSystem,
        platform,
        temporary: temporaryPath(path, now(), options.processId),
      }),
  };
}

export function requireUserData(userData: unknown): string {
  if (typeof userData === "string" && userData) return userData;
  throw new TypeError("A desktop userData path is required.");
}

/**
 * True when secrets may be entrusted to the store now: on Windows and macOS, whose stores use the account's own key,
 * or where the store declares that it has such a key. Elsewhere some stores fall back to a key that anybody knows.
 */
export function isAccountProtected(secretStore: SecretStore, platform: NodeJS.Platform): boolean {
  return (
    (platform === "win32" || platform === "darwin" || secretStore.accountBound === true) &&
    secretStore.isEncryptionAvailable() === true &&
    typeof secretStore.encryptString === "function" &&
    typeof secretStore.decryptString === "function"
  );
}

/** The value of a sealed JSON text. The parser's own failures quote the text, which may be a key, so none gets out. */
export function parseSecretJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error("The sealed text is no JSON.");
  }
}

/** A ciphertext is never empty, and each store knows how long its own can get. */
export function isCiphertext(value: unknown, maxBytes = Number.POSITIVE_INFINITY): value is Uint8Array {
  return value instanceof Uint8Array && value.length > 0 && value.length <= maxBytes;
}
