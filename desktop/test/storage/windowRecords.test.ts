/*
 * Tests the records that windows leave for the next start: a file with the whole state, and a log
 * beside it with the changes since. `keep` puts a change into the log at once, `flush` waits until
 * the file is written anew, and a new instance reads the file and applies the log to it.
 * `readAfterKill` does that while the first instance is still at work, and so shows what a kill
 * would leave. Failures come from a watched file system with a step that can be made to fail, and
 * from a limit on file size.
 */
import { readFileSync } from "node:fs";
import { appendFile, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type FileSystem, realFileSystem } from "@vantorel/files";
import type { StoredRecords } from "@vantorel/renderer/bridge/desktopBridge";
import { temporaryFolder } from "@vantorel/testing";
import { limitFiles } from "@vantorel/testing/limitFiles";
import { watchFileSystem } from "@vantorel/testing/watchedFileSystem";
import { afterEach, beforeEach, expect, test } from "vitest";
import { WindowRecords } from "../../src/storage/windowRecords.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let file: string;
let log: string;
beforeEach(async () => {
  folder = await temporaryFolder();
  file = join(folder.path, "window-storage.v1.json");
  log = `${file}.changes`;
});
afterEach(() => folder.remove());

/** What the next process finds when this one is killed now. */
const readAfterKill = () => new WindowRecords(folder.path).read();

/** Records of which the file has the first state, `{ a: "1", b: "1" }`. */
async function openRecords(fileSystem?: FileSystem) {
  const records = new WindowRecords(folder.path, fileSystem);
  // `isWhole` makes the values replace everything kept before, where other changes are merged by
  // key.
  records.keep({ storedAt: 1, values: { a: "1", b: "1" }, isWhole: true });
  await records.flush();
  return records;
}

test("what windows stored last is there after a restart, removals included", async () => {
  const records = await openRecords();
  // Null removes a key: `b` disappears from what is read instead of staying as null.
  records.keep({ storedAt: 3, values: { a: "new", b: null } });
  expect(records.read()).toEqual({ storedAt: 3, values: { a: "new" } });
  await records.flush();
  // The removed key, not just its value, must be gone from the text of both files once they are
  // flushed.
  expect(readFileSync(file, "utf8") + readFileSync(log, "utf8"), "what was removed").not.toContain('"b"');
  const next = new WindowRecords(folder.path);
  expect(next.read()).toEqual({ storedAt: 3, values: { a: "new" } });
  // `a` isn't named here and still goes, because the values are the whole state. An empty string
  // is a value, not a removal.
  next.keep({ storedAt: 4, values: { c: "" }, isWhole: true });
  expect(readAfterKill()).toEqual({ storedAt: 4, values: { c: "" } });
  next.keep({ storedAt: 5, values: { c: null } });
  await next.flush();
  expect(JSON.parse(readFileSync(file, "utf8")).values, "when nothing is left").toEqual({});
});

test("each change outlives the process at once, also at any step of writing the file anew", async () => {
  const kept: StoredRecords[] = [];
  const found: StoredRecords[] = [];
  const change = () => {
    const storedAt = records.storedAt + 1;
    // Each change adds a key of its own, beginning with `at 2`, so a single lost one would show.
    // Nothing is awaited between keeping it and reading it back, so no later write can help.
    records.keep({ storedAt, values: { [`at ${storedAt}`]: "", a: null } });
    kept.push(records.read());
    found.push(readAfterKill());
  };
  const changeAround =
    <Args extends unknown[], Result>(step: (...args: Args) => Promise<Result>) =>
    async (...args: Args) => {
      // Moves the change out of the call that starts the step, so that it falls between the steps
      // of writing.
      await Promise.resolve();
      if (isWatched) change();
      const result = await step(...args);
      if (isWatched) change();
      // A change in the middle of writing can call for yet another write, so changes stop at 20 to
      // let `flush` come to an end.
      isWatched &&= kept.length < 20;
      return result;
    };
  // Must be false while the records are opened: the wrapped steps run already then, and `change`
  // would use `records` before it is assigned.
  let isWatched = false;
  const { open, rm } = realFileSystem;
  const records = await openRecords({ ...realFileSystem, open: changeAround(open), rm: changeAround(rm) });
  change();
  isWatched = true;
  await records.flush();
  expect(kept.length).toBeGreaterThan(10);
  // Compares what was kept with what a kill would have left, for each moment in turn.
  expect(found).toEqual(kept);
  expect(readAfterKill()).toEqual(records.read());
});

test("each change is synced; one that can't be is written with all others next time", async () => {
  const { fileSystem, steps, failing } = watchFileSystem();
  const records = await openRecords(fileSystem);
  // Drops the steps of opening, so that the next ones belong to the change alone.
  steps.length = 0;
  records.keep({ storedAt: 2, values: { a: "2" } });
  await expect.poll(() => steps).toEqual(["open", "sync"]);
  failing.step = "sync";
  records.keep({ storedAt: 3, values: { a: "3" } });
  // Two steps come from the change before, so four more are awaited with syncing still broken,
  // before it works again.
  await expect.poll(() => steps.length).toBe(6);
  failing.step = undefined;
  records.keep({ storedAt: 4, values: { b: "4" } });
  // The file must get both values: "3", whose sync failed, and "4", which came later and names
  // only `b`.
  await expect.poll(() => readFileSync(file, "utf8")).toContain('{"a":"3","b":"4"}');
  await records.flush();
});

test("the log doesn't grow for ever", async () => {
  const records = await openRecords();
  const megabyte = "x".repeat(1024 * 1024);
  // Twelve changes of 1 MiB each replace the same value, so a log that kept them all would reach
  // 12 MiB. It has to shrink below 2 MiB without anyone calling `flush`.
  for (let storedAt = 2; storedAt < 14; storedAt++) records.keep({ storedAt, values: { a: megabyte } });
  await expect.poll(() => readFileSync(log, "utf8").trimEnd().length).toBeLessThan(2 * megabyte.length);
  expect(readAfterKill()).toEqual(records.read());
  await records.flush();
});

test("a disk without a place for the file isn't asked for one again at each change, and each is synced", async () => {
  const { fileSystem, steps, failing } = watchFileSystem();
  const records = await openRecords(fileSystem);
  // This fails writing the file; lines still get into the log.
  failing.step = "write";
  // 5 MiB in one change is enough to have the file written anew, which fails here.
  records.keep({ storedAt: 2, values: { a: "x".repeat(5 * 1024 * 1024) } });
  await expect.poll(() => steps.at(-1)).toBe("sync");
  steps.length = 0;
  for (let count = 1; count <= 3; count++) {
    records.keep({ storedAt: 2 + count, values: { b: `${count}` } });
    // One sync for each change and nothing else: an `open` among the steps would mean another
    // attempt at the file.
    await expect.poll(() => steps).toEqual(Array(count).fill("sync"));
  }
  failing.step = undefined;
  await records.flush();
});

test("a change counts after a torn one, but not after a missing one: it could build upon that", async () => {
  const records = await openRecords();
  records.keep({ storedAt: 2, values: { a: "2" } });
  // Half a line, as a process leaves it when it is killed while writing.
  await appendFile(log, '\n{"storedAt":3,"val');
  const next = new WindowRecords(folder.path);
  expect(next.read()).toEqual({ storedAt: 2, values: { a: "2", b: "1" } });
  // The next change lands behind the torn line and must be readable there.
  next.keep({ storedAt: 4, values: { a: "4" } });
  expect(readAfterKill()).toEqual(next.read());
  // `count` numbers the changes. 5 leaves a gap after those in the log, so the line is passed over
  // although it is complete and newer.
  await appendFile(log, '\n{"storedAt":6,"values":{"a":"6"},"count":5}');
  expect(readAfterKill()).toEqual(next.read());
  await next.flush();
});

test("a disk that takes nothing more loses nothing that it has, and gets all once it has room", async () => {
  const { fileSystem, failing } = watchFileSystem();
  const records = await openRecords(fileSystem);
  failing.step = "write";
  records.keep({ storedAt: 2, values: { a: "2" } });
  await records.flush();
  expect(readAfterKill()).toEqual({ storedAt: 2, values: { a: "2", b: "1" } });
  // Nor is there room for another line.
  limitFiles(readFileSync(log, "utf8").trimEnd().length);
  records.keep({ storedAt: 3, values: { a: "3" } });
  expect(await records.isStored()).toBe(false);
  await records.flush();
  limitFiles("unlimited");
  // The failed attempts have damaged neither the file nor the lines that were in the log.
  expect(readAfterKill()).toEqual({ storedAt: 2, values: { a: "2", b: "1" } });
  records.keep({ storedAt: 4, values: { b: "4" } });
  expect(await records.isStored()).toBe(true);
  // The change names only `b`, yet `a` is "3": what couldn't be stored before is written along
  // with it.
  expect(readAfterKill()).toEqual({ storedAt: 4, values: { a: "3", b: "4" } });
  await records.flush();
  failing.step = undefined;
  // Keeping the same change again, now that the file can be written, must not alter the result.
  records.keep({ storedAt: 4, values: { b: "4" } });
  await records.flush();
  expect(readAfterKill()).toEqual({ storedAt: 4, values: { a: "3", b: "4" } });
});

test("what the version before had stored when it was killed is there, and no log takes the file back", async () => {
  await writeFile(file, '{"storedAt":5,"values":{"a":"5","b":"1"},"count":2}');
  await writeFile(
    log,
    '{"storedAt":4,"values":{"a":"4"},"count":1}\n{"storedAt":6,"values":{"b":"6"},"count":3}',
  );
  // The file stands at count 2, so the line with count 1 is already in it and its `a` of "4" is
  // skipped. Count 3 follows on and sets `b` to "6".
  expect(readAfterKill()).toEqual({ storedAt: 6, values: { a: "5", b: "6" } });
});

test("where the disk can't read the log, the file has what is kept, and windows hear of that", async () => {
  // A folder in the log's place makes reading and writing it fail.
  await mkdir(log);
  const records = await openRecords();
  records.keep({ storedAt: 2, values: { a: "2" } });
  // True here means stored in the file, as there is no log that could hold the change.
  expect(await records.isStored()).toBe(true);
  expect(JSON.parse(readFileSync(file, "utf8"))).toMatchObject(records.read());
});

test("what is no record is refused, and a damaged file counts as none", async () => {
  await writeFile(file, '{"storedAt":1,"values":{"a":5}}');
  const records = new WindowRecords(folder.path);
  // The number in `values` spoils the whole file, so the records start empty, with 0 as their
  // time.
  expect(records.read()).toEqual({ storedAt: 0, values: {} });
  for (const changes of [
    null,
    { storedAt: 1 },
    { storedAt: -1, values: {} },
    { storedAt: 1, values: { a: 1 } },
  ])
    expect(() => records.keep(changes)).toThrow("Invalid stored records.");
  await records.flush();
  // Refused changes leave nothing to write, so even the damaged file keeps its text after `flush`.
  expect(readFileSync(file, "utf8")).toContain("5");
});
