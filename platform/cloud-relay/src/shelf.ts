import { randomUUID } from "node:crypto";
import { mkdir, open, readdir, readFile, rename, rm } from "node:fs/promises";
import { join } from "node:path";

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

async function syncFolder(folder: string): Promise<void> {
  // Windows can't open a folder, and needs no sync of it.
  if (process.platform === "win32") return;
  const handle = await open(folder, "r");
  await handle.sync().finally(() => handle.close());
}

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
      try {
        const file = await open(temporary, "wx", 0o600);
        try {
          await file.writeFile(content);
          await file.sync();
        } finally {
          await file.close();
        }
        await rename(temporary, join(folder, name));
        await syncFolder(folder);
      } catch (error) {
        await rm(temporary, { force: true });
        throw error;
      }
      return name;
    },
    remove: (name) => rm(join(folder, name), { force: true }),
  };
}
