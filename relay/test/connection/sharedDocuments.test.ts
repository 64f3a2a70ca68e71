import { afterEach, beforeEach, expect, test } from "vitest";
import { note } from "../../../packages/protocol/test/note/samples.js";
import { startRelay, type TestClient, type TestRelay } from "../support/relay.js";

let relay: TestRelay;
beforeEach(async () => {
  relay = await startRelay();
});
afterEach(() => relay.close());

test("a window that shares documents tells and hears only what is new; to everybody else, documents are whole", async () => {
  const window = await relay.join("window", { sharesDocuments: true });
  const phone = await relay.join("phone", { deviceKind: "desktop" });
  const lengths: [string, number][] = [];
  const watch = (name: string, { socket }: TestClient) =>
    socket.on("message", (data: Buffer) => {
      if (data.includes("document:updated")) lengths.push([name, data.length]);
    });
  const write = async (text: string, pins = window.shared.newest!.pins) => {
    const { live, ...document } = window.shared.newest!;
    const written = { ...live, text };
    const message = window.shared.write({
      type: "document:update",
      code: "123456",
      clientId: "window",
      document: { ...document, active: written, live: written, pins },
    });
    window.send(message);
    const answers = await Promise.all([window.next("document:updated"), phone.next("document:updated")]);
    expect(answers[0]).toEqual(answers[1]);
    expect(answers[0].document.live.text).toBe(text);
    return JSON.stringify(message).length;
  };
  await write("Milk", [note({ id: "long", text: "All work and no play. ".repeat(1000) })]);
  watch("window", window);
  watch("phone", phone);
  expect(await write("Milk!")).toBeLessThan(500);
  const [short, long] = lengths.sort(([, left], [, right]) => left - right);
  expect([short![0], long![0]]).toEqual(["window", "phone"]);
  expect([short![1] < 500, long![1] > 22_000]).toEqual([true, true]);
});

test("who builds on a document that wasn't sent to him has to connect again, and begins with a whole one", async () => {
  const window = await relay.join("window", { sharesDocuments: true });
  window.send({ type: "document:update", code: "123456", clientId: "window", since: 7, document: [0, {}] });
  expect(await window.closed).toEqual({ code: 4400, reason: "Unknown document" });
});
