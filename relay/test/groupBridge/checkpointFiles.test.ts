/*
 * Checks that a checkpoint survives a kill or a failure at each watched step, and that it isn't
 * written more often than needed. `write` and `rename` derive later checkpoints from `first` that
 * can be told apart by their number. `live` sends such changes through a watched memory disk and
 * keeps, after each step, a copy of disk and log with the checkpoints that a restart may find. The
 * first test reopens these copies; the others look at when the file is written and how far a
 * damaged log is read.
 */
import type { FileSystem } from "@vantorel/files";
import { renameGroupControlMember } from "@vantorel/protocol/group";
import { expect, test } from "vitest";
import { MemoryDisk } from "../../../testing/test/people/memoryDisk.js";
import type { GroupSyncCheckpoint } from "../../src/groupBridge/checkpoint.js";
import { describeChange } from "../../src/groupBridge/checkpointChanges.js";
import { CheckpointFiles } from "../../src/groupBridge/checkpointFiles.js";
import { createRoomGroup } from "../../src/groupBridge/newGroup.js";
import type { GroupLog } from "../../src/model/group.js";
import { createRoom } from "../../src/rooms/createRoom.js";

const PATH = "/group/group-sync-v1.json";

const member = { deviceId: "pc", deviceKind: "desktop" as const, deviceName: "Computer", pairedAt: 1000 };
const group = { schemaVersion: 1 as const, groupId: "g", revision: 1, members: [member] };
const first = createRoomGroup(
  { ...createRoom("123456", [], 1000), group },
  { deviceId: "pc", fingerprintBase64: `A${"A".repeat(20)}A==` },
  [],
);

type Change = (checkpoint: GroupSyncCheckpoint, count: number) => GroupSyncCheckpoint;
/**
 * The count becomes both this device's clock and the document's version, so `write(first, 10)` is
 * recognised as version 10, while the control part stays as it was.
 */
const write: Change = ({ state, ...checkpoint }, count) => ({
  ...checkpoint,
  state: {
    ...state,
    document: { ...state.document, clock: { ...state.document.clock, pc: count }, documentVersion: count },
  },
});
/**
 * Changes the control part on top of the document: a count of 13 gives version 13 and the name
 * "Computer 13".
 */
const rename: Change = (checkpoint, count) => {
  const { state, ...others } = write(checkpoint, count);
  const [pc] = state.control.members;
  const control = renameGroupControlMember(state.control, pc!, pc!, `Computer ${count}`, `rename-${count}`);
  return { ...others, state: { ...state, control } };
};

const describe = ({ state }: GroupSyncCheckpoint): string =>
  `${state.document.documentVersion} ${state.control.members[0]!.deviceName}`;

/** Reports each moment at which the process may be killed: after each step, and with half of a text written. */
function watchSteps({ fileSystem }: MemoryDisk, onStep: () => void): FileSystem {
  // Reports after the step is done, so when `onStep` throws, the caller sees a failure although
  // the disk has already changed.
  const watch =
    <Values extends unknown[], Result>(step: (...values: Values) => Promise<Result>) =>
    async (...values: Values): Promise<Result> => {
      const result = await step(...values);
      onStep();
      return result;
    };
  return {
    ...fileSystem,
    rename: watch(fileSystem.rename),
    rm: watch(fileSystem.rm),
    async open(path, flags) {
      const file = await fileSystem.open(path, flags);
      return { ...file, writeFile: watch(file.writeFile), sync: watch(file.sync) } as never;
    },
  };
}

/** A room's log that has these changes. */
const createLog = (changes: readonly string[] = []) => ({
  changes,
  // Replaces the array instead of pushing, because a copy of the log made for an earlier kill
  // still holds the old one.
  add(change: string) {
    this.changes = [...this.changes, change];
  },
  forget(count: number) {
    this.changes = this.changes.slice(count);
  },
  async whenSafe() {},
  async settle() {},
});

/** Stores one change after another, while the checkpoint itself is written now and then; `failing` counts the steps. */
async function live(failing = 0) {
  const disk = new MemoryDisk();
  const kills: { disk: MemoryDisk; log: GroupLog; possible: GroupSyncCheckpoint[] }[] = [];
  const log = createLog();
  let stored = first;
  // A change that failed may be there all the same: nobody has heard of it.
  let possible = [first];
  const fileSystem = watchSteps(disk, () => {
    kills.push({ disk: disk.kill(), log: createLog(log.changes), possible });
    // The step is recorded before it fails, so the first one has the number 1, and a `failing` of
    // 0 lets all of them pass.
    if (kills.length === failing) throw Object.assign(new Error("no space"), { code: "ENOSPC" });
  });
  await new CheckpointFiles(PATH, disk.fileSystem).write(first);
  const files = new CheckpointFiles(PATH, fileSystem, log);
  await files.read();
  const changes = [write, write, write, rename, write, write, write, write];
  for (const [at, change] of changes.entries()) {
    const asked = change(stored, at + 10);
    // Until the answer comes, old and new are both allowed. Success at 10 leaves only 10; if 11
    // then fails, 10 and 11 stay allowed while 12 is built on 10.
    possible = [...possible, asked];
    // Starts before the changes 12 and 15 and isn't awaited, so that its steps can mix with
    // theirs. Its own failure is dropped, since the failing step may hit it as well.
    if (at % 3 === 2) files.catchUp().catch(() => {});
    await files.follow(asked).then(
      () => {
        stored = asked;
        possible = [asked];
      },
      () => {},
    );
  }
  await files.close();
  return kills;
}

test("killed at any moment, the next process finds the newest change that was stored, or the one under way", async () => {
  const kills = await live();
  // The run without a failure tells how many steps there are; each number then gets a run in which
  // that step fails, and every run is tried with a kill after each of its steps.
  for (let failing = 0; failing <= kills.length; failing++)
    for (const [step, { disk, log, possible }] of (await live(failing)).entries()) {
      const files = new CheckpointFiles(PATH, disk.fileSystem, log);
      const found = await files.read();
      const where = `killed after step ${step + 1}, when step ${failing} had failed`;
      expect(possible.map(describe), where).toContain(describe(found as GroupSyncCheckpoint));
      await files.removeLeftovers();
      await files.close();
      // After closing, the file alone must hold what was pieced together from file and log.
      expect(JSON.parse((await disk.fileSystem.readFile(PATH)).toString()), where).toEqual(found);
    }
});

test("a change of the document isn't written whole until there is a pause; in the end only the checkpoint is left", async () => {
  const { fileSystem } = new MemoryDisk();
  const files = new CheckpointFiles(PATH, fileSystem, createLog());
  await files.follow(first);
  const whole = await fileSystem.readFile(PATH);
  await files.follow(write(first, 10));
  expect(await fileSystem.readFile(PATH)).toEqual(whole);
  const renamed = rename(first, 11);
  // A change of the control part, unlike the one of the document before it, reaches the file at
  // once.
  await files.follow(renamed);
  expect(JSON.parse((await fileSystem.readFile(PATH)).toString())).toEqual(renamed);
  const last = write(renamed, 12);
  await files.follow(last);
  await files.close();
  expect(JSON.parse((await fileSystem.readFile(PATH)).toString())).toEqual(last);
  expect(await fileSystem.readdir("/group")).toEqual(["group-sync-v1.json"]);
});

test("whoever goes on typing while a slow disk is busy doesn't have the checkpoint written for each letter", async () => {
  const log = createLog();
  const files = new CheckpointFiles(PATH, new MemoryDisk().fileSystem, log);
  await files.write(first);
  let writes = 0;
  // Replaced after the first write, so only later ones count. As each settling leaves a letter
  // behind, going on until the log is empty would never end.
  log.settle = async () => {
    writes++;
    log.add("a letter");
  };
  log.add("a letter");
  await Promise.all([files.catchUp(), files.catchUp(), files.catchUp()]);
  expect(writes).toBe(1);
  await files.catchUp();
  expect(writes).toBe(2);
});

test("of what the log tells, all before a change that makes no sense is taken in, and the room hears of the gap once", async () => {
  const { fileSystem } = new MemoryDisk();
  await new CheckpointFiles(PATH, fileSystem).write(first);
  // With no rename the stored checkpoint stays `first`, so all three cases start from the same
  // file.
  const fullDisk = { ...fileSystem, rename: () => Promise.reject(new Error("full")) };
  const [ten, eleven, twelve] = [write(first, 10), write(first, 11), write(first, 12)];
  const tell = (before: GroupSyncCheckpoint, after: GroupSyncCheckpoint) => describeChange(before, after)!;
  const changes = [tell(first, ten), tell(ten, eleven), tell(eleven, twelve)];
  const senseless = tell(eleven, write(first, -12));
  // Reading stops at the damaged entry: with the second one broken the result is 10, though the
  // third is well-formed.
  for (const [log, expected, gaps] of [
    [changes, twelve, 0],
    [changes.with(2, senseless), eleven, 1],
    [changes.with(1, "{"), ten, 1],
  ] as const) {
    let heard = 0;
    const files = new CheckpointFiles(PATH, fullDisk, createLog(log), () => heard++);
    expect(await files.read()).toEqual(expected);
    // It offers the group what that lacks, which would fail and make it hear of the gap without end.
    await expect(files.write(expected)).rejects.toThrow("full");
    expect(heard).toBe(gaps);
  }
});
