/*
 * Checks which failures of reading count as damage: broken JSON and a store's own code for
 * corruption do, while locked storage, a file that is too large and an error of the file system
 * don't, even as the cause of another error.
 */
import { readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { findDamagedFiles } from "../../src/storage/damagedFiles.js";

test("a file that the disk doesn't give out may be whole, and isn't called damaged", async () => {
  // Reading a folder as a file gives a genuine system error.
  const readFolder = () => readFile(import.meta.dirname);
  const fail = (code: string) => () => {
    throw Object.assign(new Error(), { code });
  };
  const files = {
    whole: () => null,
    damaged: async () => JSON.parse("{"),
    corrupt: fail("SECURE_PEER_STORE_CORRUPT"),
    locked: fail("SECURE_PEER_STORAGE_UNAVAILABLE"),
    large: fail("ERR_FS_FILE_TOO_LARGE"),
    unread: readFolder,
    "unread secret": () =>
      readFolder().catch((cause) => {
        throw new Error("It could not be read.", { cause });
      }),
  };
  expect(await findDamagedFiles(files)).toEqual(["damaged", "corrupt"]);
});
