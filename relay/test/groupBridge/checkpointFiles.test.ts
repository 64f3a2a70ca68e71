import type { FileSystem } from "@vantorel/files";
import { renameGroupControlMember } from "@vantorel/protocol/group";
import { expect, onTestFinished, test, vi } from "vitest";
import { MemoryDisk } from "../../../testing/test/people/memoryDisk.js";
import type { GroupSyncCheckpoint } from "../../src/groupBridge/checkpoint.js";
import { CheckpointFiles } from "../../src/groupBridge/checkpointFiles.js";
import { createRoomCheckpoint } from "../../src/groupBridge/migrateRoom.js";
import { createRoom } from "../../src/rooms/createRoom.js";

const PATH = "/group/group-sync-v1.json";

const member = { deviceId: "pc", deviceKind: "desktop" as const, deviceName: "Computer", pairedAt: 1000 };
const first = createRoomCheckpoint({
  room: {
    ...createRoom("123456", [], 1000),
    group: { schemaVersion: 1, groupId: "g", revision: 1, members: [member] },
  },
  localDeviceId: "pc",
  fingerprints: new Map([["pc", `A${"A".repeat(20)}A==`]]),
  source: null,
});

type Change = (checkpoint: GroupSyncCheckpoint, count: number) => GroupSyncCheckpoint;
const write: Change = ({ state, ...checkpoint }, count) => ({
  ...checkpoint,
  state: {
    ...state,
    document: { ...state.document, clock: { ...state.document.clock, pc: count }, documentVersion: count },
  },
});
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
    append(file, content) {
      const half = content.length >> 1;
      for (const part of [content.subarray(0, half), content.subarray(half)]) {
        fileSystem.append(file, part);
        onStep();
      }
    },
  };
}

/** Stores one change after another, while the checkpoint itself is written now and then; `failing` counts the steps. */
async function live(failing = 0) {
  const disk = new MemoryDisk();
  const kills: { disk: MemoryDisk; withoutPower: MemoryDisk; possible: GroupSyncCheckpoint[] }[] = [];
  let stored = first;
  // A change that failed may be there all the same: nobody has heard of it.
  let possible = [first];
  const fileSystem = watchSteps(disk, () => {
    kills.push({ disk: disk.kill(), withoutPower: disk.cutPower(), possible });
    if (kills.length === failing) throw Object.assign(new Error("no space"), { code: "ENOSPC" });
  });
  await new CheckpointFiles(PATH, disk.fileSystem).write(first);
  const files = new CheckpointFiles(PATH, fileSystem);
  const changes = [write, write, write, rename, write, write, write, write];
  for (const [at, change] of changes.entries()) {
    const asked = change(stored, at + 10);
    possible = [...possible, asked];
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
  for (let failing = 0; failing <= kills.length; failing++)
    for (const [step, { disk, possible }] of (await live(failing)).entries()) {
      const files = new CheckpointFiles(PATH, disk.fileSystem);
      const found = await files.read();
      const where = `killed after step ${step + 1}, when step ${failing} had failed`;
      expect(possible.map(describe), where).toContain(describe(found as GroupSyncCheckpoint));
      await files.removeLeftovers();
      expect(JSON.parse((await disk.fileSystem.readFile(PATH)).toString()), where).toEqual(found);
    }
});

test("after a power cut at any moment a computer knows all that it told others, or has another name", async () => {
  const kills = await live();
  // For so long it was off.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 1e6 });
  onTestFinished(() => void vi.useRealTimers());
  const names = new Set<unknown>();
  for (const [step, { withoutPower, possible }] of kills.entries()) {
    const files = new CheckpointFiles(PATH, withoutPower.fileSystem);
    await files.removeLeftovers();
    const found = (await files.read()) as GroupSyncCheckpoint;
    names.add(found.writer);
    if (!possible.map(describe).includes(describe(found))) expect(found.writer, `step ${step + 1}`).toBe(1);
    // An end in order leaves it its name.
    await files.removeLeftovers();
    expect(await files.read()).toEqual(found);
  }
  expect(names).toContain(1);
});

test("where each start of the machine has an id, that tells a power cut, whatever the clock says", async () => {
  const startId = "/proc/sys/kernel/random/boot_id";
  const disk = new MemoryDisk(undefined, new Map([[startId, Buffer.from("one\n")]]));
  const files = new CheckpointFiles(PATH, disk.fileSystem);
  await files.write(first);
  await files.follow(write(first, 10));
  for (const [id, hours, writer] of [
    ["one", 1, undefined],
    ["other", 0, 1],
  ] as const) {
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + hours * 3_600_000 });
    onTestFinished(() => void vi.useRealTimers());
    const { fileSystem } = disk.kill();
    await (await fileSystem.open(startId, "wx")).writeFile(`${id}\n`);
    expect(await new CheckpointFiles(PATH, fileSystem).read(), id).toEqual({ ...write(first, 10), writer });
    vi.useRealTimers();
  }
  await files.close();
});

test("what was settled while the checkpoint was being written is there after a power cut", async () => {
  const disk = new MemoryDisk();
  const { open } = disk.fileSystem;
  let opening = Promise.resolve();
  const openLater: typeof open = (...values) => opening.then(() => open(...values));
  const files = new CheckpointFiles(PATH, { ...disk.fileSystem, open: openLater });
  await files.write(first);
  await files.follow(write(first, 10));
  let goOn = () => {};
  opening = new Promise((resolve) => {
    goOn = resolve;
  });
  const writing = files.catchUp();
  await new Promise(setImmediate);
  await files.follow(write(first, 11));
  await files.settled();
  goOn();
  await writing;
  const found = await new CheckpointFiles(PATH, disk.cutPower().fileSystem).read();
  expect(describe(found as GroupSyncCheckpoint)).toBe("11 Computer");
  await files.close();
});

test("what a power cut takes from the log is there as long as the room's log has it", async () => {
  const disk = new MemoryDisk();
  const { open } = disk.fileSystem;
  const openSlow: typeof open = async (path, flags) =>
    flags === "a"
      ? Object.assign(await open(path, flags), { sync: () => new Promise(() => {}) })
      : open(path, flags);
  let unsettled: readonly string[] = [];
  const onUnsettled = (changes: readonly string[]) => {
    unsettled = changes;
  };
  const files = new CheckpointFiles(
    PATH,
    { ...disk.fileSystem, open: openSlow },
    { unsettled, onUnsettled, onPowerCut() {} },
  );
  await files.write(first);
  for (const count of [10, 11, 12]) await files.follow(write(first, count));

  for (const [noted, expected] of [
    [unsettled, 12],
    [unsettled.slice(0, 2), 11],
    // The log has the first two all the same.
    [unsettled.slice(2), 0],
  ] as const) {
    const { fileSystem } = disk.cutPower();
    const next = new CheckpointFiles(PATH, fileSystem, { unsettled: noted, onUnsettled, onPowerCut() {} });
    await next.removeLeftovers();
    expect(describe((await next.read()) as GroupSyncCheckpoint)).toBe(`${expected} Computer`);
    expect(unsettled).toEqual([]);
    expect(describe((await new CheckpointFiles(PATH, fileSystem).read()) as GroupSyncCheckpoint)).toBe(
      `${expected} Computer`,
    );
  }
});

test("what the disk can't keep in the log is settled by the checkpoint itself", async () => {
  const disk = new MemoryDisk();
  const { open } = disk.fileSystem;
  const openFailing: typeof open = async (path, flags) => {
    const file = await open(path, flags);
    return flags === "a" ? Object.assign(file, { sync: () => Promise.reject(new Error("EIO")) }) : file;
  };
  const files = new CheckpointFiles(PATH, { ...disk.fileSystem, open: openFailing });
  await files.write(first);
  await files.follow(write(first, 10));
  await files.settled();
  const found = await new CheckpointFiles(PATH, disk.cutPower().fileSystem).read();
  expect(describe(found as GroupSyncCheckpoint)).toBe("10 Computer");
  await files.close();
});

test("a change of the document isn't written whole until there is a pause; in the end only the checkpoint is left", async () => {
  const { fileSystem } = new MemoryDisk();
  const files = new CheckpointFiles(PATH, fileSystem);
  await files.follow(first);
  const whole = await fileSystem.readFile(PATH);
  await files.follow(write(first, 10));
  expect(await fileSystem.readFile(PATH)).toEqual(whole);
  const renamed = rename(first, 11);
  await files.follow(renamed);
  expect(JSON.parse((await fileSystem.readFile(PATH)).toString())).toEqual(renamed);
  const last = write(renamed, 12);
  await files.follow(last);
  await files.close();
  expect(JSON.parse((await fileSystem.readFile(PATH)).toString())).toEqual(last);
  expect(await fileSystem.readdir("/group")).toEqual(["group-sync-v1.json"]);
});
