/*
 * Takes a computer that was paired with a real user's and starts it as a sandbox, then checks that
 * it stays apart and moves with its notes into a group of its own when asked. Before each test
 * both computers are paired, share the pin "Milk" and the second is started again in the sandbox
 * environment. The tests then disturb the move by kills, a full disk or early edits, and
 * expectAlone tells what must hold afterwards.
 */
import { importMapping } from "@vantorel/protocol/group";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ensureOwnGroup } from "../../src/group/ensureGroupBridge.js";
import { localSandboxPairingRequired, prepareSandboxPairing } from "../../src/group/sandbox.js";
import { Desktop } from "./support/desktop.js";
import { Network } from "./support/network.js";

const REAL_ROUTE = { profile: { stableRelayUrl: "wss://relay.vantorel.example/v2/connect" } };

let friend: Desktop;
let sandbox: Desktop;

/** Two computers of real users, and one of them starts as a sandbox. */
beforeEach(async () => {
  const network = new Network();
  friend = new Desktop(0, network);
  sandbox = new Desktop(1, network);
  for (const desktop of [friend, sandbox]) await desktop.start();
  await friend.bridge.mesh.host("654321");
  await sandbox.bridge.mesh.join({ pairingCode: "654321" });
  await sandbox.pin("Milk");
  await vi.waitFor(() => expect(friend.pins).toEqual(["Milk"]));
  // Leaves a delivery to the friend in the stored journal, which the next start loads. The move
  // has to clear it away.
  sandbox.disk.journal = {
    ...sandbox.disk.journal!,
    deliveries: [{ id: "route:pc0", recipient: "pc0", route: REAL_ROUTE as never }],
  };
  // Read when the relay is created, so it needs the start that follows.
  sandbox.environment = "sandbox";
  await sandbox.start();
});
afterEach(async () => {
  for (const desktop of [friend, sandbox]) await desktop.stop();
});

/** What its window asks for. */
const prepare = () =>
  sandbox.relay.group.applicationQueue.run(() =>
    ensureOwnGroup(sandbox.relay, sandbox.room, sandbox.deviceId),
  );
const isRequired = () => localSandboxPairingRequired(sandbox.relay, sandbox.roomCode, sandbox.deviceId);

/** What every sandbox must be in the end, with these pins. */
async function expectAlone(pins: string[]): Promise<void> {
  expect([sandbox.members, sandbox.pins]).toEqual([["pc1"], pins]);
  expect(sandbox.bridge.isStandalone).toBe(true);
  expect(sandbox.bridge.sandboxPairingRequired).toBe(false);
  expect(sandbox.disk.journal).toMatchObject({ profiles: [], deliveries: [] });
  expect(await isRequired()).toBe(false);
  expect(friend.pins).toEqual(["Milk"]);
}

test("a sandbox keeps away from the group of the real users, and leaves it with all notes when asked", async () => {
  expect(sandbox.bridge.sandboxPairingRequired).toBe(true);
  expect(await isRequired()).toBe(true);
  await sandbox.pin("Bread");
  await friend.type("secret");
  expect(sandbox.members).toEqual(["pc0", "pc1"]);
  expect([friend.bridge.onlinePeers, sandbox.bridge.onlinePeers]).toEqual([[], []]);
  expect(sandbox.bridge.mesh.acceptLanSocket("pc0", {} as never)).toBe(false);
  await sandbox.bridge.prepareForDataReset();
  expect(sandbox.members).toEqual(["pc0", "pc1"]);

  // Taken before the move, since the pin may have another id afterwards.
  const { id } = sandbox.room.document.pins[0]!;
  const { relay, roomCode, deviceId } = sandbox;
  // Two requests at once must end like a single one, without doubled notes.
  await Promise.all([prepare(), prepareSandboxPairing(relay, roomCode, deviceId)]);
  await expectAlone(["Bread", "Milk"]);
  // The friend's "secret" has not come through.
  expect(sandbox.room.document.live.text).toBe("");
  expect(sandbox.bridge.sandboxDocumentImport).toMatchObject({ targetGroupId: "local:pc1" });
  expect(sandbox.room.document.pins.map((pin) => pin.id)).toContain(sandbox.bridge.findNoteId(id));

  await sandbox.start();
  await expectAlone(["Bread", "Milk"]);
  // Whoever takes the real application again goes on with the same notes.
  sandbox.environment = "production";
  await sandbox.start();
  await expectAlone(["Bread", "Milk"]);
});

// As many durable writes as there are. The last kill comes when all is done.
test.each([1, 2, 3, 4, 5])("killed after write %i, it lacks nothing and can go on", async (writes) => {
  const realGroupId = sandbox.room.group.groupId;
  // Counts from here: with 2, the second write still reaches the disk, but whoever waits for it
  // gets no answer.
  const killed = sandbox.disk.killAfter(writes);
  const finished = prepare().then(() => "finished");
  expect(await Promise.race([killed, finished])).toBe("killed");
  // Only the fifth write completes the move, so after four or fewer it is still asked for.
  expect(await isRequired()).toBe(writes < 5);
  // A start also lifts the count of writes, so what follows runs to its end.
  await sandbox.start();
  expect(sandbox.bridge.sandboxPairingRequired).toBe(writes < 5);
  // What was left behind must not get in the way of a group that has changed since.
  await sandbox.pin("Bread");
  await sandbox.start();
  await prepare();
  await expectAlone(["Bread", "Milk"]);
  // Only now its windows follow, with what they still have under the former ids.
  expect(sandbox.bridge.sandboxDocumentImport).toEqual(importMapping(realGroupId, "local:pc1"));
});

function failWrites(isFailing: (write: number) => boolean): void {
  let write = 0;
  const get = () => {
    if (isFailing(++write)) throw new Error("The disk is full.");
  };
  // The disk reads this field before it writes, so the getter counts the attempts. It must stay
  // configurable, as a later call defines it anew.
  Object.defineProperty(sandbox.disk, "failure", { configurable: true, get });
}

test("when the disk is full after any write, the notes can be changed as before and the next attempt may succeed", async () => {
  const pins = ["Milk"];
  // Lets one more write through in each round, none in the first, until the move succeeds.
  for (let failing = 1; sandbox.bridge.sandboxPairingRequired; failing++) {
    failWrites((write) => write >= failing);
    await prepare().catch(() => {});
    // Needed before the pin, whose own writes would fail as well.
    failWrites(() => false);
    await sandbox.pin(`Pin ${failing}`);
    pins.push(`Pin ${failing}`);
  }
  // "Milk" and six rounds: the sixth is the first to let five writes through.
  expect(pins).toHaveLength(7);
  await expectAlone(pins.sort());
});

test("what a phone wrote before the window came follows into the new group", async () => {
  // The relay runs but its group stays closed until openGroup, so "Bread" is at first in the room
  // alone.
  await sandbox.startRelay();
  await sandbox.pin("Bread");
  await sandbox.openGroup();
  await prepare();
  // Looks into the group's own document, while expectAlone looks at the room's.
  expect(sandbox.bridge.node.view.document.pins.map(({ text }) => text).sort()).toEqual(["Bread", "Milk"]);
  await expectAlone(["Bread", "Milk"]);
});
