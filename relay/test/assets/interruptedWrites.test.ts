/*
 * Stores an asset while its file system fails at a chosen point, then checks what remains in the
 * room's folder. The first test stops the write after 0, 1, 2 and more operations until one upload
 * gets through, and after each try starts a second relay on the same directory. The second test
 * makes one named step fail and then lets the same client try again.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type FileSystem, realFileSystem } from "@vantorel/files";
import { temporaryFolder } from "@vantorel/testing";
import { watchFileSystem } from "@vantorel/testing/watchedFileSystem";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AssetClient, createContent } from "../support/assetClient.js";
import { addRoom, createTestState } from "../support/context.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

const CONTENT = createContent(20_000);

/** A relay as it starts, with one client. */
async function start(assetDirectory: string, fileSystem: FileSystem = realFileSystem): Promise<AssetClient> {
  const relay = await createTestState({ assetDirectory });
  relay.assetStore.fileSystem = fileSystem;
  return new AssetClient(relay, addRoom(relay));
}

const listFiles = (assetDirectory: string) => readdir(join(assetDirectory, "123456")).catch(() => []);

/** The file system of a process that is killed after so many steps: what it does then no longer happens. */
function dieAfter(steps: number): FileSystem {
  let left = steps;
  // Handles that open returns are wrapped too and count down the same left, so a write through a
  // handle is a step just as a rename is.
  const mortal = <Target extends object>(target: Target): Target =>
    new Proxy(target, {
      get(_, name) {
        const operation: unknown = Reflect.get(target, name);
        if (typeof operation !== "function") return operation;
        // The system closes the files of the dead.
        if (name === "close") return operation.bind(target);
        return async (...args: unknown[]) => {
          // With steps at 2, two operations run and the third throws, as do all later ones. With
          // steps at 0 not even the first one runs.
          if (left-- <= 0) throw new Error("killed");
          const result = await operation.apply(target, args);
          return name === "open" ? mortal(result) : result;
        };
      },
    });
  return mortal({ ...realFileSystem });
}

test.each(["nothing", "a damaged copy"])(
  "killed between any two steps over %s, a write leaves a whole asset or none",
  async (before) => {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    for (let steps = 0, isWritten = false; !isWritten; steps++) {
      // A directory for each round keeps the files of an earlier round from passing for the result
      // of this one.
      const directory = join(folder.path, `${steps}`);
      if (before === "a damaged copy") {
        await (await start(directory)).upload("t", CONTENT);
        await writeFile(join(directory, "123456", "asset.asset"), "damaged");
      }
      const dying = await start(directory, dieAfter(steps));
      isWritten = await dying.upload("t", CONTENT).then(
        () => true,
        () => false,
      );

      const restarted = await start(directory);
      const files = await listFiles(directory);
      expect(files, `killed after ${steps} steps`).toEqual(
        files.length > 0 ? ["asset.asset", "asset.json"] : [],
      );
      // An empty folder is acceptable only after a failed upload. Once the upload has reported
      // success, both files must have survived the restart.
      if (isWritten) expect(files).toHaveLength(2);
      await restarted.upload("t", CONTENT);
      expect(CONTENT.equals(await readFile(join(directory, "123456", "asset.asset")))).toBe(true);
    }
    warn.mockRestore();
  },
);

test.each(["open", "write", "sync", "rename", "sync folder"] as const)(
  "a full disk at %s is told in one sentence, and nothing is left behind",
  async (step) => {
    const { fileSystem, failing } = watchFileSystem();
    const client = await start(folder.path, fileSystem);
    failing.step = step;
    await expect(client.upload("t", CONTENT)).rejects.toThrow(
      "storage_unavailable: There is not enough local storage available for this asset.",
    );
    expect(await listFiles(folder.path)).toEqual([]);
    // The retry goes through the same relay, so created also shows that the failed attempt wasn't
    // remembered as a stored asset.
    failing.step = undefined;
    expect(await client.upload("t", CONTENT)).toMatchObject({ created: true });
  },
);
