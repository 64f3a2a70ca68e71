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
    client.send({
      type: "document:update",
      code: "123456",
      clientId,
      document: next,
      baseDocument: document,
    });
  };
  write(first, "one", "Milk");
  write(second, "two", "Bread");
  const updates = async (client: typeof first) => [
    await client.next("document:updated"),
    await client.next("document:updated"),
  ];
  const [, seenByFirst] = await updates(first);
  const [, seenBySecond] = await updates(second);
  expect(seenByFirst).toEqual(seenBySecond);
  const { live, pins, version } = seenByFirst!.document;
  expect(version).toBe(2);
  expect([live, ...pins].map((note) => note.text).sort()).toEqual(["Bread", "Milk"]);
});
