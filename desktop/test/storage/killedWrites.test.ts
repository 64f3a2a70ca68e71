/*
 * Kills a writing process again and again and opens the stores on what it left. The bundled writer
 * prints a line for each write it has confirmed; `writeUntilKilled` collects these lines, and
 * `startAfterKill` cleans the folder as at a start and compares the stores with them. What was
 * confirmed must be there, while an unconfirmed write may or may not be. The count of temporary
 * files shows that some kills really fell into a write.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { removeLeftovers } from "@vantorel/files";
import { temporaryFolder } from "@vantorel/testing";
import { bundle } from "@vantorel/testing/bundle";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createCryptoIdentityStore } from "../../src/storage/cryptoIdentityStore.js";
import { createDesktopIdentityStore } from "../../src/storage/identityStore.js";
import { createSecurePeerStore } from "../../src/storage/securePeerStore.js";
import { accountStore } from "../support/secretStore.js";

const KILLS = 100;
/**
 * Five processes at a time make 20 rounds of the 100 kills.
 */
const AT_ONCE = 5;
/**
 * 64 hex digits, so 32 bytes. Writer and test share them, or the test couldn't decrypt what was
 * written.
 */
const KEY = "5a".repeat(32);
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let program: string;

beforeAll(async () => {
  folder = await temporaryFolder();
  program = await bundle(join(import.meta.dirname, "../support/endlessWriter.ts"), "writer", folder.path);
});
afterAll(() => folder.remove());

test("identity, key and peers survive a hundred kills in the middle of writing", async () => {
  let interrupted = 0;
  for (let round = 0; round < KILLS / AT_ONCE; round++)
    await Promise.all(
      Array.from({ length: AT_ONCE }, async (_, place) => {
        const root = join(folder.path, `${round}-${place}`);
        interrupted += await startAfterKill(root, await writeUntilKilled(root));
      }),
    );
  expect(interrupted, "writes that left a temporary file").toBeGreaterThan(0);
});

/** Confirmed writes of the last installation that the killed process had begun. */
async function writeUntilKilled(root: string): Promise<Map<string, string>> {
  const child = spawn(process.execPath, [program, root, KEY], { stdio: ["ignore", "pipe", "inherit"] });
  let output = "";
  child.stdout.setEncoding("utf8").on("data", (text) => {
    // The clock starts at the first output, which keeps the varying start-up time out of it; the
    // kill follows at a random moment within 20 ms.
    if (!output) setTimeout(() => child.kill("SIGKILL"), Math.random() * 20);
    output += text;
  });
  // `close` comes once the output has ended as well, whereas `exit` could come before the last
  // lines are read.
  await once(child, "close");
  expect(child.signalCode).toBe("SIGKILL");
  // The kill can cut a line short, so whatever follows the last newline is dropped: "folder a\nkey
  // 5" leaves "folder a".
  const complete = output.slice(0, output.lastIndexOf("\n")).split("\n");
  const last = complete.findLastIndex((line) => line.startsWith("folder"));
  // A later line replaces an earlier one of the same name, so the map ends up with the newest
  // confirmed epoch.
  return new Map(complete.slice(last).map((line) => line.split(" ") as [string, string]));
}

/** Starts the installation as the application would; gives the number of temporary files it found. */
async function startAfterKill(root: string, confirmed: Map<string, string>): Promise<number> {
  const userData = join(root, confirmed.get("folder")!);
  const temporaryFiles = async () =>
    (await readdir(userData).catch(() => [])).filter((name) => name.endsWith(".tmp")).length;
  const left = await temporaryFiles();
  await removeLeftovers(userData);
  expect(await temporaryFiles()).toBe(0);

  const options = { secretStore: accountStore(Buffer.from(KEY, "hex")), userData };
  const { peers } = await createSecurePeerStore(options).load();
  // The epoch may be higher than confirmed, since a write can reach the disk before its line is
  // printed. Without peers it counts as 0.
  expect(peers[0]?.groupEpoch ?? 0).toBeGreaterThanOrEqual(Number(confirmed.get("epoch") ?? 0));
  const key = await createCryptoIdentityStore(options).load();
  if (confirmed.has("key")) expect(Buffer.from(key!).toString("hex")).toBe(confirmed.get("key"));
  const { deviceCredential } = await createDesktopIdentityStore(options).getOrCreate();
  // Without a confirmed identity a newly made one is fine; the call must merely succeed.
  if (confirmed.has("identity")) expect(deviceCredential).toBe(confirmed.get("identity"));
  return left;
}
