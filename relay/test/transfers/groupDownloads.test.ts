/*
 * Runs three relays in one process and checks how attachments travel between computers of a group.
 * Each test gets fresh relays with folders of their own, puts content on one or more of them by
 * upload, and joins them with link, which carries messages in memory and can alter or cut them.
 * Content is then asked for through an AssetClient or, with readInWindow, as the computer's own
 * window does. Tests look at the bytes that come, the errors, and what the reader still has once a
 * link is cut.
 */
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate, setTimeout } from "node:timers/promises";
import { realFileSystem } from "@vantorel/files";
import { countAssetChunks, SECURE_ASSET_CHUNK_BYTES } from "@vantorel/protocol";
import type { GroupPeerConnection } from "@vantorel/protocol/v2";
import { temporaryFolder } from "@vantorel/testing";
import { watchFileSystem } from "@vantorel/testing/watchedFileSystem";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { RelayRoom } from "../../src/model/room.js";
import type { RelayState } from "../../src/relayState.js";
import { AssetClient, createContent } from "../support/assetClient.js";
import { addRoom, createTestState } from "../support/context.js";
import { FakeBridge } from "../support/fakeGroup.js";

interface Computer {
  name: string;
  folder: string;
  relay: RelayState;
  room: RelayRoom;
  client: AssetClient;
}

/**
 * The order matters: beforeEach assigns the computers by it, and a later test removes the reader
 * from the members with slice(1).
 */
const NAMES = ["reader", "first", "second"];
/**
 * Twenty full chunks and a short one of 5 bytes, so 21 chunks with indexes 0 to 20. The short end
 * shows whether a last partial chunk is handled.
 */
const CONTENT = createContent(20 * SECURE_ASSET_CHUNK_BYTES + 5);
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let reader: Computer;
let first: Computer;
let second: Computer;
beforeEach(async () => {
  folder = await temporaryFolder();
  // Promise.all keeps the order of NAMES, whichever computer is ready first. The folder must exist
  // before, as createComputer reads its path.
  [reader, first, second] = (await Promise.all(NAMES.map(createComputer))) as [Computer, Computer, Computer];
});
// Clients and relays close before the folder goes, so that nothing still works on files in it.
afterEach(async () => {
  for (const { client, relay } of [reader, first, second]) {
    await client.disconnect();
    await relay.assets.close();
  }
  await folder.remove();
});

/** A desktop of the group, with a note that holds "asset". */
async function createComputer(name: string): Promise<Computer> {
  const relay = await createTestState({ assetDirectory: join(folder.path, name) });
  const room = addRoom(relay);
  // All three are members on every computer, under the names that link later gives as
  // remoteDeviceId.
  room.group.members = NAMES.map((deviceId) => ({
    deviceId,
    deviceKind: "desktop",
    deviceName: deviceId,
    pairedAt: 1,
  }));
  // Only "asset" is in the note. Tests use the id "other" for something that is stored but that no
  // note holds.
  room.document.live.attachments = [{ assetId: "asset" }] as typeof room.document.live.attachments;
  const bridge = new FakeBridge(room, name, {} as never);
  relay.group.bridge = bridge;
  room.sharing = { bridge };
  return {
    name,
    folder: join(folder.path, name, room.code),
    relay,
    room,
    client: new AssetClient(relay, room),
  };
}

/** Links two computers in memory. Returns what cuts the link; `change` may alter what the second one says. */
function link(one: Computer, other: Computer, change = (value: Record<string, unknown>) => value) {
  // Both ends share this flag, so a cut from either side closes the two at once. Every link has
  // its own, so cutting one leaves a later link between the same computers open.
  let isOpen = true;
  const ends = [one, other].map(() => ({
    messages: new Set<(value: unknown) => void>(),
    closes: new Set<() => void>(),
  }));
  const subscribe = <Handler>(handlers: Set<Handler>, handler: Handler) => {
    handlers.add(handler);
    return () => void handlers.delete(handler);
  };
  // The flag falls first, so a handler that looks at the connection sees it closed. The handlers
  // are copied because one may unsubscribe while the loop runs.
  const close = () => {
    isOpen = false;
    for (const { closes } of ends) for (const handler of [...closes]) handler();
  };
  [one, other].forEach(({ relay }, index) => {
    const { messages, closes } = ends[index]!;
    const connection: GroupPeerConnection = {
      profile: { roomCode: "123456" } as GroupPeerConnection["profile"],
      transport: "lan",
      remoteDeviceId: [other, one][index]!.name,
      remoteFingerprintBase64: "",
      get isOpen() {
        return isOpen;
      },
      // The JSON round trip gives the receiver a copy, as a real wire would. Delivery waits for a
      // microtask and looks at isOpen again, so a message under way when the link is cut is lost.
      // As change runs before that microtask is queued, a cut which change queues comes first, and
      // the very message that caused it never arrives.
      async send(value) {
        if (!isOpen) throw new Error("secure_socket_not_open");
        const sent = JSON.parse(JSON.stringify(value));
        const received = index === 1 ? change(sent) : sent;
        queueMicrotask(() => {
          if (isOpen) for (const handler of [...ends[1 - index]!.messages]) handler(received);
        });
      },
      flush: async () => {},
      onMessage: (handler) => subscribe(messages, handler),
      onClose: (handler) => subscribe(closes, handler),
      close,
    };
    // The first relay hears of the link before the second one does. What it sends at once is still
    // delivered only after this loop, when both have been told.
    relay.assets.meshConnectionChanged(connection, true);
  });
  return close;
}

/**
 * Sends the bare request and waits for nothing, for tests that drop a download or look only at its
 * first answer.
 */
const startDownload = (requestId: string) =>
  reader.client.send({
    type: "asset:download:start",
    requestId,
    assetId: "asset",
    acknowledgedChunks: true,
    windowChunks: 8,
  });

test("an attachment that only another computer holds comes whole, from any index, and stays", async () => {
  await first.client.upload("t", CONTENT);
  const cut = link(reader, first);
  link(reader, second);
  // A request without further arguments fails although the first computer is linked and has the
  // asset. Later tests use this form to see what a computer holds itself.
  await expect(reader.client.download("asset")).rejects.toThrow("not_found: Attachment not found.");
  // From index 19 two chunks are left, 19 and 20: one full chunk and the 5 bytes.
  const rest = await reader.client.download("asset", 1, 19);
  expect(CONTENT.subarray(19 * SECURE_ASSET_CHUNK_BYTES).equals(rest)).toBe(true);
  expect(CONTENT.equals(await reader.client.download("asset", 8))).toBe(true);
  cut();
  expect(CONTENT.equals(await reader.client.download("asset"))).toBe(true);
});

/** As a window of that computer does; else what it is told. */
async function readInWindow({ relay, room }: Computer): Promise<Buffer | string | undefined> {
  const pieces: Uint8Array[] = [];
  // The index moves by the chunks in each piece, since one piece may hold several; a short last
  // chunk counts as one. An answer without bytes leaves the index alone, and the same place is
  // asked for again. A missing answer gives undefined, one with a type gives its message.
  for (let index = 0; ; ) {
    const piece = await relay.assets.windows.read(room.code, "asset", index);
    if (!piece || "type" in piece) return piece?.message;
    if (!("asset" in piece)) continue;
    pieces.push(piece.bytes);
    index += countAssetChunks(piece.bytes.length);
    if (index === piece.asset.chunkCount) return Buffer.concat(pieces);
  }
}

test("a computer loads what its own window asks for, and says so when it can't be had or kept", async () => {
  expect(await readInWindow(reader)).toBe("Attachment not found.");
  await first.client.upload("t", CONTENT);
  const cut = link(reader, first);
  const { fileSystem, failing } = watchFileSystem();
  reader.relay.assetStore.fileSystem = fileSystem;
  // Each of these steps fails once, and the read then ends with undefined rather than a message.
  // The reads after it must work in spite of the three failures.
  for (const step of ["open", "write", "rename"] as const) {
    failing.step = step;
    expect(await readInWindow(reader)).toBeUndefined();
  }
  failing.step = undefined;
  // Two reads at the same time must both get everything. The third comes after the cut, so it
  // can't be served over the link.
  const [one, other] = await Promise.all([readInWindow(reader), readInWindow(reader)]);
  cut();
  for (const content of [one, other, await readInWindow(reader)])
    expect(CONTENT.equals(content as Buffer)).toBe(true);
});

test("a window gets what came here while others were asked for it, and hears when that is damaged", async () => {
  // With a strange requestId no answer fits its question, so the read is still waiting when the
  // upload brings the asset to the reader itself.
  const cut = link(reader, first, (value) => ({ ...value, requestId: "lost" }));
  const reading = readInWindow(reader);
  await reader.client.upload("t", CONTENT);
  cut();
  expect(CONTENT.equals((await reading) as Buffer)).toBe(true);
  // Reversed bytes keep the length, so only the digest in the metadata can tell that the content
  // is wrong.
  await writeFile(join(reader.folder, "asset.asset"), CONTENT.toReversed());
  expect(await readInWindow(reader)).toBe("Stored attachment failed its integrity check.");
});

test("what arrives damaged doesn't stay", async () => {
  await first.client.upload("t", CONTENT);
  // A full chunk of zeros has the right length, so the damage at index 3 shows in the content
  // alone.
  const damage = { dataBase64: Buffer.alloc(SECURE_ASSET_CHUNK_BYTES).toString("base64") };
  const cut = link(reader, first, (value) => (value.index === 3 ? { ...value, ...damage } : value));
  // How this download ends doesn't matter here. What counts is that nothing of it is kept, which
  // the plain request after the cut shows.
  await reader.client.download("asset", 8).catch(() => {});
  cut();
  await expect(reader.client.download("asset")).rejects.toThrow("not_found: Attachment not found.");
});

test("a computer that is switched off goes on until each of the others has what it loads, whoever had it before", async () => {
  await first.client.upload("t", CONTENT);
  await first.relay.assets.handOver(); // nobody is there
  link(second, first);
  // The second computer has a copy before the handover begins. The first must still wait for the
  // reader, so one copy elsewhere isn't enough.
  await second.client.download("asset", 8);
  link(reader, first);
  const handedOver = first.relay.assets.handOver();
  const loaded = reader.client.download("asset", 8);
  await handedOver;
  // The metadata file must be there as soon as the handover ends, before the reader's own download
  // has been awaited.
  expect(await readdir(reader.folder)).toContain("asset.json");
  expect(CONTENT.equals(await loaded)).toBe(true);
  first.room.document.live.attachments = [];
  // With no attachment in the note there is nothing to wait for: handOver must settle before the
  // immediate fires, or the race gives "waits".
  expect(await Promise.race([first.relay.assets.handOver(), setImmediate("waits")])).toBeUndefined();
});

test("a computer loads what a note holds as soon as another one has it, and nothing else", async () => {
  link(reader, first);
  link(reader, second);
  await first.client.upload("t", CONTENT);
  await first.client.upload("u", CONTENT, { assetId: "other" });
  // Each tells its own clients when it has it.
  for (const { client } of [reader, second])
    expect(await client.next("asset:available")).toMatchObject({ assetId: "asset" });
  // The second computer is linked to the reader alone, so its copy must have come from the first
  // by way of the reader.
  expect(CONTENT.equals(await second.client.download("asset"))).toBe(true);
  await expect(reader.client.download("other", 8)).rejects.toThrow("Attachment not found.");
});

test("a computer loads what another one gets while a third one still owes the answer whether it has it", async () => {
  link(reader, first);
  // The second computer's answers fit no question, so the reader goes on waiting for it until the
  // cut.
  const cut = link(reader, second, (value) => ({ ...value, requestId: "lost" }));
  const reading = readInWindow(reader);
  await first.client.upload("t", CONTENT);
  await first.client.upload("u", CONTENT, { assetId: "other" }); // the news is there by then
  cut();
  // The read that began before the upload still ends without the asset. The reader loads it all
  // the same, as the announcement in the next line shows.
  expect(await reading).toBe("Attachment not found.");
  expect(await reader.client.next("asset:available")).toMatchObject({ assetId: "asset" });
});

test("more clients than a link serves at once get theirs in turn", async () => {
  await first.client.upload("t", CONTENT);
  link(reader, first);
  const clients = Array.from(
    { length: 10 },
    (_, index) => new AssetClient(reader.relay, reader.room, `${index}`),
  );
  // All ten start before any is awaited; one after the other they would never have to queue.
  const loaded = clients.map((client) => client.download("asset", 8));
  // One that goes while it waits takes nobody's place.
  startDownload("dropped");
  await reader.client.disconnect();
  for (const content of await Promise.all(loaded)) expect(CONTENT.equals(content)).toBe(true);
});

test("nobody gets what no note holds, nor what is damaged, nor anything once removed", async () => {
  await first.client.upload("t", CONTENT, { assetId: "other" });
  await first.client.upload("u", CONTENT);
  link(reader, first);
  // The reader's note now names "other" too, but the first computer's note doesn't. A claim on the
  // asking side must not be enough to get it.
  reader.room.document.live.attachments = [{ assetId: "asset" }, { assetId: "other" }] as never;
  await expect(reader.client.download("other", 8)).rejects.toThrow("Attachment not found.");

  // The list is taken out before the next line empties it. The first computer's view then gets it
  // without its first entry, the reader.
  const { members } = first.room.group;
  first.room.group.members = [];
  (first.room.sharing!.bridge as FakeBridge).view.group = { ...first.room.group, members: members.slice(1) };
  startDownload("removed");
  const { client } = reader;
  await expect(client.next("asset:download:meta")).rejects.toThrow("Attachment not found.");
  (first.room.sharing!.bridge as FakeBridge).view.group = { ...first.room.group, members };

  await writeFile(join(first.folder, "asset.asset"), CONTENT.toReversed());
  await expect(client.download("asset", 8)).rejects.toThrow("Attachment not found.");
});

test("a download goes on at the next computer when its source vanishes, and says so when there is none", async () => {
  await first.client.upload("t", CONTENT);
  await second.client.upload("t", CONTENT);
  const cuts: (() => void)[] = [];
  let chunks = 0;
  // Both answer; whichever serves is cut after its tenth chunk.
  const cutLater = (index: number) => (value: Record<string, unknown>) => {
    if (value.type === "asset:download:chunk" && ++chunks === 10) queueMicrotask(() => cuts[index]!());
    return value;
  };
  cuts[0] = link(reader, first, cutLater(0));
  await expect(reader.client.download("asset", 8)).rejects.toThrow(
    "invalid_transfer: The attachment source disconnected.",
  );
  await reader.client.disconnect();
  reader.client = new AssetClient(reader.relay, reader.room);
  // Without this reset the count would already be past 10, and the second round would run without
  // a cut.
  chunks = 0;
  cuts[0] = link(reader, first, cutLater(0));
  cuts[1] = link(reader, second, cutLater(1));
  expect(CONTENT.equals(await reader.client.download("asset", 8))).toBe(true);
  expect(chunks).toBeGreaterThan(10);
});

test("what a computer loads for itself goes on after a cut where it was, also when a phone has wanted its end meanwhile", async () => {
  await first.client.upload("t", CONTENT);
  const sent: unknown[] = [];
  const note = (value: Record<string, unknown>) => {
    if (value.type === "asset:download:chunk") sent.push(value.index);
    return value;
  };
  // The chunk with index 10 is lost with the link, so the reader can have at most 0 to 9 from this
  // round.
  const cut = link(reader, first, (value) => {
    if (note(value).index === 10) queueMicrotask(cut);
    return value;
  });
  expect(await readInWindow(reader)).toBe("The attachment source disconnected.");
  link(reader, first, note);
  // Asks for chunks 19 and 20 alone, far behind the place where the window's load stopped. That
  // must not make the load begin again or leave a gap.
  await reader.client.download("asset", 1, 19);
  // Forgets the indexes so far, so that sent[0] is the first chunk of the resumed load. A fresh
  // start would give 0; anything above 5 shows that earlier chunks were kept.
  sent.length = 0;
  expect(CONTENT.equals((await readInWindow(reader)) as Buffer)).toBe(true);
  expect(sent[0]).toBeGreaterThan(5);
});

test("who asks again right after a cut gets the rest, though the disk is still busy with what came before", async () => {
  await first.client.upload("t", CONTENT);
  const cut = link(reader, first);
  reader.relay.assetStore.fileSystem = {
    ...realFileSystem,
    async open(...place) {
      const file = await realFileSystem.open(...place);
      // The original is taken before it is replaced, or the wrapper would call itself without end.
      // It is applied to the file because a method taken off its object loses its this.
      const { writeFile } = file;
      file.writeFile = async (...content) => {
        // The link goes while a write has begun, and the write then lasts 20 ms longer, so the
        // next read starts before the disk is done. Later writes call this again, but it closes
        // only the first link.
        cut();
        await setTimeout(20);
        await writeFile.apply(file, content);
      };
      return file;
    },
  };
  expect(await readInWindow(reader)).toBe("The attachment source disconnected.");
  link(reader, first);
  expect(CONTENT.equals((await readInWindow(reader)) as Buffer)).toBe(true);
});

const CHUNK_OF_ZEROS = Buffer.alloc(SECURE_ASSET_CHUNK_BYTES).toString("base64");
/**
 * Length and count agree with each other, 50 full chunks, so the announcement looks sound by
 * itself though the first computer holds just 21.
 */
const TOO_LONG = { byteLength: 50 * SECURE_ASSET_CHUNK_BYTES, chunkCount: 50 };

test.each<[string, Buffer, string, Record<string, unknown>]>([
  ["damaged", CONTENT, "asset:download:chunk", { dataBase64: CHUNK_OF_ZEROS }],
  ["longer than the asset", CONTENT.subarray(0, 100), "asset:download:meta", TOO_LONG],
])(
  "a computer gets the whole asset also where a cut has left something %s",
  async (_, content, type, wrong) => {
    await first.client.upload("t", CONTENT);
    // In the second case the whole asset is 100 bytes, one chunk, while up to ten chunks may be
    // left from the first computer. The result must equal this content, with nothing of the
    // leftovers in it.
    await second.client.upload("t", content);
    const cut = link(reader, first, (value) => {
      if (value.index === 10) queueMicrotask(cut);
      return value.type === type ? { ...value, ...wrong } : value;
    });
    expect(await readInWindow(reader)).toBe("The attachment source disconnected.");
    link(reader, second);
    expect(content.equals((await readInWindow(reader)) as Buffer)).toBe(true);
  },
);

// Each row spoils one field in every message of its type, so the first such message is already
// wrong: with index 7, chunk 0 arrives as 7. With no other computer linked, leaving the source
// ends the download.
test.each<[string, Record<string, unknown>]>([
  ["asset:download:meta", { chunkBytes: 16_384 }],
  ["asset:download:meta", { assetId: "other" }],
  ["asset:download:chunk", { dataBase64: '","type":"x' }],
  ["asset:download:chunk", { transferId: "another" }],
  ["asset:download:chunk", { index: 7 }],
])("a source whose %s has %j is left", async (type, wrong) => {
  await first.client.upload("t", CONTENT);
  link(reader, first, (value) => (value.type === type ? { ...value, ...wrong } : value));
  await expect(reader.client.download("asset", 8)).rejects.toThrow(
    "invalid_transfer: The attachment source is unavailable. Reconnect it to continue.",
  );
});

test("a hundred dropped downloads leave nothing open at their source", async () => {
  await first.client.upload("t", CONTENT);
  link(reader, first);
  // The remainders by 3 and 2 mix all four cases: 0 disconnects at once, 1 cancels after the
  // metadata, 2 disconnects after it, 3 cancels at once.
  for (let index = 0; index < 100; index++) {
    startDownload(`r${index}`);
    if (index % 3 > 0) await reader.client.next("asset:download:meta");
    // Cancelled, or gone without a word.
    if (index % 2 > 0) reader.client.send({ type: "asset:transfer:cancel", transferId: `r${index}` });
    else {
      await reader.client.disconnect();
      reader.client = new AssetClient(reader.relay, reader.room);
    }
  }
  // If dropped downloads kept their places at the source, this one would find none free.
  expect(CONTENT.equals(await reader.client.download("asset", 8))).toBe(true);
});
