/*
 * Tests the journal of the group on disk: saving, loading, and archiving it under a suffix. Secret
 * stores with one function replaced play the failures, such as no encryption, empty output or text
 * that decrypts to something else. The journal reports them as errors told apart by message.
 * `onDisk` reads the file past the store, which shows whether a refused save has touched it.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { MESH_JOURNAL_FILE_NAME } from "../../src/storage/dataFiles.js";
import { createMeshJournal } from "../../src/storage/meshJournal.js";
import { plainStore } from "../support/secretStore.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

interface Journal {
  version: 1;
  entries: unknown[];
}
/**
 * Only the version is looked at; the optional chaining makes null an invalid journal instead of a
 * crash.
 */
const isJournal = (value: unknown): value is Journal => (value as Journal | null)?.version === 1;
const open = (changes = {}) =>
  createMeshJournal({ secretStore: plainStore, userData: folder.path, isJournal, ...changes });
const journal = (...entries: unknown[]): Journal => ({ version: 1, entries });
const onDisk = () => readFile(join(folder.path, MESH_JOURNAL_FILE_NAME), "utf8");
/**
 * 24 lower-case hex digits, the form that an archive suffix must have.
 */
const suffix = "0123456789abcdef01234567";
const archive = `${MESH_JOURNAL_FILE_NAME}.removed-${suffix}.bin`;

test("a saved journal is read back, and a refused one leaves the file untouched", async () => {
  expect(await open().loadJournal()).toBeNull();
  await open().saveJournal(journal("route"));
  expect(await open().loadJournal()).toEqual(journal("route"));

  await expect(open().saveJournal({ version: 2 } as never)).rejects.toThrow("secure_group_storage_invalid");
  // A secret store that gives no bytes must not lead to an empty file in place of the journal.
  const encryptString = () => Buffer.alloc(0);
  await expect(
    open({ secretStore: { ...plainStore, encryptString } }).saveJournal(journal()),
  ).rejects.toThrow("secure_group_storage_full");
  // Compared before the next case, whose failure shows only when the text is read back.
  // `plainStore` leaves the JSON readable in the file.
  expect(await onDisk()).toBe(JSON.stringify(journal("route")));

  // What JSON can't hold would be lost without a word.
  const decryptString = () => JSON.stringify(journal("other"));
  await expect(
    open({ secretStore: { ...plainStore, decryptString } }).saveJournal(journal()),
  ).rejects.toThrow("secure_group_storage_verification_failed");
});

test("without the secret store nothing is read or written", async () => {
  const closed = open({ secretStore: { ...plainStore, isEncryptionAvailable: () => false } });
  await expect(closed.loadJournal()).rejects.toThrow("secure_group_storage_unavailable");
  // Saving reports a closed store with another message than loading and archiving, which matters
  // to code that compares messages.
  await expect(closed.saveJournal(journal())).rejects.toThrow("secure_group_storage_invalid");
  await expect(closed.archiveJournal(suffix, { requireVerified: true })).rejects.toThrow(
    "secure_group_storage_unavailable",
  );
  expect(await readdir(folder.path)).toEqual([]);
});

test("a journal of 64 MiB is read, one byte more is refused", async () => {
  const file = join(folder.path, MESH_JOURNAL_FILE_NAME);
  const limit = 64 * 1024 * 1024;
  // Decryption ignores its input, so a file of zeros passes as a journal and its size alone
  // decides: 67,108,864 bytes are read, 67,108,865 are not.
  const secretStore = { ...plainStore, decryptString: () => JSON.stringify(journal()) };
  await writeFile(file, Buffer.alloc(limit));
  expect(await open({ secretStore }).loadJournal()).toEqual(journal());
  await writeFile(file, Buffer.alloc(limit + 1));
  await expect(open({ secretStore }).loadJournal()).rejects.toThrow("secure_group_storage_invalid");
});

test("the first archive of a name is kept, whatever the journal holds later", async () => {
  // Without a journal a plain archive call quietly does nothing, but one that requires
  // verification has to fail.
  await open().archiveJournal(suffix);
  await expect(open().archiveJournal(suffix, { requireVerified: true })).rejects.toThrow("ENOENT");
  expect(await readdir(folder.path)).toEqual([]);

  await open().saveJournal(journal("first"));
  const first = await onDisk();
  await open().archiveJournal(suffix, { requireVerified: true });
  // Repeating the call is fine while the archive still equals the journal.
  await open().archiveJournal(suffix, { requireVerified: true });
  await open().saveJournal(journal("second"));
  // The journal has changed by now. The plain call leaves the first archive alone and succeeds;
  // the verified one below rejects, because archive and journal differ.
  await open().archiveJournal(suffix);
  await expect(open().archiveJournal(suffix, { requireVerified: true })).rejects.toThrow(
    "secure_group_archive_verification_failed",
  );
  expect(await readFile(join(folder.path, archive), "utf8")).toBe(first);
  // Sorted, since the order of `readdir` isn't fixed. The exact list also rules out leftover
  // temporary files.
  expect((await readdir(folder.path)).sort()).toEqual([MESH_JOURNAL_FILE_NAME, archive]);
});

// 23 digits, 25 digits, upper case, and a path. The path has the right length of 24, so the
// characters must be checked too: the suffix becomes part of a file name.
test.each([suffix.slice(1), `${suffix}0`, suffix.toUpperCase(), `../${suffix.slice(3)}`])(
  "the archive suffix %s is refused",
  async (wrong) => {
    await expect(open().archiveJournal(wrong)).rejects.toThrow("secure_group_archive_invalid");
  },
);
