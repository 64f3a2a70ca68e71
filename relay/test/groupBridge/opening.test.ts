/*
 * Opens a room's group on a simulated desktop and checks what is stored, what is refused and what
 * a later attempt can still do. Each test gets a new desktop with a network of its own, whose
 * relay runs while the group waits for `openGroup` or `start`. The checkpoint is a real file that
 * tests read, damage or remove, whereas the journal and disk failures are set through
 * `desktop.disk`.
 */
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { GroupSyncCheckpoint } from "../../src/groupBridge/checkpoint.js";
import { Desktop } from "./support/desktop.js";
import { Network } from "./support/network.js";

let desktop: Desktop;
beforeEach(async () => {
  desktop = new Desktop(0, new Network());
  await desktop.startRelay();
});
afterEach(() => desktop.stop());

const readCheckpoint = async (): Promise<GroupSyncCheckpoint> =>
  JSON.parse(await readFile(desktop.stateFile, "utf8"));

test("a room becomes a group once, under its own name and with its members as they are", async () => {
  await desktop.pin("Milk");
  const { group } = desktop.room;
  await desktop.openGroup();
  const { localDeviceId, roomCode, state } = await readCheckpoint();
  expect([localDeviceId, roomCode, state.control.groupId]).toEqual(["pc0", "123450", group.groupId]);
  expect(desktop.room.group.members).toEqual(group.members);
  // Alone from the beginning, it has nothing to settle.
  expect(desktop.bridge.isStandalone).toBe(true);

  // Starting again has to take up the stored group and leave its control part as it was, not make
  // another one.
  await desktop.start();
  expect((await readCheckpoint()).state.control).toEqual(state.control);
});

test("a phone without a proven identity holds the group back, and nothing is written", async () => {
  const phone = { deviceId: "phone", deviceKind: "mobile" as const, deviceName: "Phone", pairedAt: 2000 };
  const { group } = desktop.room;
  // Added straight to the room's members, the phone has never gone through a pairing that could
  // prove its identity.
  desktop.room.group = { ...group, members: [...group.members, phone] };
  await expect(desktop.openGroup()).rejects.toThrow(
    "A paired device has no verified encryption identity. Reconnect it before upgrading this group.",
  );
  // Looks for the prefix, so other files whose names begin like the checkpoint's would be noticed
  // too.
  expect((await readdir(dirname(desktop.stateFile))).filter((name) => name.startsWith("group-sync"))).toEqual(
    [],
  );
});

test.each<[string, (checkpoint: GroupSyncCheckpoint) => unknown, string]>([
  [
    "of another room",
    (stored) => ({ ...stored, roomCode: "999999" }),
    "belongs to a different desktop session",
  ],
  [
    "of another device",
    (stored) => ({ ...stored, localDeviceId: "pc9" }),
    "belongs to a different desktop session",
  ],
  ["with a damaged state", (stored) => ({ ...stored, state: {} }), "belongs to a different desktop session"],
  ["that is no JSON", () => undefined, "JSON"],
])("a checkpoint %s is refused and stays as it is", async (_name, damage, message) => {
  await desktop.openGroup();
  // `JSON.stringify(undefined)` gives undefined rather than a text, and then the lone brace is
  // written, which no JSON parser accepts.
  const text = JSON.stringify(damage(await readCheckpoint())) ?? "{";
  await writeFile(desktop.stateFile, text);
  await expect(desktop.start()).rejects.toThrow(message);
  expect(await readFile(desktop.stateFile, "utf8")).toBe(text);
});

test("a journal that knows links to others is never replaced for want of its checkpoint", async () => {
  await desktop.openGroup();
  const profiles = [{}] as never;
  // One entry is enough to make the journal know others, even an empty one.
  desktop.disk.journal = { ...desktop.disk.journal!, profiles };
  await desktop.startRelay();
  await rm(desktop.stateFile);
  await expect(desktop.openGroup()).rejects.toThrow(
    "The secure group journal has no matching public checkpoint.",
  );
  expect(desktop.disk.journal?.profiles).toEqual(profiles);
});

test("a group that could not be opened, or not be started, is there with the next hello", async () => {
  const { network } = desktop;
  const { createMesh } = network;
  let isAway = true;
  network.createMesh = (options) => {
    const mesh = createMesh(options);
    const { start } = mesh;
    return Object.assign(mesh, {
      // Looks at `isAway` at each call, so the same mesh can start once the flag is cleared.
      start: () => (isAway ? Promise.reject(new Error("The mesh is away.")) : start()),
    });
  };
  await desktop.startRelay();
  await desktop.pin("Milk");
  desktop.disk.failure = new Error("The disk is away.");
  await expect(desktop.openGroup()).rejects.toThrow("The disk is away.");
  desktop.disk.failure = undefined;
  await expect(desktop.openGroup()).rejects.toThrow("The mesh is away.");
  // A start that failed leaves nothing shared in the room, so the next attempt can begin anew.
  expect(desktop.room.sharing).toBeUndefined();
  isAway = false;
  await desktop.openGroup();
  expect([network.isOnline("pc0"), desktop.pins]).toEqual([true, ["Milk"]]);
});
