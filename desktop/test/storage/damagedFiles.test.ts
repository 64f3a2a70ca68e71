import { readFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { findDamagedFiles } from "../../src/storage/damagedFiles.js";

test("a file that the disk doesn't give out may be whole, and isn't called damaged", async () => {
  const readFolder = () => readFile(import.meta.dirname);
  const files = {
    whole: () => null,
    damaged: async () => JSON.parse("{"),
    unread: readFolder,
    "unread secret": () =>
      readFolder().catch((cause) => {
        throw new Error("It could not be read.", { cause });
      }),
  };
  expect(await findDamagedFiles(files)).toEqual(["damaged"]);
});
