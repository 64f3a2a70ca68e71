import { readFileSync } from "node:fs";
import { appendFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { WindowRecords } from "../../src/storage/windowRecords.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
beforeEach(async () => {
  folder = await temporaryFolder();
});
afterEach(() => folder.remove());

test("what windows stored last is there after a restart, removals included", async () => {
  const records = new WindowRecords(folder.path);
  records.keep({ storedAt: 1, values: { a: "old", b: "1" }, isWhole: true });
  records.keep({ storedAt: 3, values: { a: "new", b: null } });
  expect(records.read()).toEqual({ storedAt: 3, values: { a: "new" } });
  await records.flush();
  const next = new WindowRecords(folder.path);
  expect(next.read()).toEqual({ storedAt: 3, values: { a: "new" } });
  next.keep({ storedAt: 4, values: { c: "" }, isWhole: true });
  expect(next.read()).toEqual({ storedAt: 4, values: { c: "" } });
  await next.flush();
});

test("each change outlives the process at once, also while the file is being written", async () => {
  const records = new WindowRecords(folder.path);
  records.keep({ storedAt: 1, values: { a: "1", b: "1" }, isWhole: true });
  const expectKept = (a: string) =>
    expect(new WindowRecords(folder.path).read()).toEqual({ storedAt: Number(a), values: { a } });
  records.keep({ storedAt: 2, values: { a: "2", b: null } });
  expectKept("2");
  const writing = records.flush();
  records.keep({ storedAt: 3, values: { a: "3" } });
  expectKept("3");
  await writing;
  expectKept("3");
  const log = join(folder.path, "window-storage.v1.json.changes");
  await appendFile(log, '\n{"storedAt":4,"val');
  const next = new WindowRecords(folder.path);
  expect(next.read().values).toEqual({ a: "3" });
  next.keep({ storedAt: 5, values: { a: "5" } });
  expectKept("5");
  await Promise.all([records.flush(), next.flush()]);
});

test("a log that was left behind without its end doesn't bring back what the file has newer", async () => {
  const log = join(folder.path, "window-storage.v1.json.changes");
  const records = new WindowRecords(folder.path);
  records.keep({ storedAt: 1, values: { a: "1" }, isWhole: true });
  const left = readFileSync(log);
  records.keep({ storedAt: 2, values: { a: "2" } });
  await records.flush();
  await writeFile(log, left);
  const next = new WindowRecords(folder.path);
  expect(next.read()).toEqual({ storedAt: 2, values: { a: "2" } });
  next.keep({ storedAt: 3, values: { b: "3" } });
  expect(new WindowRecords(folder.path).read().values).toEqual({ a: "2", b: "3" });
  await next.flush();
});

test("what is no record is refused, and a damaged file counts as none", async () => {
  await writeFile(join(folder.path, "window-storage.v1.json"), '{"storedAt":1,"values":{"a":5}}');
  const records = new WindowRecords(folder.path);
  expect(records.read()).toEqual({ storedAt: 0, values: {} });
  for (const changes of [
    null,
    { storedAt: 1 },
    { storedAt: -1, values: {} },
    { storedAt: 1, values: { a: 1 } },
  ])
    expect(() => records.keep(changes)).toThrow("Invalid stored records.");
  expect(readFileSync(join(folder.path, "window-storage.v1.json"), "utf8")).toContain("5");
});
