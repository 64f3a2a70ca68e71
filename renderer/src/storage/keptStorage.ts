import type { DesktopSessionBridge, StoredRecords } from "../bridge/desktopBridge.js";
import {
  DOCUMENT_PINS_PREFIX,
  LEGACY_AUXILIARY_TOKEN_KEY,
  LEGACY_DEVICE_CREDENTIAL_KEY,
  STORAGE_OPEN_LOCK,
  STORAGE_OPENING_LOCK,
  STORED_AT_KEY,
  STORED_KEYS_PREFIX,
} from "./storageKeys.js";
import { awaitOtherPage, LIES_ELSEWHERE, type OverflowingStorage, withOverflow } from "./storageOverflow.js";
import {
  listStorageKeys,
  readStorageKey,
  removeStorageKey,
  type WindowStorage,
  writeStorageKey,
} from "./windowStorage.js";

export interface StorageKeeper extends Pick<DesktopSessionBridge, "readStoredRecords" | "keepStoredRecords"> {
  /** Null while another page has the storage open: then the browser has everything. */
  readStoredAt(): number | null;
}

const OVERFLOW_CHANNEL = "nuvrel.storageOverflow";
/** What one page has restored reaches the others up to a second later. */
const RESTORED_MS = 10_000;
/** A full disk may have room again before anybody writes on. */
const KEEP_AGAIN_MS = 30_000;

const diskFollowers = new Set<(isFull: boolean) => void>();

/** Tells whether what this page has stored is on the disk, or only in the memory; returns what ends it. */
export function followDisk(changed: (isFull: boolean) => void): () => void {
  diskFollowers.add(changed);
  return () => diskFollowers.delete(changed);
}

let ofThisPage: { storage: WindowStorage; overflow: OverflowingStorage } | undefined;

function openPage(keptAt: number | null = null) {
  if (ofThisPage) return ofThisPage;
  const session = globalThis.nuvrelDesktopSession;
  const keeper = session && { ...session, readStoredAt: () => keptAt };
  // Where nobody keeps the records, all have to be in the browser.
  const overflow = keeper
    ? withOverflow(localStorage, isKept, new BroadcastChannel(OVERFLOW_CHANNEL))
    : withOverflow(localStorage, () => false, null);
  ofThisPage = { storage: createKeptStorage(overflow, keeper), overflow };
  return ofThisPage;
}

/** The storage of this page: the one way to it, as what is written past it may be gone after a crash. */
export const openWindowStorage = (): WindowStorage => openPage().storage;

/** To be awaited before the page reads its storage. */
export async function awaitWindowStorage(): Promise<void> {
  const session = globalThis.nuvrelDesktopSession;
  const known = session?.readStoredAt();
  if (session && known?.hasLostBrowser)
    await navigator.locks.request(STORAGE_OPENING_LOCK, () => openInTurn(session));
  else openPage(known?.isOnly ? known.storedAt : null);
  await openPage().overflow.complete(() => (session ? readKept(session).values : {}));
}

/**
 * After a crash the windows come back together. One restores the storage; the other must neither begin before that is there
 * nor do it again, as the first one writes by then.
 */
async function openInTurn(session: DesktopSessionBridge): Promise<void> {
  const { held } = await navigator.locks.query();
  const isOnly = !held?.some(({ name }) => name === STORAGE_OPEN_LOCK);
  const keptAt = session.readStoredAt()?.storedAt ?? 0;
  if (!isOnly) await awaitOtherPage(() => readStoredAt(localStorage) >= keptAt, RESTORED_MS);
  openPage(isOnly ? keptAt : null);
  await new Promise<void>((opened) => {
    void navigator.locks.request(STORAGE_OPEN_LOCK, { mode: "shared" }, () => {
      opened();
      return new Promise(() => {}); // until the page ends
    });
  });
}

/** Tells which key the other window has changed, or null for many; returns what ends it. */
export function followWindowStorage(changed: (key: string | null) => void): () => void {
  const listener = ({ key, storageArea }: StorageEvent) => {
    if (storageArea === localStorage) changed(key);
  };
  addEventListener("storage", listener);
  const stopFollowing = openPage().overflow.follow(changed);
  return () => {
    removeEventListener("storage", listener);
    stopFollowing();
  };
}

/**
 * A browser writes its storage to the disk up to a minute late. When it dies, that minute is gone. So the main process
 * gets each record as well, and gives back what the storage has lost or had no room for.
 */
export function createKeptStorage(
  storage: WindowStorage,
  keeper: StorageKeeper | undefined,
  now: () => number = Date.now,
): WindowStorage {
  if (!keeper) return storage;
  const keptAt = keeper.readStoredAt();
  if (keptAt !== null && keptAt > readStoredAt(storage)) restore(storage, readKept(keeper));
  else if (keptAt !== null) recoverMissing(storage, keeper);
  const changes = new Map<string, string | null>();
  let isSending = false;
  let keepingAgain: ReturnType<typeof setTimeout> | undefined;
  // Unless the main process has it all, what follows would build on something that isn't there. At first it has nothing,
  // while the storage may be that of an earlier version.
  if (keptAt !== null && (keptAt === 0 || keptAt !== readStoredAt(storage)))
    note(new Map(listKeptKeys(storage).map((key) => [key, storage.getItem(key)])), true);

  /** One message at a time, each with all that has changed since the one before. */
  function note(values: ReadonlyMap<string, string | null>, isWhole = false): void {
    const storedAt = Math.max(now(), readStoredAt(storage) + 1);
    writeStorageKey(storage, STORED_AT_KEY, String(storedAt));
    for (const [key, text] of values) changes.set(key, text);
    if (isSending) return;
    isSending = true;
    queueMicrotask(() => void send(isWhole));
  }

  async function send(isWhole: boolean): Promise<void> {
    const records = { storedAt: readStoredAt(storage), values: Object.fromEntries(changes), isWhole };
    changes.clear();
    clearTimeout(keepingAgain);
    try {
      const isKept = await keeper!.keepStoredRecords(records);
      if (!isKept) keepingAgain = setTimeout(() => note(new Map()), KEEP_AGAIN_MS);
      for (const follower of diskFollowers) follower(!isKept);
    } catch {
      return; // the application has ended
    }
    if (changes.size > 0) return send(false);
    isSending = false;
  }

  return {
    get length() {
      return storage.length;
    },
    key: (index) => storage.key(index),
    getItem: (key) => storage.getItem(key),
    setItem(key, text) {
      storage.setItem(key, text);
      if (isKept(key)) note(new Map([[key, text]]));
    },
    removeItem(key) {
      storage.removeItem(key);
      if (isKept(key)) note(new Map([[key, null]]));
    },
  };
}

/** Everything but the secrets that earlier versions left there. */
export const isKept = (key: string): boolean =>
  key.startsWith(STORED_KEYS_PREFIX) &&
  ![STORED_AT_KEY, LEGACY_DEVICE_CREDENTIAL_KEY, LEGACY_AUXILIARY_TOKEN_KEY].includes(key);

const listKeptKeys = (storage: WindowStorage): string[] =>
  listStorageKeys(storage, STORED_KEYS_PREFIX).filter(isKept);

const readStoredAt = (storage: WindowStorage): number => Number(readStorageKey(storage, STORED_AT_KEY)) || 0;

/** Fails where it is refused: for that, nobody's records may be emptied. */
function readKept(keeper: Pick<StorageKeeper, "readStoredRecords">): StoredRecords {
  const kept = keeper.readStoredRecords();
  if (!kept) throw new Error("The stored records could not be read.");
  return kept;
}

/** Empties the storage first: beside the earlier records there may be no room. Cut off in between, it begins again. */
function restore(storage: WindowStorage, { storedAt, values }: StoredRecords): void {
  for (const key of listKeptKeys(storage)) removeStorageKey(storage, key);
  const areStored = Object.entries(values).map(([key, text]) => writeStorageKey(storage, key, text ?? ""));
  if (areStored.every(Boolean)) writeStorageKey(storage, STORED_AT_KEY, String(storedAt));
}

/** A main process that was killed may lack the last changes, but still has what lay with it alone. */
function recoverMissing(storage: WindowStorage, keeper: StorageKeeper): void {
  const missing = listKeptKeys(storage).filter((key) => storage.getItem(key) === LIES_ELSEWHERE);
  if (missing.length === 0) return;
  const { values } = readKept(keeper);
  for (const key of missing) {
    const text = values[key];
    if (typeof text === "string") storage.setItem(key, text);
    else storage.removeItem(key);
  }
  // An earlier journal may name pins that the last one no longer did. What no journal names goes with the next change.
  for (const [key, text] of Object.entries(values))
    if (key.startsWith(DOCUMENT_PINS_PREFIX) && text !== null && storage.getItem(key) === null)
      writeStorageKey(storage, key, text);
}
