/*
 * Checks how a browser's storage, which may be full or behind after a crash, is combined with
 * records held by a keeper outside it. open() puts withOverflow around a MemoryStorage and
 * createKeptStorage around that; opening again over the same kept records plays a restart. Changes
 * are handed to the keeper after the writes, so the tests await delivered() before they look at
 * kept or messages. These two and the time are shared by the helpers and set anew before each
 * test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { StoredRecords } from "../../src/bridge/desktopBridge.js";
import { createKeptStorage, followDisk, isKept } from "../../src/storage/keptStorage.js";
import { type OverflowChannel, withOverflow } from "../../src/storage/storageOverflow.js";
import { listStorageKeys } from "../../src/storage/windowStorage.js";
import { MemoryStorage } from "../support/memoryStorage.js";

let kept: StoredRecords;
let messages: StoredRecords[];
let time: number;
/**
 * Its methods look up kept when they are called, so copies made by spreading the keeper still see
 * the current records.
 */
const keeper = {
  readStoredAt: (): number | null => kept.storedAt,
  readStoredRecords: () => kept,
  async keepStoredRecords(changes: StoredRecords) {
    messages.push(changes);
    // A whole message starts from nothing; another is laid over what is known, and null marks a
    // removal. So a "1" and b "2" followed by b null and c "3" leave a "1" and c "3".
    const known = { ...(changes.isWhole ? {} : kept.values), ...changes.values };
    const values = Object.fromEntries(Object.entries(known).filter(([, text]) => text !== null));
    kept = { storedAt: changes.storedAt, values };
    return true;
  },
};
/**
 * Without a channel there is no other window to ask, so what the browser lacks can come from the
 * keeper alone.
 */
const open = (browser: MemoryStorage, itsKeeper = keeper) =>
  createKeptStorage(withOverflow(browser, isKept, null), itsKeeper, () => time);
/**
 * setImmediate runs after the promise callbacks that are already queued, which lets a pending
 * hand-over finish.
 */
const delivered = () => new Promise((resolve) => setImmediate(resolve));
beforeEach(() => {
  kept = { storedAt: 0, values: {} };
  messages = [];
  time = 100;
});

test("what the browser had yet to write to its disk is there again after a crash, and what was removed is not", async () => {
  // The state of the disk at the crash. Each page gets a copy, so nothing that a page writes ever
  // arrives here.
  const disk = new MemoryStorage([
    ["nuvrel.journal", "h"],
    ["nuvrel.queue", "sent"],
    ["nuvrel.untouched", "since an earlier version"],
  ]);
  const storage = open(new MemoryStorage(disk));
  storage.setItem("nuvrel.journal", "hello");
  storage.removeItem("nuvrel.queue");
  await delivered();
  // This copy still says "h" and "sent"; the newer text and the removal have to come from the
  // keeper.
  const restored = open(new MemoryStorage(disk));
  expect(["nuvrel.journal", "nuvrel.queue"].map(restored.getItem)).toEqual(["hello", null]);
  expect(restored.getItem("nuvrel.untouched")).toBe("since an earlier version");
  // Whatever follows builds on all of it, also after another crash.
  await delivered();
  expect(["nuvrel.journal", "nuvrel.queue"].map(open(new MemoryStorage(disk)).getItem)).toEqual([
    "hello",
    null,
  ]);
});

test("what has room in a full storage comes back in any order", () => {
  const values = { "nuvrel.journal": "a long text", "nuvrel.queue": "" };
  kept = { storedAt: 50, values };
  // The old text takes up 11 of 15 characters. Putting the journal in first would need 22, so the
  // queue has to be emptied before it, against the order in which the records are listed.
  const full = new MemoryStorage([
    ["nuvrel.journal", ""],
    ["nuvrel.queue", "a long text"],
  ]);
  full.capacity = 15;
  const restored = open(full);
  expect(Object.keys(values).map(restored.getItem)).toEqual(Object.values(values));
});

test("what a full storage has no room for is there in all windows, also later ones and after a restart", async () => {
  const browser = new MemoryStorage();
  browser.capacity = 40;
  const channels: OverflowChannel[] = [];
  const openPage = (isFirst = false) => {
    const channel: OverflowChannel = {
      onmessage: null,
      // Delivers at once and to the other pages, not to the sender, as a BroadcastChannel also
      // leaves out its own object.
      postMessage(data) {
        for (const other of channels)
          if (other !== channel) other.onmessage?.call(null as never, { data } as MessageEvent);
      },
    };
    channels.push(channel);
    // Pages after the first get null here, and so have to learn from the other pages what the
    // browser lacks.
    const readStoredAt = () => (isFirst ? kept.storedAt : null);
    const storage = withOverflow(browser, isKept, channel);
    return createKeptStorage(storage, { ...keeper, readStoredAt }, () => time);
  };
  // 110 characters can't fit into a browser that takes 40.
  const long = "handwriting".repeat(10);
  const [main, board] = [openPage(true), openPage()];
  board.setItem("nuvrel.pins", long);
  board.setItem("nuvrel.journal", "short");
  expect([main, openPage()].map((page) => page.getItem("nuvrel.pins"))).toEqual([long, long]);
  expect(listStorageKeys(main, "nuvrel.").toSorted()).toEqual([
    "nuvrel.journal",
    "nuvrel.pins",
    "nuvrel.storedAt",
  ]);
  await delivered();
  // Cuts the earlier pages off, so the next one can get the long text from the keeper alone.
  channels.length = 0;
  const next = openPage(true);
  expect(next.getItem("nuvrel.pins")).toBe(long);
  // This key isn't one that may lie elsewhere, so the error of the full storage has to reach the
  // caller and not be swallowed.
  expect(() => next.setItem("secret", long)).toThrow();
  next.removeItem("nuvrel.pins");
  await delivered();
  expect([next, openPage(true)].map((page) => page.getItem("nuvrel.pins"))).toEqual([null, null]);
});

test("a page that is loaded anew has what the browser lacks before anybody reads it, also when no other page is left", async () => {
  const browser = new MemoryStorage();
  browser.capacity = 60;
  // Real channels deliver later, not during the call, which is why the pages below are awaited.
  const channels: BroadcastChannel[] = [];
  const openPage = () => {
    channels.push(new BroadcastChannel("pages"));
    return withOverflow(browser, isKept, channels.at(-1)!);
  };
  // splice empties the list while handing out its channels, so none is closed twice.
  const closePages = () => {
    for (const channel of channels.splice(0)) channel.close();
  };
  const journal = "handwriting".repeat(10);
  const other = openPage();
  other.setItem("nuvrel.journal", journal);
  const page = openPage();
  // The callback is the last resort. As long as another page can answer, it must not be called.
  await page.complete(() => {
    throw new Error("nobody has to ask");
  });
  expect(page.getItem("nuvrel.journal")).toBe(journal);

  const changed = vi.fn();
  page.follow(changed);
  other.setItem("nuvrel.journal", `${journal}!`);
  await vi.waitFor(() => expect(changed).toHaveBeenCalledWith("nuvrel.journal"));
  expect(page.getItem("nuvrel.journal")).toBe(`${journal}!`);

  // This text is too long for the browser and no callback offers it later, so it goes when the
  // pages close.
  other.setItem("nuvrel.lost", journal);
  closePages();
  const next = openPage();
  await next.complete(() => ({ "nuvrel.journal": journal }));
  // What can't be found any more reads as null, not as the sign that the browser still has in its
  // place.
  expect(["nuvrel.journal", "nuvrel.lost"].map(next.getItem)).toEqual([journal, null]);
  closePages();
});

test("where a full storage has no room for a sign, or for what can't lie elsewhere, it gets some", () => {
  const browser = new MemoryStorage([["other", "1"]]);
  // "other" takes one character, and the two pins and the history fill the remaining 20. Each
  // record after them finds no room until something is moved out.
  browser.capacity = 21;
  const page = withOverflow(browser, isKept, null);
  const records = {
    "nuvrel.documentPins.1": "01234",
    "nuvrel.documentPins.2": "56789",
    "nuvrel.relayHistory": "0123456789",
    "nuvrel.documentJournal": "handwriting",
    "nuvrel.queue": "word",
    "nuvrel.storedAt": "100",
  };
  for (const [key, text] of Object.entries(records)) page.setItem(key, text);
  expect(Object.keys(records).map(page.getItem)).toEqual(Object.values(records));
  // These two have to be in the browser itself, so others must make way for them. Reading through
  // the page wouldn't show the difference.
  expect(["nuvrel.relayHistory", "nuvrel.storedAt"].map(browser.getItem), "what others may write").toEqual([
    "0123456789",
    "100",
  ]);
  // What has to stay in the browser is already longer than this, so moving things out can't help
  // and the write must fail openly.
  browser.capacity = 3;
  expect(() => page.setItem("nuvrel.last", "words")).toThrow();
});

test("what lies with the main process alone is there again although that was killed before the last letter", async () => {
  const browser = new MemoryStorage();
  browser.capacity = 40;
  const pins = "handwriting".repeat(10);
  open(browser).setItem("nuvrel.pins", pins);
  await delivered();
  // A promise that doesn't settle: the message is lost, and kept stays as the earlier session left
  // it.
  const killed = { ...keeper, keepStoredRecords: () => new Promise<boolean>(() => {}) };
  open(browser, killed).setItem("nuvrel.journal", "a letter");
  // The browser has had a later write than the keeper, yet the pins exist at the keeper alone and
  // must not be discarded as outdated.
  expect(open(browser).getItem("nuvrel.pins")).toBe(pins);
  await delivered();
  expect(kept.values).toEqual({ "nuvrel.pins": pins, "nuvrel.journal": "a letter" });
});

test("a journal that lay with a killed main process alone comes back with the pins that it names", async () => {
  const browser = new MemoryStorage();
  browser.capacity = 40;
  // The journal has 90 characters and lies with the keeper; the short pins fit into the browser.
  const earlier = { "nuvrel.documentPins.1": "pins", "nuvrel.documentJournal": "names 1, ".repeat(10) };
  const storage = open(browser);
  for (const [key, text] of Object.entries(earlier)) storage.setItem(key, text);
  await delivered();
  const killed = open(browser, { ...keeper, keepStoredRecords: () => new Promise<boolean>(() => {}) });
  killed.setItem("nuvrel.documentPins.2", "pins");
  killed.setItem("nuvrel.documentJournal", "names 2, ".repeat(10));
  // The browser loses the first pins, but the keeper doesn't hear of it. As the second journal is
  // lost, the first one comes back and needs them again.
  killed.removeItem("nuvrel.documentPins.1");
  const restored = open(browser);
  expect(Object.keys(earlier).map(restored.getItem)).toEqual(Object.values(earlier));
});

test("a storage that is newer than what the main process has stays, and is handed over whole", async () => {
  const storage = open(new MemoryStorage());
  storage.setItem("nuvrel.journal", "old");
  await delivered();
  // Its time of 200 is later than the 100 at which the keeper got "old", so the browser's text
  // wins.
  const newer = new MemoryStorage([
    ["nuvrel.journal", "new"],
    ["nuvrel.storedAt", "200"],
  ]);
  expect(open(newer).getItem("nuvrel.journal")).toBe("new");
  await delivered();
  expect(kept.values).toEqual({ "nuvrel.journal": "new" });
  messages = [];
  // Both sides now agree, so opening the storage once more has nothing to send.
  open(newer);
  await delivered();
  expect(messages).toEqual([]);
});

test("secrets of earlier versions and what isn't ours stay in the window; a burst is one message", async () => {
  const storage = open(new MemoryStorage([["nuvrel.desktopDeviceCredential", "secret"]]));
  await delivered();
  // Drops what the opening itself has sent, so that the writes below alone are compared.
  messages = [];
  storage.setItem("nuvrel.desktopAuxiliaryToken", "secret");
  storage.setItem("other", "1");
  for (const text of ["a", "ab", "abc"]) storage.setItem("nuvrel.journal", text);
  await delivered();
  // Three writes to one key end up as its last text. The token isn't sent although its key begins
  // like the kept ones.
  expect(messages).toEqual([
    { storedAt: expect.any(Number), values: { "nuvrel.journal": "abc" }, isWhole: false },
  ]);
  expect(JSON.stringify(kept)).not.toContain("secret");
});

test("what a full disk has refused is kept as soon as there is room, also when nobody writes on, and the window hears of both", async () => {
  // setImmediate stays real, because delivered() would wait forever on a faked one.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  let isFull = true;
  const told: boolean[] = [];
  const stopFollowing = followDisk((full) => told.push(full));
  // The keeper still takes the message, but false reports that the disk has refused it.
  const keepStoredRecords = async (changes: StoredRecords) => {
    await keeper.keepStoredRecords(changes);
    return !isFull;
  };
  open(new MemoryStorage(), { ...keeper, keepStoredRecords }).setItem("nuvrel.journal", "hello");
  await delivered();
  isFull = false;
  // No write follows, so a timer has to try again. The second minute shows that the good news
  // isn't repeated.
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told).toEqual([true, false]);
  stopFollowing();
  vi.useRealTimers();
});
