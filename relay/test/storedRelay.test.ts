/*
 * Runs a whole relay with a state file, talks to it as clients do, and restarts it to see what has
 * lasted. A restart is relay.close followed by start, which opens the same file in the folder of
 * the test. Clients of the earlier relay are gone by then, so a test joins again and compares the
 * document it is given with the last one it saw. The helpers below build the messages and the
 * parts of a document that change.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { LiveDocument, NuvrelNote } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { RelayServices } from "../src/relayServices.js";
import { createAssetTransfers } from "../src/transfers/transfers.js";
import { hello, startRelay, type TestClient, type TestRelay } from "./support/relay.js";

let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let relay: TestRelay;
/**
 * Sets the shared relay, so afterEach closes the one started last. The clock is passed as a
 * function, which lets a test start a relay that lives in the future.
 */
const start = async (now = Date.now) => {
  relay = await startRelay({ stateFile: join(folder.path, "relay-state.json"), now });
};
beforeEach(async () => {
  folder = await temporaryFolder();
  await start();
});
afterEach(async () => {
  await relay.close();
  await folder.remove();
});

const message = (type: string, more: object) => ({ type, code: "123456", clientId: "one", ...more });

/** Sends the document with a change, as a window does that knows the newest one. */
async function change(client: TestClient, baseDocument: LiveDocument, changes: Partial<LiveDocument>) {
  const document = { ...baseDocument, ...changes };
  client.send(message("document:update", { document, baseDocument }));
  return (await client.next("document:updated")).document;
}
/**
 * live and active are the same note here, so both have to change together.
 */
const write = (note: NuvrelNote, text: string) => {
  const live = { ...note, text, updatedAt: Date.now() };
  return { live, active: live };
};
/**
 * The deadline is set directly, so a test needn't wait the 15 seconds: clearIn(20) is due after 20
 * milliseconds.
 */
const clearIn = (milliseconds: number) =>
  ({ autoClearSeconds: 15, autoClearDeadline: Date.now() + milliseconds }) as const;

test("a cleared pin sits in the history, comes back, and stays after a restart", async () => {
  const client = await relay.join("one");
  await change(client, client.document, { ...write(client.document.live, "Milk"), ...clearIn(20) });
  const [entry] = (await client.next("history:updated")).autoDeletedNotes;
  // change has already taken the update that answers the edit, so the next one is the update that
  // the clearing sends.
  expect((await client.next("document:updated")).document.live.text).toBe("");
  client.send(message("history:restore", { historyId: entry!.id }));
  const restored = await client.next("history:restored");
  expect(restored.document.pins).toMatchObject([{ id: restored.restoredNoteId, text: "Milk" }]);

  await relay.close();
  await start();
  // The version may differ after a restart; everything else must be equal.
  expect((await relay.join("one")).document).toEqual({ ...restored.document, version: expect.any(Number) });
});

test("a pin that is saved after the live pin was cleared survives every later edit and a restart", async () => {
  const client = await relay.join("one");
  await change(client, client.document, { ...write(client.document.live, "Milk"), ...clearIn(20) });
  const cleared = (await client.next("document:updated")).document;
  const written = await change(client, cleared, write(cleared.live, "Bread"));
  // Saving moves the written note to the pins and puts an empty one in its place. That one needs
  // an id of its own, or the pin and the live note would share one.
  const empty = { ...written.live, id: "note-fresh", text: "" };
  const saved = await change(client, written, { pins: [written.live], live: empty, active: empty });
  expect(saved.pins).toMatchObject([{ text: "Bread" }]);

  await relay.close();
  await start();
  const again = await relay.join("one");
  expect(again.document).toEqual({ ...saved, version: expect.any(Number) });
  const later = await change(again, again.document, write(again.document.live, "Eggs"));
  expect([later.live.text, later.pins.map((pin) => pin.text)]).toEqual(["Eggs", ["Bread"]]);
});

test("a removed device is closed and stays out, also after a restart", async () => {
  const client = await relay.join("one");
  const removed = await relay.join("two");
  client.send(message("device:remove", { targetDeviceId: "device-two" }));
  expect(await removed.closed).toEqual({ code: 4002, reason: "Device removed" });
  // The first round asks the running relay, the second one a relay that knows of the removal just
  // from the state file.
  for (const restart of [false, true]) {
    if (restart) {
      await relay.close();
      await start();
    }
    const back = await relay.connect();
    back.send(hello("two"));
    expect((await back.next("error")).code).toBe("device_removed");
  }
});

test("a deadline that passed while the relay was off clears the pin at the start", async () => {
  const client = await relay.join("one");
  await change(client, client.document, { ...write(client.document.live, "Milk"), ...clearIn(60_000) });
  await relay.close();
  // The new clock is 60 seconds ahead. A deadline set at time T is T + 60,000, and a relay that
  // starts at T or later already reads at least that.
  await start(() => Date.now() + 60_000);
  // The first client may come a moment before the timer.
  const look = async () => (await relay.join("one")).document;
  await expect.poll(look).toMatchObject({ live: { text: "" }, autoClearDeadline: null });
});

test("the rooms are stored even when something else fails to close", async () => {
  // The relay from beforeEach gives up the state file before another one opens it.
  await relay.close();
  const stateFile = join(folder.path, "relay-state.json");
  const close = () => Promise.reject(new Error("An upload didn't end."));
  const services: Partial<RelayServices> = {
    // Keeps the real transfers and replaces close alone, so the relay works as usual until it
    // ends.
    createAssetTransfers: (relay) => ({ ...createAssetTransfers(relay), close }),
  };
  const failing = await startRelay({ stateFile, services });
  const client = await failing.join("one");
  await change(client, client.document, write(client.document.live, "Last words"));
  await expect(failing.close()).rejects.toThrow("An upload didn't end.");
  // Read right after close has rejected, so the rooms must be written by then and not at some
  // later moment.
  expect(JSON.parse(await readFile(stateFile, "utf8")).rooms[0].document.live.text).toBe("Last words");
});
