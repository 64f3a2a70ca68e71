import { join } from "node:path";
import { createFileOnce, type FileSystem, readIfPresent, realFileSystem, replaceFile } from "@vantorel/files";
import type { SecretStore } from "@vantorel/shell";
import { MESH_JOURNAL_FILE_NAME } from "./dataFiles.js";
import { isCiphertext, parseSecretJson, requireUserData } from "./protectedFile.js";

const MAX_ENCRYPTED_JOURNAL_BYTES = 64 * 1024 * 1024; // bounds what a start has to read and decrypt
const ARCHIVE_SUFFIX = /^[0-9a-f]{24}$/;

export interface MeshJournalOptions<Journal> {
  secretStore: SecretStore;
  /** The application-data folder; it must exist before the first save. */
  userData: string;
  /** The mesh's own test of a whole journal (`isGroupMeshJournal`); never throws. */
  isJournal: (value: unknown) => value is Journal;
  fileSystem?: FileSystem;
  platform?: NodeJS.Platform;
}

/** The operations that the group mesh is lent. Their failures are plain errors with a short code as message. */
export interface MeshJournal<Journal> {
  /** The journal on disk, or null when there is none. */
  loadJournal(): Promise<Journal | null>;
  /** Resolves once the file durably holds exactly this journal and was read back. Saves must not overlap. */
  saveJournal(journal: Journal): Promise<void>;
  /**
   * Keeps a copy of the journal file that no later call changes. With `requireVerified` the journal must exist and
   * be valid, and the copy must hold the same bytes; without it a missing journal is no failure.
   */
  archiveJournal(suffix: string, options?: { requireVerified?: boolean }): Promise<void>;
}

/** The encrypted file of the group mesh's private journal. Reads the disk at every call. */
export function createMeshJournal<Journal>(options: MeshJournalOptions<Journal>): MeshJournal<Journal> {
  const { secretStore, isJournal, fileSystem = realFileSystem, platform } = options;
  const path = join(requireUserData(options.userData), MESH_JOURNAL_FILE_NAME);
  const isAvailable = () => secretStore.isEncryptionAvailable() === true;

  function decrypt(bytes: Uint8Array): Journal {
    if (!isCiphertext(bytes, MAX_ENCRYPTED_JOURNAL_BYTES)) throw new Error("secure_group_storage_invalid");
    const journal: unknown = parseSecretJson(secretStore.decryptString(bytes));
    if (!isJournal(journal)) throw new Error("secure_group_storage_invalid");
    return journal;
  }

  async function loadJournal(): Promise<Journal | null> {
    if (!isAvailable()) throw new Error("secure_group_storage_unavailable");
    const bytes = await readIfPresent(path, fileSystem);
    return bytes && decrypt(bytes);
  }

  return {
    loadJournal,
    async saveJournal(journal) {
      if (!isAvailable() || !isJournal(journal)) throw new Error("secure_group_storage_invalid");
      const source = JSON.stringify(journal);
      const bytes = secretStore.encryptString(source);
      if (!isCiphertext(bytes, MAX_ENCRYPTED_JOURNAL_BYTES)) throw new Error("secure_group_storage_full");
      await replaceFile(path, bytes, { fileSystem, platform });
      if (JSON.stringify(await loadJournal()) !== source)
        throw new Error("secure_group_storage_verification_failed");
    },
    async archiveJournal(suffix, { requireVerified = false } = {}) {
      if (!ARCHIVE_SUFFIX.test(suffix)) throw new Error("secure_group_archive_invalid");
      const archive = `${path}.removed-${suffix}.bin`;
      if (!requireVerified) {
        const bytes = await readIfPresent(path, fileSystem);
        if (bytes) await createFileOnce(archive, bytes, { fileSystem, platform });
        return;
      }
      if (!isAvailable()) throw new Error("secure_group_storage_unavailable");
      const bytes = await fileSystem.readFile(path);
      decrypt(bytes);
      await createFileOnce(archive, bytes, { fileSystem, platform });
      if (!bytes.equals(await fileSystem.readFile(archive)))
        throw new Error("secure_group_archive_verification_failed");
    },
  };
}
