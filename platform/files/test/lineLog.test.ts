/*
 * Checks an append-only log of JSON lines on real files: lines are appended, the front is dropped
 * up to a length noted earlier, and what remains is read back from the disk rather than asked of
 * the log. A limit on file sizes plays the full disk, a splice of two file states the power cut,
 * and a wrapped file system watches the moment of closing.
 */
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { limitFiles } from "@vantorel/testing/limitFiles";
import { expect, test } from "vitest";
import { realFileSystem } from "../src/fileSystem.js";
import { LineLog, readLines } from "../src/lineLog.js";

const readTexts = async (path: string): Promise<string[]> =>
  readLines(await readFile(path, "utf8")).map((line) => JSON.parse(line).text);

test("what has come since the other file was written stays, and a full disk keeps all without rubbish", async () => {
  const folder = await temporaryFolder();
  const log = new LineLog(join(folder.path, "log"));
  const read = () => readTexts(log.path);
  log.append({ text: "one" });
  // Taken between the two lines, so dropping up to here forgets "one" and must keep "two".
  const { length } = log;
  log.append({ text: "two" });
  limitFiles(2);
  await expect(log.dropUntil(length)).rejects.toThrow("EFBIG");
  limitFiles("unlimited");
  // The failed drop has lost neither line, and no half-written second file lies beside the log.
  expect([await readdir(folder.path), await read()]).toEqual([["log"], ["one", "two"]]);
  await log.dropUntil(length);
  log.append({ text: "three" });
  expect(await read()).toEqual(["two", "three"]);
  await log.dropUntil(log.length);
  expect(await read()).toEqual([]);
  log.append({ text: "four".repeat(100) });
  limitFiles(50); // some disks need space also where something is already
  await log.dropUntil(log.length);
  limitFiles("unlimited");
  // With 80 characters it is shorter than the 400 dropped before, of which nothing may turn up
  // behind it.
  log.append({ text: "five".repeat(20) });
  expect(await read()).toEqual(["five".repeat(20)]);
  await log.close();
  await folder.remove();
});

test("a line counts only whole: a power cut may leave a part of it where an earlier one was", async () => {
  const folder = await temporaryFolder();
  const log = new LineLog(join(folder.path, "log"));
  // Both texts have 400 characters, so the later line can cover the earlier one, and a torn write
  // joins the start of one to the end of the other.
  const [earlier, later] = [{ text: "Milk".repeat(100) }, { text: "Eggs".repeat(100) }];
  log.append(earlier);
  const before = await readFile(log.path, "utf8");
  await log.dropUntil(log.length);
  log.append(later);
  const after = await readFile(log.path, "utf8");
  expect(readLines(after)).toEqual([JSON.stringify(later)]);
  expect(readLines(after.slice(0, 200) + before.slice(200))).toEqual([]);
  const formerLine = JSON.stringify(earlier);
  expect(readLines(`\n${formerLine}`), "as earlier versions wrote it").toEqual([formerLine]);
  expect(JSON.parse(after.split("\n")[1]!), "as earlier versions read it").toMatchObject(later);
  await log.close();
  await folder.remove();
});

test("a log keeps some space of the disk for when that is full, also once its lines are forgotten", async () => {
  const folder = await temporaryFolder();
  const log = new LineLog(join(folder.path, "log"));
  // `blocks` counts units of 512 bytes that the disk has really set aside; what exceeds the log's
  // length is the reserve.
  const countKept = async () => (await stat(log.path)).blocks * 512 - log.length;
  // The long line is far bigger than the reserve asked for, so one laid out only at the start
  // wouldn't pass.
  for (const text of ["one", "x".repeat(3_000_000), "two"]) {
    log.append({ text });
    expect(await countKept()).toBeGreaterThan(250_000);
  }
  await log.dropUntil(log.length);
  expect(await countKept()).toBeGreaterThan(250_000);
  await log.close();
  await folder.remove();
});

test("the file isn't replaced as long as it is open, which Windows refuses", async () => {
  const folder = await temporaryFolder();
  const path = join(folder.path, "log");
  const found: string[] = [];
  const log = new LineLog(path, {
    ...realFileSystem,
    async open(name, flags, mode) {
      const file = await realFileSystem.open(name, flags, mode);
      const close = file.close.bind(file);
      file.close = async () => {
        await close();
        // Had the file been replaced while open, this would already read "two" alone.
        if (name === path) found.push((await readTexts(path)).join());
      };
      return file;
    },
  });
  log.append({ text: "one" });
  const { length } = log;
  await log.sync();
  // Not awaited yet, so that "two" arrives while the drop is under way and has to survive it.
  const dropped = log.dropUntil(length);
  log.append({ text: "two" });
  await dropped;
  expect([...found, (await readTexts(path)).join()]).toEqual(["one,two", "two"]);
  await log.close();
  await folder.remove();
});
