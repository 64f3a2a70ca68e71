import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "@vantorel/files";

/** Keeps small entries across restarts; what `put` has confirmed survives a crash. */
export interface Shelf {
  entries(): AsyncIterable<{ name: string; content: Buffer }>;
  /** Stores an entry whole or not at all; without a name it gets a new one. Resolves to the name. */
  put(content: Buffer, name?: string): Promise<string>;
  remove(name: string): Promise<void>;
}

/** For a service whose data live in memory only. */
export const noShelf: Shelf = {
  async *entries() {},
  put: async (_content, name = "") => name,
  remove: async () => {},
};

const UNFINISHED = ".unfinished";

/** A shelf of one file for each entry. */
export async function openShelf(folder: string): Promise<Shelf> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  return {
    async *entries() {
      for (const name of await readdir(folder)) {
        if (name.endsWith(UNFINISHED)) await rm(join(folder, name), { force: true });
        else yield { name, content: await readFile(join(folder, name)) };
      }
    },
    async put(content, name = randomUUID()) {
      const temporary = join(folder, randomUUID() + UNFINISHED);
      await replaceFile(join(folder, name), content, { temporary });
      return name;
    },
    remove: (name) => rm(join(folder, name), { force: true }),
  };
}
