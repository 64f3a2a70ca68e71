/*
 * Drives a real relay through its messages, with clients that send whole documents and wait for
 * the `document:updated` that answers them. One test lets two clients write from the same starting
 * document, the other walks one client through typing, an automatic clearing and saving a pin. The
 * relay is started in each test, as one of them needs a clock of its own, and is closed after it.
 */
import { afterEach, expect, test } from "vitest";
import { startRelay, type TestRelay } from "./support/relay.js";

let relay: TestRelay;
afterEach(() => relay.close());

test("two clients that type at the same time both end with the merged document", async () => {
  relay = await startRelay();
  const first = await relay.join("one");
  const second = await relay.join("two");
  const write = (client: typeof first, clientId: string, text: string) => {
    const { document } = client;
    const note = { ...document.live, text, updatedAt: Date.now() };
    const next = { ...document, active: note, live: note };
    // The base document tells the relay what the client started from, so that it can work out what
    // each one typed.
    client.send({
      type: "document:update",
      code: "123456",
      clientId,
      document: next,
      baseDocument: document,
    });
  };
  // Both are sent before either client takes an answer, so both start from the same version.
  write(first, "one", "Hello");
  write(second, "two", "World");
  const updates = async (client: typeof first) => [
    await client.next("document:updated"),
    await client.next("document:updated"),
  ];
  // The first update may hold one text alone. The second has both, so that is the one compared.
  const [, seenByFirst] = await updates(first);
  const [, seenBySecond] = await updates(second);
  expect(seenByFirst).toEqual(seenBySecond);
  const { live, pins, version } = seenByFirst!.document;
  expect(version).toBe(2);
  // Which text comes first depends on the order of arrival, so both orders are fine. The empty
  // pins show that the merge put neither text aside as a pin.
  expect([["Hello World", "World Hello"].includes(live.text), pins]).toEqual([true, []]);
});

test("a pin saved after the live one was cleared stays on the board", async () => {
  // The relay reads this variable at each call, so the test can move time on without waiting.
  let now = Date.now();
  relay = await startRelay({ now: () => now });
  const client = await relay.join("one");
  const submit = async (change: object, more: object = {}) => {
    const document = { ...client.document, ...change };
    client.send({ type: "document:update", code: "123456", clientId: "one", document, ...more });
    // Adopts the relay's answer, so that the next change builds on the version that the relay has.
    ({ document: client.document } = await client.next("document:updated"));
  };
  const write = (text: string) => {
    const live = { ...client.document.live, text };
    return { live, active: live, autoClearSeconds: 15, autoClearDeadline: now + 20_000 };
  };
  await submit(write("Milk"));
  // Read from the answer and not from what was sent, as the request to clear names the deadline
  // that the relay holds.
  const expectedDeadline = client.document.autoClearDeadline;
  // Brings the clock to the very deadline that was asked for, 20 seconds after the start.
  now += 20_000;
  client.send({ type: "note:auto-delete", code: "123456", clientId: "one", expectedDeadline });
  const cleared = await client.next("document:updated");
  expect([cleared.updatedBy, cleared.document.live.text]).toEqual(["relay", ""]);

  client.document = cleared.document;
  await submit(write("Bread"));
  const saved = client.document.live;
  const next = { ...saved, id: "next", text: "" };
  // The ids that the clearing told of go back with the next update. The pin must stay although it
  // comes along with them.
  const { deletedPinIds } = cleared;
  // The note moves to the board under its own id, while a new empty note with another id becomes
  // the live one.
  await submit({ live: next, active: next, pins: [saved], autoClearDeadline: null }, { deletedPinIds });
  expect(client.document.pins.map((pin) => pin.text)).toEqual(["Bread"]);
});
