import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type AutoDeletedNote, createPairingGroupState, type NuvrelNote } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { limitFiles } from "@vantorel/testing/limitFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { historyEntry, liveDocument } from "../../../packages/protocol/test/document/samples.js";
import { asset, note } from "../../../packages/protocol/test/note/samples.js";
import { commitDesktopShadowConsolidations } from "../../src/consolidation/commit.js";
import { findDesktopShadowConsolidations } from "../../src/consolidation/findDesktopShadows.js";
import { mergeDesktopShadowState } from "../../src/consolidation/mergeShadowState.js";
import type { RelayRoom } from "../../src/model/room.js";
import { createRoom } from "../../src/rooms/createRoom.js";
import { persistRooms } from "../../src/state/stateFile.js";
import { createTestState } from "../support/context.js";
import { storeAsset } from "../support/storeAsset.js";

const HASH = `sha256:v1:${"a".repeat(64)}`;
const OTHER_HASH = `sha256:v1:${"b".repeat(64)}`;
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let stateFile: string;
let assets: string;
beforeEach(async () => {
  folder = await temporaryFolder();
  stateFile = join(folder.path, "relay-state.json");
  assets = join(folder.path, "assets");
});
afterEach(() => folder.remove());

interface Content {
  live?: NuvrelNote;
  pins?: NuvrelNote[];
  deleted?: string[];
  history?: AutoDeletedNote[];
  hash?: string;
  version?: number;
}
function roomOf(code: string, members: string[], content: Content = {}): RelayRoom {
  const { live = note({ id: `live-${code}` }), pins = [], version = 3 } = content;
  return {
    ...createRoom(code, [], Number(code)),
    group: {
      ...createPairingGroupState(`group-${code}`),
      members: members.map((deviceId) => ({
        deviceId,
        deviceKind: deviceId.startsWith("phone") ? ("mobile" as const) : ("desktop" as const),
        deviceName: deviceId,
        pairedAt: 1,
      })),
    },
    deviceCredentials: new Map(members.map((deviceId) => [deviceId, content.hash ?? HASH])),
    document: liveDocument({ live, pins, version }),
    autoDeletedNotes: content.history ?? [],
    deletedPinIds: new Set(content.deleted),
  };
}
const mapOf = (...rooms: RelayRoom[]) => new Map(rooms.map((room) => [room.code, room]));
const withImage = (id: string, assetId: string) =>
  note({ id, text: "\uFFFC", attachments: [asset({ assetId })] });

async function start(...rooms: RelayRoom[]) {
  if (rooms.length > 0) await persistRooms(stateFile, mapOf(...rooms));
  return createTestState({ stateFile });
}

test("a desktop's lone rooms are folded into the one that it shares, for good", async () => {
  await storeAsset(assets, "111111", "image-1", "content");
  await writeFile(join(assets, "111111", "image-2.asset"), "half of an upload");
  const { rooms, assetStore } = await start(
    roomOf("111111", ["pc"], {
      live: note({ id: "mine", text: "Written alone" }),
      pins: [withImage("pin-a", "image-1"), withImage("pin-b", "image-2"), note({ id: "gone", text: "x" })],
      version: 9,
    }),
    roomOf("222222", ["pc", "phone"], { pins: [note({ id: "shared", text: "y" })], deleted: ["gone"] }),
    roomOf("333333", ["pc"], { hash: OTHER_HASH }),
    roomOf("444444", ["phone"]),
  );
  expect([...rooms.keys()]).toEqual(["222222", "333333", "444444"]);
  const { document, group } = rooms.get("222222")!;
  expect([document.live.text, group.groupId]).toEqual(["Written alone", "group-222222"]);
  expect(document.pins.map(({ id }) => id).sort()).toEqual(["pin-a", "pin-b", "shared"]);
  expect(await readdir(join(assets, "222222"))).toEqual(["image-1.asset", "image-1.json"]);
  expect(assetStore.usage.totalAssets).toBe(2);
  expect((await start()).rooms.get("222222")!.document).toEqual({ ...document, version: expect.any(Number) });
});

test.each<[string, RelayRoom[]]>([
  [
    "two shared rooms",
    [roomOf("111111", ["pc", "phone"]), roomOf("222222", ["pc", "pc-2"]), roomOf("333333", ["pc"])],
  ],
  ["no shared room", [roomOf("111111", ["pc"]), roomOf("222222", ["pc"])]],
  ["a phone alone", [roomOf("111111", ["phone", "pc"]), roomOf("222222", ["phone"])]],
])("%s: nothing is merged", (_, rooms) => {
  expect(findDesktopShadowConsolidations(mapOf(...rooms))).toEqual([]);
});

test("text written after the timer had cleared the live pin survives the merge, a cleared one doesn't return", () => {
  const cleared = historyEntry("h", 5, note({ id: "live", text: "Old" }));
  const texts = (text: string, history = [cleared], theirs = "live") => {
    const { document } = mergeDesktopShadowState(
      roomOf("222222", ["pc", "phone"], { live: note({ id: theirs, text: "Theirs" }), deleted: ["live"] }),
      [roomOf("111111", ["pc"], { live: note({ id: "live", text }), deleted: ["live"], history })],
    );
    return [document.live, ...document.pins].map((other) => other.text);
  };
  expect(texts("Mine")).toEqual(["Theirs", "Mine"]);
  expect(texts("Old")).toEqual(["Theirs"]);
  // The history keeps few notes, so it may have forgotten what was cleared.
  expect(texts("Mine", [], "another")).toEqual(["Theirs", "Mine"]);
});

test("full lists of deletions don't keep rooms apart", () => {
  const idsOf = (letter: string, count: number) =>
    Array.from({ length: count }, (_, index) => letter + index);
  const [canonical, shadow] = [roomOf("222222", ["pc", "phone"]), roomOf("111111", ["pc"])];
  const withDeletions = (room: RelayRoom, letter: string) => ({
    ...room,
    deletedPinIds: new Set(idsOf(letter, 1500)),
    consumedHistoryIds: new Set(idsOf(letter, 200)),
  });
  const merged = mergeDesktopShadowState(withDeletions(canonical, "a"), [withDeletions(shadow, "b")]);
  expect([merged.deletedPinIds.size, merged.consumedHistoryIds.size]).toEqual([2000, 256]);
});

test("a damaged asset keeps the rooms apart, and the relay starts with all of them", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  await storeAsset(assets, "111111", "image-1", "content");
  await writeFile(join(assets, "111111", "image-1.asset"), "CONTENT");
  const { rooms } = await start(
    roomOf("111111", ["pc"], { pins: [withImage("pin", "image-1")] }),
    roomOf("222222", ["pc", "phone"]),
  );
  expect([...rooms.keys()]).toEqual(["111111", "222222"]);
  expect(warn.mock.calls[0]![1].cause.message).toBe("Stored shadow asset image-1 is incomplete or corrupt.");
  warn.mockRestore();
});

test("a disk without a place for all attachments keeps the rooms apart, and has no part of them twice", async () => {
  const pins = ["image-1", "image-2"].map((assetId) => withImage(`pin-${assetId}`, assetId));
  const rooms = mapOf(roomOf("111111", ["pc"], { pins }), roomOf("222222", ["pc", "phone"]));
  await storeAsset(assets, "111111", "image-1", "content");
  await storeAsset(assets, "111111", "image-2", "x".repeat(10_000));
  const assetFolder = { directory: assets, verificationCache: new Map() };
  limitFiles(5000);
  const commit = commitDesktopShadowConsolidations(
    rooms,
    findDesktopShadowConsolidations(rooms),
    assetFolder,
  );
  await expect(commit).rejects.toThrow(
    "Vantorel could not preserve a previous desktop room before reconnecting.",
  );
  limitFiles("unlimited");
  expect(await readdir(assets)).toEqual(["111111"]);
});

test("two different contents under one asset id are never merged", async () => {
  await storeAsset(assets, "111111", "image-1", "one");
  await storeAsset(assets, "222222", "image-1", "two");
  const rooms = mapOf(
    roomOf("111111", ["pc"], { pins: [withImage("pin", "image-1")] }),
    roomOf("222222", ["pc", "phone"]),
  );
  const assetFolder = { directory: assets, verificationCache: new Map() };
  const failure = await commitDesktopShadowConsolidations(
    rooms,
    findDesktopShadowConsolidations(rooms),
    assetFolder,
  ).catch((error) => error);
  expect(failure.cause.message).toBe("Immutable asset collision while consolidating image-1.");
});
