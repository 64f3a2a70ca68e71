/*
 * Checks that leaving a group puts the mapping of its id at the end of the imports, even when the
 * list already has it as the first of 65.
 */
import { leavingMapping } from "@vantorel/protocol/group";
import { expect, test } from "vitest";
import { createOwnGroup, createRoomGroup } from "../../src/groupBridge/newGroup.js";
import { createRoom } from "../../src/rooms/createRoom.js";

test("who leaves a group that he had left long ago finds his notes by their ids from there, however many he was in since", () => {
  const local = { deviceId: "pc", fingerprintBase64: `A${"A".repeat(20)}A==` };
  const member = { deviceId: "pc", deviceKind: "desktop" as const, deviceName: "Computer", pairedAt: 1 };
  const group = { schemaVersion: 1 as const, groupId: "first", revision: 1, members: [member] };
  const source = createRoomGroup({ ...createRoom("123456", [], 1), group }, local, []);
  const others = Array.from({ length: 64 }, (_, index) => `group ${index}`);
  // "first" stands before 64 others and is also the group that `source` is in now, so being found
  // at the front isn't enough: its mapping has to come out last.
  const documentImports = ["first", ...others].map(leavingMapping);
  const next = createOwnGroup({ ...source, documentImports }, { local, now: () => 2 });
  expect(next.documentImports!.at(-1)).toEqual(leavingMapping("first"));
});
