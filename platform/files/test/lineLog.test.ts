import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { limitFiles } from "@vantorel/testing/limitFiles";
import { expect, test } from "vitest";
import { LineLog } from "../src/lineLog.js";

test("what has come since the other file was written stays, and a full disk keeps all without rubbish", async () => {
  const folder = await temporaryFolder();
  const log = new LineLog(join(folder.path, "log"));
  const read = () => readFile(log.path, "utf8");
  log.append("one");
  const { length } = log;
  log.append("two");
  limitFiles(2);
  expect(() => log.dropUntil(length)).toThrow("EFBIG");
  limitFiles("unlimited");
  expect([await readdir(folder.path), await read()]).toEqual([["log"], "\none\ntwo"]);
  log.dropUntil(length);
  log.append("three");
  expect(await read()).toBe("\ntwo\nthree");
  log.dropUntil(log.length);
  expect(await read()).toBe("");
  log.close();
  await folder.remove();
});
