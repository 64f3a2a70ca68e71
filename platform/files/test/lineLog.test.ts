import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { limitFiles } from "@vantorel/testing/limitFiles";
import { expect, test } from "vitest";
import { realFileSystem } from "../src/fileSystem.js";
import { LineLog } from "../src/lineLog.js";

test("what has come since the other file was written stays, and a full disk keeps all without rubbish", async () => {
  const folder = await temporaryFolder();
  const log = new LineLog(join(folder.path, "log"));
  const read = async () => (await readFile(log.path, "utf8")).trimEnd();
  log.append("one");
  const { length } = log;
  log.append("two");
  limitFiles(2);
  await expect(log.dropUntil(length)).rejects.toThrow("EFBIG");
  limitFiles("unlimited");
  expect([await readdir(folder.path), await read()]).toEqual([["log"], "\none\ntwo"]);
  await log.dropUntil(length);
  log.append("three");
  expect(await read()).toBe("\ntwo\nthree");
  await log.dropUntil(log.length);
  expect(await read()).toBe("");
  await log.close();
  await folder.remove();
});

test("a log keeps some space of the disk for when that is full, also once its lines are forgotten", async () => {
  const folder = await temporaryFolder();
  const log = new LineLog(join(folder.path, "log"));
  const countKept = async () => (await stat(log.path)).blocks * 512 - log.length;
  for (const line of ["one", "x".repeat(3_000_000), "two"]) {
    log.append(line);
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
        if (name === path) found.push((await readFile(path, "utf8")).trimEnd());
      };
      return file;
    },
  });
  log.append("one");
  const { length } = log;
  await log.sync();
  const dropped = log.dropUntil(length);
  log.append("two");
  await dropped;
  expect([...found, (await readFile(path, "utf8")).trimEnd()]).toEqual(["\none\ntwo", "\ntwo"]);
  await log.close();
  await folder.remove();
});
