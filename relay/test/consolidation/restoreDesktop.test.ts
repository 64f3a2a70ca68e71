import { join } from "node:path";
import {
  createPairingGroupState,
  type HelloMessage,
  type PairingGroupMember,
  type RoomSnapshot,
} from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import { liveDocument } from "../../../packages/protocol/test/document/samples.js";
import { note } from "../../../packages/protocol/test/note/samples.js";
import { restorePreviouslyPairedDesktopGroup } from "../../src/consolidation/restoreDesktop.js";
import type { ApplicationConnection } from "../../src/model/connection.js";
import { hashDeviceCredential } from "../../src/model/credentials.js";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { changeRoom } from "../../src/rooms/changeRoom.js";
import { acquireRoomMutationBarrier } from "../../src/rooms/mutationBarrier.js";
import { cancelScheduledPersistence, noteChanges, persistNow } from "../../src/state/persistence.js";
import { loadRooms } from "../../src/state/stateFile.js";
import { changeDuring } from "../support/changeDuring.js";
import { addClient, addRoom, createTestState, FakeSocket } from "../support/context.js";

const PHONE_ROOM = "111111";
const DESKTOP_ROOM = "222222";
const INVITE = "333333";
const CREDENTIAL = "p".repeat(40);
const member = (deviceId: string, deviceKind: "desktop" | "mobile"): PairingGroupMember => ({
  deviceId,
  deviceKind,
  deviceName: deviceId,
  pairedAt: 1,
});
const PHONE = member("phone", "mobile");
const PC = member("pc", "desktop");

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: RelayState;
let phoneRoom: RelayRoom;
let desktopRoom: RelayRoom;
let desktop: ReturnType<typeof addClient>;
let board: ReturnType<typeof addClient>;
let socket: FakeSocket & Partial<ApplicationConnection["socket"]>;

beforeEach(async () => {
  folder = await temporaryFolder();
  relay = await createTestState({ stateFile: join(folder.path, "relay-state.json") });
  // The phone's group, from which the desktop was removed, and the room in which the desktop went on alone.
  phoneRoom = addRoom(relay, {
    code: PHONE_ROOM,
    group: { ...createPairingGroupState("theirs"), members: [PHONE] },
    deviceCredentials: new Map([["phone", hashDeviceCredential(CREDENTIAL)]]),
    revokedDeviceIds: new Set(["pc", "board"]),
    deletedPinIds: new Set(["kept"]),
    document: liveDocument({ pins: [note({ id: "theirs", text: "Phone" })], version: 5 }),
  });
  desktopRoom = addRoom(relay, {
    code: DESKTOP_ROOM,
    group: { ...createPairingGroupState("ours"), members: [PC] },
    deviceCredentials: new Map([["pc", "pc-hash"]]),
    document: liveDocument({ live: note({ id: "ours" }), pins: [note({ id: "kept", text: "Desktop" })] }),
  });
  desktop = addClient(desktopRoom, "window", "pc");
  board = addClient(desktopRoom, "board", "pc", { clientRole: "auxiliary" });
  relay.pairingInvites.set(INVITE, {
    roomCode: DESKTOP_ROOM,
    ownerClientId: "window",
    expiresAt: Date.now() + 1000,
  });
  socket = Object.assign(new FakeSocket(), {
    secureDeviceId: "phone",
    securePairingHelloCode: INVITE,
    securePairingDurableRoomCode: DESKTOP_ROOM,
  }) as typeof socket;
});
afterEach(async () => {
  cancelScheduledPersistence(relay);
  await persistNow(relay);
  await folder.remove();
});

async function sayHello(more: Partial<HelloMessage> = {}) {
  const hello: HelloMessage = {
    type: "hello",
    code: INVITE,
    clientId: "phone-client",
    deviceId: "phone",
    deviceKind: "mobile",
    deviceName: "Phone",
    deviceCredential: CREDENTIAL,
    ...more,
  };
  const connection = { socket, room: desktopRoom } as unknown as ApplicationConnection;
  const invite = relay.pairingInvites.get(INVITE);
  const outcome = await restorePreviouslyPairedDesktopGroup(relay, connection, hello, invite);
  return { outcome, room: connection.room };
}

test("a phone brings the desktop back into its group, with everything that both had", async () => {
  expect(await sayHello()).toEqual({ outcome: "restored", room: phoneRoom });
  expect([...relay.rooms.keys()]).toEqual([PHONE_ROOM]);
  expect(phoneRoom.group).toMatchObject({
    groupId: "theirs",
    revision: 1,
    members: [PHONE, { deviceId: "pc" }],
  });
  expect([phoneRoom.deviceCredentials.get("pc"), phoneRoom.revokedDeviceIds.size]).toEqual(["pc-hash", 0]);

  // The phone's side had deleted a pin that the desktop still shows: it comes back under another id.
  const [theirs, kept] = phoneRoom.document.pins;
  expect([theirs!.text, kept!.text, phoneRoom.document.version]).toEqual(["Phone", "Desktop", 6]);
  expect(kept!.id).toMatch(/^reenrolled-conflict:kept:[0-9a-f]{64}$/);
  expect([...phoneRoom.protectedRestoredPins]).toEqual([[kept!.id, 6]]);

  for (const { socket: window, connection } of [desktop, board]) {
    expect(connection.room).toBe(phoneRoom);
    const snapshot = window.received[0] as RoomSnapshot;
    expect(snapshot).toMatchObject({ code: PHONE_ROOM, assetToken: connection.assetToken });
    expect(snapshot).not.toHaveProperty("sandboxPairingRequired");
  }
  expect(desktop.socket.types).toEqual([
    "snapshot",
    "pairing:invite:ready",
    "group:updated",
    "peers:updated",
  ]);
  expect([relay.pairingInvites.size, relay.roomMutationBarriers.size]).toEqual([0, 0]);
  const { rooms: stored } = await loadRooms(relay.options.stateFile);
  expect([...stored.keys()]).toEqual([PHONE_ROOM]);
  expect(stored.get(PHONE_ROOM)!.document).toEqual(phoneRoom.document);
});

test("what ends in the phone's room while the rooms are being merged stays ended", async () => {
  const { document } = phoneRoom;
  const submission = {
    document,
    deviceId: "phone",
    originVersion: 5,
    letters: new Map(),
    renames: new Map(),
  };
  phoneRoom.submissions = new Map([["phone", submission]]);
  const restoration = sayHello();
  phoneRoom.submissions = new Map();
  expect((await restoration).outcome).toBe("restored");
  expect(phoneRoom.submissions.size).toBe(0);
});

test("what others write in another room while the rooms are being merged outlives a kill at any moment", async () => {
  const other = addRoom(relay, { code: "444444" });
  const restoration = sayHello();
  const { versions, found } = await changeDuring(restoration, relay.options.stateFile!, other.code, () => {
    const { document } = other;
    const version = document.version + 1;
    changeRoom(relay, other, { document: { ...document, version } });
    noteChanges();
    return version;
  });
  expect((await restoration).outcome).toBe("restored");
  expect(found).toEqual(versions);
});

const ELSEWHERE = "This phone is already paired with another Vantorel group. Pairing was left unchanged.";
const REFUSALS: [name: string, change: () => void, message: string][] = [
  ["has only reconnected", () => Object.assign(socket, { securePairingHelloCode: undefined }), ELSEWHERE],
  [
    "meets a desktop that was never removed",
    () => Object.assign(phoneRoom, { revokedDeviceIds: new Set() }),
    ELSEWHERE,
  ],
  [
    "has two groups",
    () => {
      const { group, deviceCredentials } = phoneRoom;
      addRoom(relay, { code: "444444", group, deviceCredentials });
    },
    ELSEWHERE,
  ],
  ["meets a desktop with company", () => addClient(desktopRoom, "guest", "guest"), ELSEWHERE],
  [
    "has a full group",
    () => {
      const others = ["a", "b", "c", "d"].map((id) => member(id, "mobile"));
      phoneRoom.group = { ...phoneRoom.group, members: [PHONE, ...others] };
    },
    "This Vantorel group already has its maximum of 5 devices.",
  ],
  [
    "would replace a connection",
    () => addClient(phoneRoom, "window", "other"),
    "Vantorel could not safely restore this computer to the existing group. Pairing was left unchanged.",
  ],
  ...[() => desktopRoom, () => phoneRoom].map((findRoom, index): (typeof REFUSALS)[number] => [
    `meets a ${["desktop", "room"][index]} that follows a group`,
    () => Object.assign(findRoom(), { sharing: { bridge: {} } }),
    "Vantorel could not safely restore this computer to the existing group. Pairing was left unchanged.",
  ]),
  [
    "comes while the rooms are being merged",
    () => acquireRoomMutationBarrier(relay.roomMutationBarriers, [PHONE_ROOM]),
    "Vantorel could not safely restore this computer right now. Pairing was left unchanged.",
  ],
  [
    "comes during an upload",
    () => Object.assign(relay.assets, { isWritingTo: (code: string) => code === PHONE_ROOM }),
    "Vantorel could not safely preserve this computer before restoring it. Pairing was left unchanged.",
  ],
];
test.each(REFUSALS)(
  "a phone that %s is refused, and both rooms stay as they are",
  async (_, change, message) => {
    change();
    const before = [phoneRoom, desktopRoom].map(({ document, group }) => ({ document, group }));
    expect((await sayHello()).outcome).toBe("refused");
    expect(socket.received).toMatchObject([{ type: "error", message }]);
    expect(desktop.socket.received).toMatchObject([
      { type: "pairing:invite:ready", inviteCode: INVITE, accepted: false },
    ]);
    expect(relay.pairingInvites.size).toBe(0);
    expect([phoneRoom, desktopRoom].map(({ document, group }) => ({ document, group }))).toEqual(before);
    expect(relay.rooms.has(DESKTOP_ROOM)).toBe(true);
  },
);

test("a phone without another group, or without proof that it is the one, is none of this", async () => {
  expect((await sayHello({ deviceCredential: "x".repeat(40) })).outcome).toBe("notApplicable");
  expect((await sayHello({ deviceId: "other" })).outcome).toBe("notApplicable");
  expect([relay.pairingInvites.size, socket.received]).toEqual([1, []]);
});
