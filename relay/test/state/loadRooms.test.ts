/*
 * Covers the way from the files on the disk to rooms in memory: older formats, logs, damaged parts
 * and files that are refused. Most tests write a state file by hand, load it with `loadRooms` or
 * through a whole test relay, and then look at both the rooms and what is left in the folder. A
 * file as a whole is either accepted or refused, and set aside when the caller asks for that.
 * Single bad values inside an accepted room are dropped instead.
 */
import { copyFile, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type FileSystem, formerLogPath, realFileSystem } from "@vantorel/files";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { historyEntry, liveDocument } from "../../../packages/protocol/test/document/samples.js";
import { note } from "../../../packages/protocol/test/note/samples.js";
import { hashDeviceCredential } from "../../src/model/credentials.js";
import { ChangeLog } from "../../src/state/changeLog.js";
import { openPersistence } from "../../src/state/persistence.js";
import { loadRooms } from "../../src/state/stateFile.js";
import { createTestState } from "../support/context.js";

const V1_FILE = join(import.meta.dirname, "fixtures/relay-state-v1.json");
const FILE_WITH_LOG = join(import.meta.dirname, "fixtures/relay-state-with-log.json");
const HASH = `sha256:v1:${"a".repeat(64)}`;

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let stateFile: string;
beforeEach(async () => {
  folder = await temporaryFolder();
  stateFile = join(folder.path, "relay-state.json");
});
afterEach(() => folder.remove());

/**
 * A valid room of which a test replaces just the fields it is about.
 */
const storedRoom = (more: object = {}) => ({
  code: "123456",
  document: liveDocument(),
  lastActiveAt: 5,
  ...more,
});
const store = (...rooms: unknown[]) =>
  writeFile(stateFile, JSON.stringify({ version: 2, pinSchemaVersion: 1, rooms }));
/**
 * Loads through a whole relay, which also rewrites the file. The clock stands at 77, so a time
 * taken from it can be told from a stored one.
 */
const loadRoom = async (more: object) => {
  await store(storedRoom(more));
  return (await createTestState({ stateFile, now: () => 77 })).rooms.get("123456")!;
};

test("a file of the first version opens, is kept as a backup and rewritten without plain credentials", async () => {
  await copyFile(V1_FILE, stateFile);
  const { rooms } = await createTestState({ stateFile, now: () => 0 });
  const room = rooms.get("482913")!;
  expect(room.document).toMatchObject({
    live: { text: "Groceries" },
    pins: [{ id: "pin-1" }],
    version: 1041,
  });
  expect(room.group.members.map(({ deviceName }) => deviceName)).toEqual(["Study", "Phone"]);
  expect(room.autoDeletedNotes.map((entry) => entry.note.text)).toEqual(["Old thoughts"]);
  expect([...room.deletedPinIds]).toEqual(["note-old", "scope-conflict:note-live:1"]);
  expect([...room.revokedDeviceIds]).toEqual(["device-lost"]);
  // Read from the sample itself, so that the test can look for this very text in the rewritten
  // file.
  const credential = JSON.parse(await readFile(V1_FILE, "utf8")).rooms[0].deviceCredentials[0].credential;
  expect(room.deviceCredentials.get("device-desktop")).toBe(hashDeviceCredential(credential));

  const text = await readFile(stateFile, "utf8");
  expect(text).not.toContain(credential);
  const state = JSON.parse(text);
  expect(state).toMatchObject({ version: 2, pinSchemaVersion: 1 });
  // The order counts as well, as the names are joined to one text.
  expect(Object.keys(state.rooms[0]).join()).toBe(
    "code,group,deviceCredentials,document,autoDeletedNotes,consumedHistoryIds,deletedPinIds," +
      "protectedRestoredPins,revokedDeviceIds,lastActiveAt,notedTexts",
  );
  const backup = `${stateFile}.schema-v1.backup`;
  expect(await readFile(backup, "utf8")).toBe(await readFile(V1_FILE, "utf8"));

  // The first backup ever made stays.
  await writeFile(stateFile, '{"version":1,"rooms":[]}');
  // This other file of the first version is opened beside an existing backup, which must keep the
  // content of the older file.
  await loadRooms(stateFile);
  expect(await readFile(backup, "utf8")).toBe(await readFile(V1_FILE, "utf8"));
});

test("what an earlier version had noted for this very text of the file when it was killed is there, and what was noted since", async () => {
  // The sample keeps the state and its changes in one file. They are laid out here as the two
  // files that the earlier version left.
  const { state, changes } = JSON.parse(await readFile(FILE_WITH_LOG, "utf8"));
  await writeFile(stateFile, JSON.stringify(state));
  const log = changes.map((change: unknown) => `\n${JSON.stringify(change)}`).join("");
  // The name of that log is derived from the text of the state file, so a log for another text
  // isn't taken. The last line breaks off in the middle, as after a kill, and must not hinder the
  // lines before it.
  await writeFile(formerLogPath(stateFile, JSON.stringify(state)), `${log}\n{"code":"123`);
  const stored = await loadRooms(stateFile);
  const room = stored.rooms.get("123456")!;
  const { id, text } = room.document.live;
  expect(text).toBe("Oat milk and bread");
  const authors = Array.from(room.textHistory.letters.get(id)!.runs, ({ author }) => author);
  // The text was put together from several pieces, and each must still tell who typed it.
  expect(authors).toEqual(["1:one room", "1:one room", "3:two room"]);
  expect([...room.submissions.keys()]).toEqual(["two", "one"]);

  // On a full disk that file stays for a while.
  const changeLog = new ChangeLog(stateFile, stored);
  room.revokedDeviceIds = new Set(["lost"]);
  // New changes go into the log of the present version while the former one is still there, so
  // loading has to apply both in order.
  changeLog.note(stored.rooms);
  await changeLog.close();
  // Each start tidies up.
  for (let start = 0; start < 2; start++) {
    const loaded = await loadRooms(stateFile);
    expect(loaded.rooms.get("123456")).toEqual(room);
    await openPersistence(stateFile, loaded);
  }
});

/**
 * A file system whose blocked files give their first `readable` bytes and then fail, like a disk
 * with a bad spot. Opening them, and writing to them, works as usual.
 */
const failReading = (isBlocked: (name: string) => boolean, readable = 0): FileSystem => ({
  ...realFileSystem,
  async open(path, flags, mode) {
    const file = await realFileSystem.open(path, flags, mode);
    if (flags !== "r" || !isBlocked(path)) return file;
    let isOver = false;
    const read = async () => {
      if (isOver) throw new Error("EIO");
      isOver = true;
      const buffer = (await file.readFile()).subarray(0, readable);
      return { buffer, bytesRead: buffer.length };
    };
    return Object.assign(file, { read });
  },
});

test("of a log with a part that the disk can't read, what stands before that is taken in, and the file is put aside", async () => {
  await store(storedRoom());
  const stored = await loadRooms(stateFile);
  const room = stored.rooms.get("123456")!;
  const changeLog = new ChangeLog(stateFile, stored);
  // Notes the activities 10 to 14, one line each.
  for (room.lastActiveAt = 10; room.lastActiveAt < 15; room.lastActiveAt++) changeLog.note(stored.rooms);
  await changeLog.close();
  const noted = await readFile(`${stateFile}.changes`);
  // Half of five lines is two and a half, so the lines for 10 and 11 can be read whole and the
  // third can't.
  const files = failReading((path) => path.endsWith(".changes"), noted.toString().trimEnd().length / 2);
  const loaded = await loadRooms(stateFile, false, 42, files);
  expect(loaded.rooms.get("123456")!.lastActiveAt).toBe(11);
  // The real file system can read everything, yet 11 stays. The log is no longer in its place, so
  // the rooms must have been written to the state file before.
  expect((await loadRooms(stateFile)).rooms.get("123456")!.lastActiveAt).toBe(11);
  const [, aside, ...others] = await readdir(folder.path);
  expect(others).toEqual([]);
  expect(aside).toMatch(/^relay-state\.json\.changes\.unsupported-42-[0-9a-f]{8}\.backup$/);
  // The copy put aside is complete, also with the part that couldn't be read.
  expect(await readFile(join(folder.path, aside!))).toEqual(noted);
});

test("an open live note, which the file has twice, is one note again: else everything would be done twice with it", async () => {
  const { document } = await loadRoom({});
  // The very same object, not just an equal one, since JSON has written the note out twice.
  expect(document.active).toBe(document.live);
  const pin = note({ id: "pin" });
  const other = await loadRoom({ document: liveDocument({ active: pin, pins: [pin] }) });
  expect(other.document.active).toEqual(pin);
});

/**
 * The cause is the inner error. The outer message is the same for all of these.
 */
const REFUSED: [name: string, text: string, cause: string][] = [
  ["no JSON", '{"version":2', "JSON"],
  ["no version", '{"rooms":[]}', "Unsupported relay-state schema version: undefined."],
  ["a newer version", '{"version":3,"rooms":[]}', "Unsupported relay-state schema version: 3."],
  ["no rooms", '{"version":1}', "Relay-state rooms are missing or malformed."],
  ["newer pins", '{"version":2,"pinSchemaVersion":2,"rooms":[]}', "Unsupported Pin schema version: 2."],
  [
    "a bad room",
    '{"version":1,"rooms":[{"code":"12345"}]}',
    "Relay-state contains an invalid room or Pin document.",
  ],
];
test.each(REFUSED)("a file with %s is refused, or set aside where that is wanted", async (_, text, cause) => {
  await writeFile(stateFile, text);
  const failure = await loadRooms(stateFile).catch((error) => error);
  expect(failure.message).toBe(
    "Vantorel refused to start with unreadable or unsupported persisted relay state.",
  );
  expect(failure.cause.message).toContain(cause);
  // A refusal leaves the file as it was, so nothing is lost by a failed start.
  expect(await readFile(stateFile, "utf8")).toBe(text);

  // With `true` the relay starts with no rooms instead. The 42 is the time, which is part of the
  // new name.
  expect((await loadRooms(stateFile, true, 42)).rooms).toEqual(new Map());
  const [archive, ...others] = await readdir(folder.path);
  expect(others).toEqual([]);
  expect(archive).toMatch(/^relay-state\.json\.unsupported-42-[0-9a-f]{8}\.backup$/);
  expect(await readFile(join(folder.path, archive!), "utf8")).toBe(text);
});

test("a file that can't be read is never set aside, a missing one is no failure", async () => {
  // A folder in place of the file fails at reading. As nothing is known about the content, even
  // the wish to set it aside doesn't help.
  await expect(loadRooms(folder.path, true)).rejects.toThrow("Vantorel refused to start");
  expect((await loadRooms(stateFile)).rooms).toEqual(new Map());
  expect(await readdir(folder.path)).toEqual([]);
});

test("single bad values are dropped, and the room loads", async () => {
  const credential = "c".repeat(40);
  const document = liveDocument({ pins: [note({ id: "saved" })] });
  const room = await loadRoom({
    document,
    group: { schemaVersion: 9 },
    deviceCredentials: [
      null,
      { deviceId: "", credentialHash: HASH },
      { deviceId: "bad", credentialHash: "sha256:v1:x", credential },
      { deviceId: "old", credential },
      { deviceId: "both", credentialHash: HASH, credential },
    ],
    autoDeletedNotes: [
      { id: "x" },
      historyEntry("twice", 3),
      historyEntry("twice", 4),
      ...Array.from({ length: 11 }, (_, index) => historyEntry(`entry-${index}`, 100 + index)),
    ],
    consumedHistoryIds: [1, ...Array.from({ length: 300 }, (_, index) => `h${index}`)],
    deletedPinIds: ["", "x".repeat(129), ...Array.from({ length: 2500 }, (_, index) => `p${index}`)],
    protectedRestoredPins: [
      { pinId: "saved", restoredAtVersion: 3 },
      { pinId: "live", restoredAtVersion: 3 },
      { pinId: "saved", restoredAtVersion: "4" },
    ],
    revokedDeviceIds: "none",
    lastActiveAt: null,
  });
  // A group of an unknown version gives way to an empty one, and the rest of the room is kept.
  expect(room.group).toMatchObject({ revision: 0, members: [] });
  // An entry with a malformed hash is dropped even if a plain credential stands beside it. A plain
  // one alone is hashed, and where both are there the hash counts.
  expect([...room.deviceCredentials]).toEqual([
    ["old", hashDeviceCredential(credential)],
    ["both", HASH],
  ]);
  // Loading has also rewritten the file, with the hash in place of the plain text.
  expect(await readFile(stateFile, "utf8")).not.toContain(credential);
  // Newest first, from 110 down to 101. The ten places are taken before 100 and both entries named
  // "twice", with times 3 and 4, get a turn.
  expect(room.autoDeletedNotes.map((entry) => entry.deletedAt)).toEqual(
    Array.from({ length: 10 }, (_, index) => 110 - index),
  );
  // The number 1 is dropped. Of the 300 names the last 256 stay, so the list begins at 300 - 256 =
  // 44.
  expect([...room.consumedHistoryIds].at(0)).toBe("h44");
  // The empty id and the one of 129 characters go first. Of the other 2500 the oldest 500 fall
  // out.
  expect([room.deletedPinIds.size, [...room.deletedPinIds][0]]).toEqual([2000, "p500"]);
  // "live" is no pin on the board, and the version given as text is ignored, so it doesn't replace
  // the 3.
  expect([...room.protectedRestoredPins]).toEqual([["saved", 3]]);
  // Text in place of a list counts as an empty list, and the missing time becomes the time of
  // loading.
  expect([room.revokedDeviceIds.size, room.lastActiveAt]).toEqual([0, 77]);
});
