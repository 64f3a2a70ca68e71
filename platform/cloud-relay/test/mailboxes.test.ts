/*
 * Checks a relay's mailbox and its removal of listeners through real HTTP requests and sockets.
 * `store` and `read` go to whatever `relay` holds at that moment, so each test calls `start`
 * before them, and a restart moves them to the new relay by itself. Records are told apart by the
 * SHA-256 of their bytes, which `store` sends as the id and `read` computes again. After each test
 * the current relay is closed.
 */
import { createHash } from "node:crypto";
import { temporaryFolder } from "@vantorel/testing";
import { afterEach, expect, test, vi } from "vitest";
import { Callers } from "../src/callers.js";
import { type CloudRelay, type CloudRelayOptions, createCloudRelay } from "../src/index.js";
import { Device, desktop, headersOf, phone, type Tokens, token } from "./device.js";

let relay: CloudRelay;
afterEach(() => relay.close());

const CHANGED = "text: vantorel.mailbox.changed.v1";
const PRESENT = "text: vantorel.mailbox.peer-present.v1";
const httpUrl = (path: string) => relay.url.replace("ws", "http").replace("connect", path);
const start = async (options: Partial<CloudRelayOptions> = {}) => {
  relay = await createCloudRelay({ port: 0, ...options });
};

/**
 * `Buffer.alloc` repeats the text until the size is filled, so equal text and size give equal
 * bytes and thereby the same id.
 */
const record = (text: string, size = 100) => Buffer.alloc(size, text);
const idOf = (data: Buffer) => createHash("sha256").update(data).digest("hex");

/**
 * `headers` is spread last, so a test can overwrite one default, such as the id, and leave the
 * rest valid.
 */
async function store(data: Buffer, headers: object = {}, sender: Tokens = phone): Promise<number> {
  const response = await fetch(httpUrl("group-mailbox"), {
    method: "PUT",
    headers: {
      ...headersOf(sender),
      "content-type": "application/octet-stream",
      "x-vantorel-mailbox-recipient": desktop.peer,
      "x-vantorel-mailbox-id": idOf(data),
      ...headers,
    },
    body: new Uint8Array(data),
  });
  return response.status;
}

/**
 * Gives the bare status when it isn't 200, so an empty mailbox shows as 404 and not as an empty
 * array.
 */
async function read(reader: Tokens = desktop): Promise<Buffer[] | number> {
  const response = await fetch(httpUrl("group-mailbox"), { headers: headersOf(reader) });
  if (response.status !== 200) return response.status;
  const records = (await response.json()) as { id: string; data: string }[];
  return records.map(({ id, data }) => {
    const bytes = Buffer.from(data, "base64url");
    expect(id).toBe(idOf(bytes));
    return bytes;
  });
}

test("a record left for an absent device wakes its watch and waits until it is read", async () => {
  await start();
  const watch = await Device.open(httpUrl("group-mailbox-watch").replace("http", "ws"), desktop);
  // A watch is told once on opening, even with nothing stored: the read that follows still finds
  // 404.
  expect(await watch.received(1)).toEqual([CHANGED]);
  expect(await read()).toBe(404);
  const large = record("large", 2_097_152);
  expect(await store(record("a"))).toBe(204);
  expect(await store(large)).toBe(204);
  // The same bytes have the same id, so this is answered with 204 but neither kept twice nor
  // announced. Hence three CHANGED below: one from opening, two from storing.
  expect(await store(record("a"))).toBe(204);
  expect(((await read()) as Buffer[]).map(idOf)).toEqual([record("a"), large].map(idOf));
  expect(await read(phone)).toBe(404);
  expect(await read({ ...desktop, access: token("x") })).toBe(404);
  await Device.open(relay.url, phone);
  expect(await watch.received(4)).toEqual([CHANGED, CHANGED, CHANGED, PRESENT]);
  const late = await Device.open(httpUrl("group-mailbox-watch").replace("http", "ws"), desktop);
  expect(await late.received(2)).toEqual([CHANGED, PRESENT]);
});

test("the 19th record drops the oldest, and 30 days drop the rest", async () => {
  let now = 1_800_000_000_000;
  await start({ now: () => now });
  // The comma matters: without it, 1 and 11 would repeat to the same bytes and share an id.
  for (let index = 0; index < 19; index++) await store(record(`${index},`));
  const kept = (await read()) as Buffer[];
  expect(kept).toHaveLength(18);
  expect(kept[0]).toEqual(record("1,"));
  // The clock stood still while storing, so all 18 have the same age: they are there at
  // 2,591,999,999 ms and gone at 2,592,000,000.
  now += 30 * 24 * 3_600_000 - 1;
  expect(await read()).toHaveLength(18);
  now += 1;
  expect(await read()).toBe(404);
});

test("a slot keeps its sender's record of the highest generation", async () => {
  await start();
  const slot = (generation: number | string) => ({
    "x-vantorel-mailbox-slot": "control",
    "x-vantorel-mailbox-generation": String(generation),
  });
  const third = { ...phone, peer: token("t", 22) };
  expect(await store(record("2"), slot(2))).toBe(204);
  // A lower generation is answered with 204 as well, though its record isn't kept.
  expect(await store(record("1"), slot(1))).toBe(204);
  expect(await store(record("third"), slot(1), third)).toBe(204);
  // 10 wins over 2 only when generations compare as numbers; as text, "10" sorts before "2". The
  // new record then stands behind the third device's, which was stored earlier.
  expect(await store(record("10"), slot(10))).toBe(204);
  expect(await read()).toEqual([record("third"), record("10")]);
  expect(await store(record("x"), slot("new"))).toBe(400);
  expect(await store(record("x"), { "x-vantorel-mailbox-slot": "control" })).toBe(400);
});

test("a malformed record is refused and stores nothing", async () => {
  await start();
  const data = record("a");
  const statuses = [
    await store(record("a", 39)),
    await store(record("a", 2_097_153)),
    await store(data, { "x-vantorel-mailbox-id": idOf(record("b")) }),
    await store(data, { "x-vantorel-mailbox-recipient": "short" }),
    await store(data, { "content-type": "text/plain" }),
    await store(data, { "x-vantorel-relay-access": "short" }),
  ];
  expect(statuses).toEqual([400, 413, 400, 400, 400, 401]);
  expect(await read()).toBe(404);
  expect(await store(record("a", 40))).toBe(204);
});

test("a removed listener stays removed, across restarts, and a registration still succeeds", async () => {
  const folder = await temporaryFolder();
  try {
    await start({ dataFolder: folder.path });
    // PUT by the desktop registers a secret; DELETE by the phone with the same secret removes the
    // desktop.
    const removal = async (method: string, tokens: Tokens, secret: string) => {
      const body = JSON.stringify({ secret });
      const headers = { ...headersOf(tokens), "content-type": "application/json" };
      return (await fetch(httpUrl("listener-removal"), { method, headers, body })).status;
    };
    const secret = token("k");
    expect(await removal("DELETE", phone, secret)).toBe(404);
    expect(await removal("PUT", desktop, "short")).toBe(400);
    expect(await removal("PUT", desktop, secret)).toBe(204);
    expect(await removal("PUT", desktop, secret)).toBe(204);
    expect(await removal("PUT", desktop, token("z"))).toBe(409);
    const listener = await Device.open(relay.url, desktop);
    expect(await removal("DELETE", phone, token("z"))).toBe(403);
    // It is removed while the relay still finds out who connects.
    const remove = async () => String(await removal("DELETE", phone, secret));
    // Replaces the lookup for one call: the DELETE completes inside it, and its status passes for
    // the caller. To answer 410, the relay has to look at removals after the lookup, not only
    // before it.
    vi.spyOn(Callers.prototype, "of").mockImplementationOnce(remove);
    await expect(Device.open(relay.url, desktop)).rejects.toThrow("410");
    expect(await listener.closed).toEqual({ code: 4002, reason: "Device removed" });
    await store(record("kept"));

    await relay.close();
    await start({ dataFolder: folder.path });
    // Removing and registering once more both succeed, but neither lets the listener back in.
    expect(await removal("DELETE", phone, secret)).toBe(204);
    expect(await removal("PUT", desktop, secret)).toBe(204);
    await expect(Device.open(relay.url, desktop)).rejects.toThrow("410");
    await Device.open(relay.url, phone);
    expect(await read()).toEqual([record("kept")]);
  } finally {
    // The folder goes only after the relay that uses it is closed. `afterEach` then closes the
    // same relay again, so `close` has to bear a second call.
    await relay.close();
    await folder.remove();
  }
});
