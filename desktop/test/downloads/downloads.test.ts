/*
 * Drives Downloads through begin, append, finish and cancel against two real temporary folders,
 * one for the file that the user saves and one for the application's data. The dialog is a stub
 * that answers from the shared variable chosen, so a test steers the next begin by assigning it
 * first. Each test gets new folders and a new Downloads, and afterwards the data folder must be
 * empty again, however the saves ended. The closing tests cover the metadata rules, what the next
 * start removes and the names that the dialog proposes.
 */
import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { safeDownloadName, validDownloadMetadata } from "../../src/downloads/downloadMetadata.js";
import { Downloads } from "../../src/downloads/downloads.js";
import { removeInterruptedDownloads } from "../../src/downloads/interruptedDownloads.js";
import { FakeWindow } from "../support/fakeShell.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let userData: Awaited<ReturnType<typeof temporaryFolder>>;
let chosen: string | null;
let downloads: Downloads;
beforeEach(async () => {
  [folder, userData] = await Promise.all([temporaryFolder(), temporaryFolder()]);
  chosen = "note.txt";
  // saving is a const declared further down. That works because this hook runs after the whole
  // module has been evaluated.
  downloads = saving();
});
afterEach(async () => {
  // Cancelling comes before the check: a save that a test left open can still have its record in
  // the data folder.
  await downloads.cancelAll();
  expect(await readdir(userData.path)).toEqual([]);
  await Promise.all([folder.remove(), userData.remove()]);
});

const saving = (mark?: () => Promise<void>) => {
  // A null in chosen passes through the && and becomes the dialog's answer, which is how a test
  // cancels the dialog.
  const dialogs = { save: async () => chosen && join(folder.path, chosen) };
  return new Downloads({ dialogs, userData: userData.path }, mark);
};

const window = new FakeWindow({ bounds: { width: 1, height: 1 } });
const other = new FakeWindow({ bounds: { width: 1, height: 1 } });
const bytes = Buffer.from("What was saved");
const sha256 = (data: Uint8Array) => createHash("sha256").update(data).digest("hex").toUpperCase();
/**
 * Length and digest are computed from the data given here, so a test makes a save fail by
 * appending something else, or nothing.
 */
async function begin(data: Uint8Array = bytes): Promise<string> {
  const metadata = { name: "note.txt", byteLength: data.length, sha256: sha256(data) };
  const begun = await downloads.begin(window, metadata);
  return begun.canceled ? "canceled" : begun.id;
}
const files = () => readdir(folder.path);

test("a file gets its name, over an older one, only when it is whole", async () => {
  await writeFile(join(folder.path, "note.txt"), "older");
  const id = await begin();
  // The third argument counts chunks, not bytes: 5 bytes go in as chunk 0 and the other 9 as chunk
  // 1.
  await downloads.append(window, id, 0, bytes.subarray(0, 5));
  await downloads.append(window, id, 1, bytes.subarray(5));
  expect(await files()).toEqual([`.note.txt.${id}.vantorel-download`, "note.txt"]);
  expect(await readFile(join(folder.path, "note.txt"), "utf8")).toBe("older");
  expect(await downloads.finish(window, id)).toEqual({ saved: true });
  expect(await files()).toEqual(["note.txt"]);
  expect(await readFile(join(folder.path, "note.txt"))).toEqual(bytes);
});

test("an empty file, and one whose name is as long as a name may be", async () => {
  // In UTF-8 an ü takes two bytes, so the name has 2 × 125 + 4 = 254. Where names end at 255
  // bytes, the temporary name can't hold it whole with the id and the ending added.
  chosen = `${"ü".repeat(125)}.txt`;
  expect(await downloads.finish(window, await begin(new Uint8Array()))).toEqual({ saved: true });
  expect(await files()).toEqual([chosen]);
});

test("a failed save leaves the older file and nothing else", async () => {
  await writeFile(join(folder.path, "note.txt"), "older");
  const short = await begin();
  await expect(downloads.finish(window, short)).rejects.toThrow("download_integrity_failed");
  const wrong = await begin();
  // Cut to 14 bytes this reads "What was chanc", as long as what was promised, so the length fits
  // and the digest alone gives it away.
  await downloads.append(window, wrong, 0, Buffer.from("What was chanced").subarray(0, bytes.length));
  await expect(downloads.finish(window, wrong)).rejects.toThrow("download_integrity_failed");
  expect(await files()).toEqual(["note.txt"]);

  chosen = "missing/note.txt";
  await expect(begin()).rejects.toThrow("ENOENT");
  await mkdir(join(folder.path, "taken", "full"), { recursive: true });
  chosen = "taken"; // a folder can't be replaced
  await expect(downloads.finish(window, await begin(new Uint8Array()))).rejects.toThrow();
  chosen = "note.txt";
  // From here on afterEach cancels the new Downloads alone. The one replaced has nothing open,
  // since each of its saves has already failed.
  downloads = saving(async () => {
    throw new Error("no mark");
  });
  await expect(downloads.finish(window, await begin(new Uint8Array()))).rejects.toThrow("no mark");
  expect(await files()).toEqual(["note.txt", "taken"]);
  expect(await readFile(join(folder.path, "note.txt"), "utf8")).toBe("older");
});

test("chunks come one after the other, from the window that began, and never too many", async () => {
  const id = await begin();
  const append = (index: unknown, data: unknown, sender = window) =>
    downloads.append(sender, id, index, data);
  const refused = (call: Promise<unknown>) => expect(call).rejects.toThrow("invalid_download_chunk");
  await refused(append(1, bytes));
  await refused(append(0, [...bytes]));
  await refused(append(0, bytes, other));
  // Not awaited, so that the repeated chunk 0 comes while the first is still being written.
  const first = append(0, bytes.subarray(0, 7));
  await refused(append(0, bytes.subarray(0, 7))); // would be counted twice, but written once
  await first;
  await expect(downloads.finish(other, id)).rejects.toThrow("invalid_download_session");
  // Another window's cancel answers false instead of throwing, and the save goes on: the next
  // append still succeeds.
  expect(await downloads.cancel(other, id)).toBe(false);
  await append(1, bytes.subarray(7));
  // All 14 bytes have arrived (7 + 7), so one more chunk exceeds the promise. Unlike the refusals
  // above, this one ends the save: its file is gone and finish no longer knows the id.
  await refused(append(2, bytes));
  expect(await files()).toEqual([]);
  await expect(downloads.finish(window, id)).rejects.toThrow("invalid_download_session");
});

test("a cancelled dialog begins nothing; quitting ends what runs", async () => {
  await begin();
  await begin();
  expect(downloads.count).toBe(2);
  await downloads.cancelAll();
  chosen = null;
  expect(await downloads.begin(window, { name: "a", byteLength: 0, sha256: sha256(bytes) })).toEqual({
    canceled: true,
  });
  expect([downloads.count, await files()]).toEqual([0, []]);
});

test("quitting waits for a file that is on its way to a slow disk", async () => {
  downloads = saving(() => setTimeout(50));
  const finished = downloads.finish(window, await begin(new Uint8Array()));
  expect(downloads.count).toBe(1);
  await downloads.cancelAll();
  // The folder is read before finished is awaited, so it's cancelAll that must have waited for the
  // file.
  expect([await files(), await finished]).toEqual([["note.txt"], { saved: true }]);
});

test("what a killed application was saving is gone after the next start, and nothing else", async () => {
  // Neither finished nor cancelled: this is what a killed application leaves behind.
  await downloads.append(window, await begin(), 0, bytes.subarray(0, 5));
  await writeFile(join(folder.path, "other.txt"), "");
  // This record names an ordinary file, not a temporary one. The record has to go, and the file it
  // names has to stay.
  await writeFile(join(userData.path, "unfinished-download-cut"), join(folder.path, "other.txt"));
  await removeInterruptedDownloads(userData.path);
  expect(await files()).toEqual(["other.txt"]);
  expect(await readdir(userData.path)).toEqual([]);
});

test("metadata that breaks a rule is refused before anybody is asked", async () => {
  const valid = { name: "a".repeat(255), byteLength: 0, sha256: sha256(bytes) };
  expect(validDownloadMetadata(valid)).toBe(true);
  // Each change breaks one rule of otherwise valid metadata. The two digests are one digit short,
  // and of full length with a g that isn't hexadecimal.
  for (const change of [
    { name: "" },
    { name: "a".repeat(256) },
    { byteLength: -1 },
    { byteLength: 0.5 },
    { sha256: valid.sha256.slice(1) },
    { sha256: `${valid.sha256.slice(1)}g` },
  ])
    await expect(downloads.begin(window, { ...valid, ...change })).rejects.toThrow(
      "invalid_download_metadata",
    );
});

test.each([
  ["con.txt", "_con.txt"],
  ["console.txt", "console.txt"],
  ["..", "Vantorel file"],
  ["../../etc/passwd", "passwd"],
  [`${"議".repeat(200)}.pdf`, `${"議".repeat(83)}.pdf`],
  ["a:b?.pdf", "a_b_.pdf"],
  ["\u0001\u0002", "Vantorel file"],
  ["holiday\u202egnp.exe", "holidaygnp.exe"],
  [5, "Vantorel file"],
])("the dialog proposes for %s the name %s", (name, safe) => {
  expect(safeDownloadName(name)).toBe(safe);
});
