/*
 * Checks what saving a change does to the journal in memory and to what is stored. Each test opens
 * a mesh whose storage is a plain array, sends changes through save, and compares mesh.journal
 * with that array. Between them they cover order, failure, unchanged content, refusal and the
 * clearing of mailboxes.
 */
import { expect, test } from "vitest";
import { createMeshState } from "../../../src/mesh/createMeshState.js";
import type { GroupMeshJournal, GroupMeshOptions } from "../../../src/mesh/index.js";
import { save } from "../../../src/mesh/journal/saveJournal.js";
import { standaloneState } from "../../group/support/computers.js";
import { journalWith, memberOf, routeOf } from "../support/records.js";

const [here, there] = [standaloneState(1), standaloneState(2)];
const route = routeOf(memberOf(here), memberOf(there));
const mailbox = (sessionId: string) => ({
  sessionId,
  local: memberOf(here),
  remote: memberOf(there),
  receiveKey: "A".repeat(43),
});

/**
 * The error sits in a variable that persist reads at each write, so a test can switch storage off
 * and on halfway: fail(error) sets it, and fail() clears it because the argument is then
 * undefined.
 */
function openJournal(journal?: GroupMeshJournal) {
  const stored: GroupMeshJournal[] = [];
  let failure: Error | undefined;
  const mesh = createMeshState({
    node: { shared: here },
    journal,
    persist: async (next) => {
      if (failure) throw failure;
      stored.push(next);
    },
  } as GroupMeshOptions);
  const receive = (id: string) =>
    save(mesh, (current) => ({ ...current, receivedDeliveryIds: [...current.receivedDeliveryIds, id] }));
  return { mesh, stored, receive, fail: (error?: Error) => (failure = error) };
}

test("changes follow one another, and one that can't be stored leaves nothing behind", async () => {
  const { mesh, stored, receive, fail } = openJournal();
  // Both changes start before either is stored. If the second were worked out from the journal as
  // it is now, "a" would be lost.
  await Promise.all([receive("a"), receive("b")]);
  expect(mesh.journal.receivedDeliveryIds).toEqual(["a", "b"]);
  fail(new Error("disk full"));
  await expect(receive("c")).rejects.toThrow("disk full");
  await expect(
    save(mesh, () => {
      throw new Error("never mind");
    }),
  ).rejects.toThrow("never mind");
  fail();
  await receive("d");
  expect(mesh.journal.receivedDeliveryIds).toEqual(["a", "b", "d"]);
  expect(stored.at(-1)).toEqual(mesh.journal);
});

test("the same content is not stored again, whatever the order of its fields", async () => {
  const { mesh, stored } = openJournal(journalWith({ profiles: [route] }));
  const { journal } = mesh;
  // Taking profile out and putting it back last gives equal content in another key order, which a
  // plain comparison of JSON text would take for a change.
  const { profile, ...others } = route;
  await save(mesh, (current) => ({ ...current, profiles: [{ ...others, profile }] }));
  expect(stored).toEqual([]);
  expect(mesh.journal).toBe(journal);
});

test("too much is refused whole, and after the end nothing is asked any more", async () => {
  const { mesh, stored } = openJournal();
  const tooMany = () => journalWith({ profiles: Array(17).fill(route) });
  await expect(save(mesh, tooMany)).rejects.toThrow("The secure group journal exceeds its safe limit.");
  mesh.isClosed = true;
  // This throws an error of its own, so a change function that was still called would show up as
  // the wrong message.
  const ask = () => expect.unreachable();
  await expect(save(mesh, ask)).rejects.toThrow("Group synchronization is closed.");
  expect(stored).toEqual([]);
});

test("keys for somebody who has left go, unless a notice for him still waits", async () => {
  const waiting = {
    route,
    generation: 1,
    commitDigest: "0".repeat(64),
    record: { id: "0".repeat(64), data: "" },
  };
  const needed = mailbox(route.profile.sessionId);
  const { mesh, receive } = openJournal(
    journalWith({ endpointMailboxes: [mailbox("another"), needed], controlOutbox: [waiting] }),
  );
  // The change only adds an id, so it is save that drops the mailbox "another" and keeps the one
  // whose session the waiting notice names.
  await receive("a");
  expect(mesh.journal.endpointMailboxes).toEqual([needed]);
});
