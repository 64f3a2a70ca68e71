import { isRecord } from "@vantorel/protocol";
import { DOCUMENT_PINS_PREFIX } from "./storageKeys.js";
import { listStorageKeys, removeStorageKey, type WindowStorage, writeStorageKey } from "./windowStorage.js";

/** Between the pages of this desktop; each hears only what others post. */
export type OverflowChannel = Pick<BroadcastChannel, "postMessage" | "onmessage">;

/**
 * Stands in the browser's storage for a record that lies elsewhere, and is read until that has come here: what was removed
 * has nothing there.
 */
export const LIES_ELSEWHERE = "\0";

/** The other page answers within milliseconds, unless it draws a large board just then. */
const ANSWER_MS = 1000;
const LOOK_AGAIN_MS = 5;

/** Waits for what another page has sent or stored; not for ever, as that may have ended. */
export async function awaitOtherPage(hasCome: () => boolean, longestMs: number): Promise<void> {
  const until = performance.now() + longestMs;
  while (!hasCome() && performance.now() < until)
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
}

export interface OverflowingStorage extends WindowStorage {
  /**
   * To be awaited by a page that has just opened, before it reads anything. `readKept` gives the records as the main process
   * has them, for when no other page is left: both may be loaded anew at once.
   */
  complete(readKept: () => Readonly<Record<string, string | null>>): Promise<void>;
  /** Tells which key another page has changed that lay elsewhere: the browser tells nothing then. Returns what ends it. */
  follow(changed: (key: string) => void): () => void;
}

/**
 * A storage that always has room for what `isKept` names: a browser takes five million characters, which a few pins with
 * handwriting fill. What doesn't fit lies in the memory of all pages. Whoever keeps the records has to give it back to the
 * first page that opens; later ones get it from the others.
 */
export function withOverflow(
  storage: WindowStorage,
  isKept: (key: string) => boolean,
  channel: OverflowChannel | null,
): OverflowingStorage {
  const overflow = new Map<string, string>();
  const followers = new Set<(key: string) => void>();
  const drop = (key: string) => {
    if (overflow.delete(key)) channel?.postMessage({ key });
  };
  const putElsewhere = (key: string, text: string): boolean => {
    if (!writeStorageKey(storage, key, LIES_ELSEWHERE)) return false;
    overflow.set(key, text);
    channel?.postMessage({ key, text });
    return true;
  };
  /**
   * Then there is room at least for the sign of another record, or for what can't lie elsewhere. It is one that never
   * changes: any other, the other window may just be writing.
   */
  const moveLongest = (): boolean => {
    const [longest] = listStorageKeys(storage, DOCUMENT_PINS_PREFIX)
      .map((key) => [key, storage.getItem(key) ?? ""] as const)
      .toSorted(([, left], [, right]) => right.length - left.length);
    return longest !== undefined && longest[1].length > LIES_ELSEWHERE.length && putElsewhere(...longest);
  };
  if (channel) {
    channel.onmessage = ({ data }: MessageEvent<unknown>) => {
      if (!isRecord(data)) return;
      const { key, text } = data;
      if (typeof key !== "string") {
        for (const [known, value] of overflow) channel.postMessage({ key: known, text: value });
        return;
      }
      if (typeof text === "string") overflow.set(key, text);
      else overflow.delete(key);
      for (const changed of [...followers]) changed(key);
    };
    channel.postMessage({});
  }
  const findMissing = () =>
    listStorageKeys(storage, "").filter(
      (key) => storage.getItem(key) === LIES_ELSEWHERE && !overflow.has(key),
    );
  return {
    get length() {
      return storage.length;
    },
    key: (index) => storage.key(index),
    getItem(key) {
      const text = storage.getItem(key);
      return text === LIES_ELSEWHERE ? (overflow.get(key) ?? text) : text;
    },
    setItem(key, text) {
      try {
        storage.setItem(key, text);
        drop(key);
      } catch (error) {
        const store = () => (isKept(key) ? putElsewhere(key, text) : writeStorageKey(storage, key, text));
        if (!store() && !(moveLongest() && store())) throw error;
      }
    },
    removeItem(key) {
      storage.removeItem(key);
      drop(key);
    },
    async complete(readKept) {
      await awaitOtherPage(() => findMissing().length === 0, ANSWER_MS);
      if (findMissing().length === 0) return;
      const kept = readKept();
      // The others aren't told: whoever writes a record may have a newer one by now.
      for (const key of findMissing())
        if (typeof kept[key] === "string") overflow.set(key, kept[key]);
        else removeStorageKey(storage, key);
    },
    follow(changed) {
      followers.add(changed);
      return () => followers.delete(changed);
    },
  };
}
