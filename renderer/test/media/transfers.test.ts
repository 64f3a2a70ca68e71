/*
 * Sends attachments between windows through a real relay and checks that they arrive whole, also
 * when connections break, disks or rooms are full, or windows restart. Content goes either as
 * sealed messages over the socket or in larger pieces over a bridge to the relay's own store. Each
 * test starts with an empty relay; windows put on the shared list are disconnected before it
 * closes. Most checks compare hashes, the files in the relay's folder or the list of sent
 * messages, which tells whether work was repeated.
 */
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { SECURE_ASSET_CHUNK_BYTES as CHUNK, type RoomPeer } from "@vantorel/protocol";
import { ManualClock } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AttachmentsBridge, DownloadsBridge } from "../../src/bridge/desktopBridge.js";
import { MediaDatabase } from "../../src/media/store/mediaDatabase.js";
import {
  CODE,
  createContent,
  fileAttachment,
  PNG,
  pictureAttachment,
  sha256,
  startTestRelay,
  TestWindow,
} from "./testWindow.js";

let relay: Awaited<ReturnType<typeof startTestRelay>>;
let windows: TestWindow[];
/**
 * Without a bridge the window has just its socket. It is listed before it connects, so that it is
 * cleaned up even when connecting fails.
 */
const open = (clientId: string, attachmentsBridge?: AttachmentsBridge) => {
  const window = new TestWindow(relay.url, clientId, undefined, {
    attachmentsBridge: () => attachmentsBridge,
  });
  windows.push(window);
  return window.connect();
};
beforeEach(async () => {
  relay = await startTestRelay();
  windows = [];
});
afterEach(async () => {
  for (const window of windows) window.disconnect();
  await relay.close();
});

/**
 * A room that has stored nothing may have no folder, which counts as empty. Sorting is needed
 * because the order of a folder listing isn't fixed.
 */
const stored = async () => (await readdir(join(relay.folder, CODE)).catch(() => [])).sort();

// The lengths lie at the edges: nothing, one byte, a full chunk, and one byte into another. Over
// the bridge a piece is eight chunks, so 32 chunks fill four pieces and 35 chunks and a byte need
// a fifth.
test.each([
  [0, "sealed"],
  [1, "sealed"],
  [CHUNK, "sealed"],
  [20 * CHUNK + 1, "sealed"],
  [0, "over the bridge"],
  [32 * CHUNK, "over the bridge"],
  [35 * CHUNK + 1, "over the bridge"],
  [20 * CHUNK, "past a full disk"],
])("%i bytes reach the other window as they were, %s", async (length, way) => {
  const bridge = way === "sealed" ? undefined : relay.attachments;
  // A read that gives null says that the bridge can't deliver, and the content has to arrive all
  // the same.
  const read = way === "past a full disk" ? async () => null : relay.attachments.read;
  // The sender keeps the whole bridge; just the receiver's reading is replaced. Without a bridge
  // the expression stays undefined.
  const [one, other] = [await open("one", bridge), await open("other", bridge && { ...bridge, read })];
  const attachment = fileAttachment("file");
  const content = createContent(length);
  await one.share(attachment, content);
  expect(sha256(await other.load(attachment))).toBe(sha256(content));
});

test("an upload and a download that are cut go on from there", async () => {
  const [one, other] = [await open("one"), await open("other")];
  const attachment = fileAttachment("file");
  const content = createContent(40 * CHUNK);
  /** Cuts the window off when it gets the message of that type for the given time. */
  const cutAt = (window: TestWindow, type: string, count: number) => {
    let left = count;
    window.onMessage = (message) => {
      // Messages of other types don't count. After the cut the number goes below zero, so it
      // happens once.
      if (message.type !== type || --left !== 0) return;
      // The message that triggers the cut is lost to the window, because TestWindow checks its
      // current socket after this hook.
      window.disconnect();
      void window.connect();
    };
  };
  const countSent = (window: TestWindow, type: string) =>
    window.sent.filter((sent) => sent.startsWith(type)).length;

  cutAt(one, "asset:upload:ack", 20);
  await one.share(attachment, content);
  // One start for the first connection and one for the second, which goes on with the same upload.
  expect(countSent(one, "asset:upload:start")).toBe(2);
  // What was under way when it was cut is all that may be sent again.
  expect(countSent(one, "asset:upload:chunk")).toBeLessThanOrEqual(40 + 8);
  cutAt(other, "asset:download:chunk", 20);
  expect(sha256(await other.load(attachment))).toBe(sha256(content));
  expect(countSent(other, "asset:download:start")).toBe(2);
  // The twentieth chunk is lost unacknowledged: 19 acknowledgements come before the cut and 21
  // after it. A download begun anew would need more.
  expect(countSent(other, "asset:download:ack")).toBe(40);
});

test("over the bridge, an upload outlives the connection on which it began", async () => {
  const indexes: number[] = [];
  // The type is written out because the bridge refers to the window inside its own initializer,
  // where it can't be inferred.
  const window: TestWindow = await open("one", {
    ...relay.attachments,
    append(transferId, index, bytes) {
      // push returns the new length, so the connection is cut at the second piece, before that
      // piece is handed on.
      if (indexes.push(index) === 2) {
        window.disconnect();
        void window.connect();
      }
      return relay.attachments.append(transferId, index, bytes);
    },
  });
  await window.share(fileAttachment("file"), createContent(30 * CHUNK));
  // The index counts chunks, eight to a piece: 30 chunks make three full pieces and one of six.
  // Each start appears once, so no piece went twice.
  expect(indexes).toEqual([0, 8, 16, 24]);
  expect(await stored()).toEqual(["file.asset", "file.json"]);
});

test("the progress of a file that the relay has loaded from another computer doesn't begin anew", async () => {
  const attachment = fileAttachment("file");
  await (await open("one")).share(attachment, createContent(24 * CHUNK));
  const progress: (number | undefined)[] = [];
  const other: TestWindow = await open("other", {
    ...relay.attachments,
    async read(...place) {
      // Noted before each answer, so every entry shows what the answers before it have led to.
      progress.push(other.view([attachment]).read()[attachment.id]?.progress);
      // The first answer plays a relay that is still loading the file itself and has half of it,
      // with no bytes to hand over yet.
      return progress.length === 1
        ? { arrivedBytes: 12 * CHUNK, byteLength: 24 * CHUNK }
        : relay.attachments.read(...place);
    },
  });
  await other.load(attachment);
  // After 12 of 24 chunks the figure is 50. The first real piece makes 8 of 24, or 33 percent, and
  // doesn't lower it; the second makes 16 of 24, or 66.
  expect(progress).toEqual([undefined, 50, 50, 66]);
});

test("an upload that is cut before the relay's last answer isn't sent again", async () => {
  const window = await open("one");
  // The relay has the whole file by then, but its answer is lost with the connection. The window
  // has to learn on the next one that nothing is left to send.
  window.onMessage = ({ type }) => {
    if (type !== "asset:upload:complete") return;
    window.disconnect();
    void window.connect();
  };
  await window.share(fileAttachment("file"), createContent(20 * CHUNK));
  expect(window.sent.filter((sent) => sent === "asset:upload:chunk")).toHaveLength(20);
});

test("of ten files dropped at once all arrive, and a picture that somebody waits for comes before the rest", async () => {
  const [one, other] = [await open("one"), await open("other")];
  const files = Array.from({ length: 10 }, (_, index) => fileAttachment(`file-${index}`));
  const contents = files.map(() => createContent(5 * CHUNK));
  await Promise.all(files.map((file, index) => one.share(file, contents[index]!)));
  const arrived: string[] = [];
  // Not awaited, so that the background work is under way when the last file of its list is asked
  // for.
  const background = other.replicate(...files).then(() => arrived.push("all"));
  await other.load(files[9]!).then(() => arrived.push("wanted"));
  await background;
  expect(arrived).toEqual(["wanted", "all"]);
  for (const [index, file] of files.entries())
    expect(sha256(await other.load(file))).toBe(sha256(contents[index]!));
});

/**
 * The signature and the two sizes are all there is; no picture data follows.
 */
const HUGE_GIF = new Uint8Array([...Buffer.from("GIF89a"), 255, 255, 255, 255]);
// The first is refused for its dimensions under the usual limits. The second has 33 bytes where
// nine are allowed.
test.each<[string, object, Uint8Array<ArrayBuffer>, string]>([
  ["too many pixels", {}, HUGE_GIF, "Image dimensions exceed the safe rendering limit."],
  ["too large", { maxAssetSizeBytes: 9 }, new Uint8Array(PNG), "Asset exceeds the maximum local asset size."],
])(
  "a refused picture (%s) is shown with a mark, leaves nothing behind and isn't sent again",
  async (_, limits, content, message) => {
    // The limits are fixed when a relay starts, so the one from the setup is replaced before a
    // window opens. The teardown closes the new one.
    await relay.close();
    relay = await startTestRelay(limits);
    const window = await open("one");
    const picture = pictureAttachment("picture");
    const view = window.view([picture]);
    const close = view.open();
    await expect(window.share(picture, content)).rejects.toThrow(message);
    // The window still has its own copy, so the picture is ready to be seen and carries the reason
    // why others don't get it.
    expect(view.read()).toEqual({
      [picture.id]: expect.objectContaining({ status: "ready", url: expect.any(String), unshared: message }),
    });
    expect(await stored()).toEqual([]);
    window.sent = [];
    await window.replicate(picture);
    // A real second, in which a repeated attempt would show up among the messages.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    expect(window.sent).not.toContain("asset:upload:start picture");
    close();
  },
);

test("a picture for which there is no room says so, and is sent by itself as soon as there is", async () => {
  await relay.close();
  let late = 0;
  // The relay asks for the time at each use, so raising the variable later moves its clock on
  // while the window's clock stays as it is.
  relay = await startTestRelay({ maxAssetsPerRoom: 1, now: () => Date.now() + late });
  const window = await open("one");
  // Takes the only place in the room.
  await window.share(fileAttachment("former"), createContent(9));
  const picture = pictureAttachment("picture");
  const view = window.view([picture]);
  const reason = "This Vantorel group has reached its local asset count limit.";
  await expect(window.share(picture, new Uint8Array(PNG))).rejects.toThrow(reason);
  expect(view.read()[picture.id]).toMatchObject({ status: "ready", unshared: reason });
  // Names the picture alone as being in use, so the former file can make way once enough time has
  // passed for the relay.
  await window.replicate(picture);
  late = 60_000; // no note has the other one
  // The window's pauses run in real time here, which is why this may take many seconds. Nothing in
  // the test asks for the upload again.
  await vi.waitFor(async () => expect(await stored()).toEqual(["picture.asset", "picture.json"]), 20_000);
  await vi.waitFor(() => expect(view.read()[picture.id]).not.toHaveProperty("unshared"));
});

test("when one file arrives, a window asks for that one alone", async () => {
  const [one, other] = [await open("one"), await open("other")];
  const files = Array.from({ length: 20 }, (_, index) => fileAttachment(`file-${index}`));
  // The last one is still on its way from somebody.
  const missing = files.at(-1)!;
  // Files 0 to 17 are there at first, file 18 follows below, and file 19 is missing until the end.
  await Promise.all(files.slice(0, 18).map((file) => one.share(file, createContent(9))));
  await other.replicate(...files);
  // Emptied after the first round, so that what follows shows just the questions caused by the new
  // file.
  other.sent = [];
  await one.share(files[18]!, createContent(9));
  await other.replicate(...files);
  await other.replicate(...files);
  // Messages that name an asset contain a space; acknowledgements and the like don't. The set lets
  // one request appear more than once.
  const asked = new Set(other.sent.filter((sent) => sent.includes(" ")));
  expect([...asked]).toEqual(["asset:download:start file-18"]);
  await one.share(missing, createContent(9));
  // The news of the upload reaches the other window a little later, so it is asked to replicate
  // until it knows.
  await vi.waitFor(async () => {
    await other.replicate(...files);
    expect(other.sent).toContain("asset:download:start file-19");
  });
});

test("what was inserted without a connection is there after a restart, and sent as soon as there is one", async () => {
  // One factory shared by several windows plays the disk that outlives a restart.
  const database = new (await import("fake-indexeddb")).IDBFactory();
  const before = new TestWindow(relay.url, "one", database);
  const picture = pictureAttachment("picture");
  await before.share(picture, new Uint8Array(PNG));
  await vi.waitFor(async () => {
    // A new window for each attempt has an empty memory and no connection, so the picture can come
    // from nowhere but the database. Attempts repeat until the write has finished.
    const after = new TestWindow(relay.url, "one", database);
    expect(await after.load(picture)).toEqual(PNG);
  });
  const after = new TestWindow(relay.url, "one", database);
  windows.push(after);
  const view = after.view([picture]);
  const close = view.open();
  // Ready before there is a connection, from what was stored.
  await vi.waitFor(() => expect(view.read()[picture.id]).toMatchObject({ status: "ready" }));
  await after.connect();
  await after.replicate(picture);
  expect(await stored()).toEqual(["picture.asset", "picture.json"]);
  close();
});

test("what no note holds any more leaves the window at its next start, unless the relay lacks it", async () => {
  const database = new (await import("fake-indexeddb")).IDBFactory();
  const before = await new TestWindow(relay.url, "one", database).connect();
  windows.push(before);
  const [held, deleted, unsent] = ["held", "deleted", "unsent"].map((id) => fileAttachment(id));
  const content = createContent(9);
  for (const file of [held!, deleted!]) await before.share(file, content);
  // Stored in the window without being sent, so the relay doesn't have it.
  await before.media.keepContent(CODE, "unsent", new Blob([content]));
  before.disconnect();

  const after = await new TestWindow(relay.url, "one", database).connect();
  windows.push(after);
  // Tells the window what the notes hold now. The deleted file isn't named and goes; the unsent
  // one isn't named either, but this copy is the last.
  await after.replicate(held!);
  // A database object of its own looks at the storage directly, without causing the window to load
  // anything.
  const kept = new MediaDatabase(database);
  await vi.waitFor(async () => expect(await kept.listStored(CODE)).toEqual(["held", "unsent"]));
  // As when its deletion is taken back.
  await after.replicate(held!, deleted!, unsent!);
  // The deleted file comes back from the relay, which still has it.
  expect(await kept.listStored(CODE)).toEqual(["deleted", "held", "unsent"]);
});

test("who inserts a file and closes the window at once still has it", async () => {
  const database = new (await import("fake-indexeddb")).IDBFactory();
  const before = new TestWindow(relay.url, "one", database);
  const content = createContent(9);
  // Not awaited, as when the window closes right after. Waiting for the keeping alone has to be
  // enough.
  void before.share(fileAttachment("file"), content);
  await before.media.finishKeeping();
  const after = new TestWindow(relay.url, "one", database);
  expect(sha256(await after.load(fileAttachment("file")))).toBe(sha256(content));
});

test("an upload whose connection stays away goes on with the next one, however late", async () => {
  const clock = new ManualClock();
  const window = new TestWindow(relay.url, "one", undefined, { clock });
  windows.push(window);
  await window.connect();
  const file = fileAttachment("file");
  let left = 20;
  window.onMessage = ({ type }) => {
    // Cuts at the twentieth acknowledgement and doesn't reconnect, unlike the earlier tests.
    if (type === "asset:upload:ack" && --left === 0) window.disconnect();
  };
  const sharing = window.share(file, createContent(40 * CHUNK));
  await vi.waitFor(() => expect(left).toBeLessThan(1), 10_000);
  // Real time for the window to notice the cut and begin to wait; the clock must not move before
  // that.
  await new Promise((resolve) => setTimeout(resolve, 20));
  // Ends the wait for a connection. The share then resolves although the file hasn't arrived, and
  // the later replication completes it.
  clock.advance(30_000);
  await sharing;
  await window.connect();
  await window.replicate(file);
  expect(await stored()).toEqual(["file.asset", "file.json"]);
  // The second attempt continued: beyond the 40 chunks, at most the eight under way at the cut
  // went twice.
  expect(window.sent.filter((sent) => sent === "asset:upload:chunk").length).toBeLessThanOrEqual(40 + 8);
});

test("an upload that was cut too often holds up nobody: the next one goes on with it", async () => {
  const window = await open("one");
  const file = fileAttachment("file");
  let acknowledged = 0;
  // Each new connection is there before the window hears of the end of the last.
  window.onMessage = ({ type }) => {
    // Connects anew at acknowledgements 10, 20, 30 and 40, without a disconnect first. The old
    // socket stays open, but its messages no longer reach the media code.
    if (type === "asset:upload:ack" && ++acknowledged % 10 === 0 && acknowledged <= 40) void window.connect();
  };
  await window.share(file, createContent(100 * CHUNK));
  // The share has ended before all hundred chunks were acknowledged, so it gave up instead of
  // waiting on.
  expect(acknowledged).toBeLessThan(100);
  await window.replicate(file);
  // The relay may not have heard yet of the end of the last connection; the window tries again by itself.
  await vi.waitFor(async () => expect(await stored()).toEqual(["file.asset", "file.json"]), 10_000);
});

test("a preview takes the place of its picture when it comes, and gives it back when it can't be shown", async () => {
  const [one, other] = [await open("one"), await open("other")];
  const picture = pictureAttachment("picture");
  await one.share(picture, new Uint8Array(PNG));
  const view = other.view([picture]);
  const close = view.open();
  const shown = () => vi.waitFor(() => expect(view.read()[picture.id]).toMatchObject({ status: "ready" }));
  await shown();
  expect(view.read()[picture.id]).toMatchObject({ sourceAssetId: "picture" });

  // The preview belongs to the picture by its asset id with "-preview" at the end; the view was
  // made for the picture alone.
  const preview = { ...pictureAttachment("picture-preview"), name: "preview.png" };
  await one.media.uploadMediaAsset(CODE, one.access, preview, new Blob([PNG]));
  // The other window learns of the preview some time after the upload, so replication is repeated
  // until it is shown.
  await vi.waitFor(async () => {
    await other.replicate(picture);
    expect(view.read()[picture.id]).toMatchObject({ status: "ready", sourceAssetId: "picture-preview" });
  });
  // Names the picture's own asset although the preview is on show, and still it is the preview
  // that is given up.
  const detail = { attachmentId: picture.id, assetId: "picture" };
  // Two views of one picture both say that it failed.
  for (const _ of [1, 2])
    other.events.dispatchEvent(new CustomEvent("nuvrel-media-render-error", { detail }));
  await shown();
  expect(view.read()[picture.id]).toMatchObject({ sourceAssetId: "picture" });
  close();
});

test("what nobody has is asked for again as soon as somebody comes, and not whenever somebody writes", async () => {
  const clock = new ManualClock(); // no pause ends
  const window = new TestWindow(relay.url, "one", undefined, { clock });
  windows.push(window);
  await window.connect();
  // Tells whether replicating made the window send anything, by comparing the number of messages
  // before and after.
  const asksAgain = async () => {
    const { length } = window.sent;
    await window.replicate(fileAttachment("file"));
    return window.sent.length > length;
  };
  // The first call learns that nobody has the file. The second remembers that and stays silent, as
  // the clock stands still.
  expect([await asksAgain(), await asksAgain()]).toEqual([true, false]);
  let peers: RoomPeer[] = [];
  window.onMessage = (message) => {
    // The parentheses are needed: a statement that starts with a brace would be read as a block.
    if (message.type === "peers:updated") ({ peers } = message);
  };
  await open("other");
  // The newcomer is announced a moment after it has connected, so this repeats until the window
  // has heard of it.
  await vi.waitFor(async () => expect(await asksAgain()).toBe(true));
  const writing = peers.map((peer) => ({ ...peer, isEditing: true }));
  // Handed straight to the media code as if the relay had sent it: the same two peers, now
  // writing. Nobody has come, so there is no reason to ask.
  window.media.routeSecureAssetMessage({ type: "peers:updated", peers: writing });
  expect([writing.length, await asksAgain()]).toEqual([2, false]);
});

test("a save that the user gives up ends at the relay too", async () => {
  const begin = vi.fn(async () => ({ canceled: true }) as const);
  // The bridge has no other method, so any attempt to write after the refusal would fail.
  const bridge = { begin } as unknown as DownloadsBridge;
  const window = new TestWindow(relay.url, "one", undefined, { downloadsBridge: () => bridge });
  windows.push(window);
  await window.connect();
  const file = fileAttachment("file");
  const content = createContent(20 * CHUNK);
  await window.share(file, content);
  // Giving up counts as handled, so the result is true and not an error.
  expect(await window.media.saveAttachmentToDisk(CODE, window.access, file)).toBe(true);
  // The length and the hash are known before any content is written, so they come ahead of the
  // user's choice.
  expect(begin).toHaveBeenCalledWith({
    name: "file.bin",
    byteLength: content.length,
    sha256: sha256(content),
  });
  expect(window.sent.at(-1)).toBe("asset:transfer:cancel");
});

test("a file that the relay has lost is saved from this window", async () => {
  const saved: Uint8Array[] = [];
  const bridge = {
    begin: async () => ({ canceled: false, id: "save" }),
    // void drops the new length that push returns, so the promise resolves to nothing.
    append: async (_id: string, _index: number, bytes: Uint8Array) => void saved.push(bytes),
    finish: vi.fn(),
  };
  const window = new TestWindow(relay.url, "one", undefined, {
    downloadsBridge: () => bridge as unknown as DownloadsBridge,
  });
  windows.push(window);
  await window.connect();
  const file = fileAttachment("file");
  const content = createContent(3 * CHUNK);
  await window.share(file, content);
  // Overwrites the relay's copy after the upload, so it matches neither the length nor the hash.
  // The window still has what it shared.
  await writeFile(join(relay.folder, CODE, "file.asset"), "damaged");
  expect(await window.media.saveAttachmentToDisk(CODE, window.access, file)).toBe(true);
  expect(sha256(Buffer.concat(saved))).toBe(sha256(content));
  // The pieces together give the original content, and the save is finished once, so no damaged
  // bytes went into it.
  expect(bridge.finish).toHaveBeenCalledOnce();
});
