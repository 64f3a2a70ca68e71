import { isRecord } from "@vantorel/protocol";
import { listStorageKeys, removeStorageKey, type WindowStorage, writeStorageKey } from "./windowStorage.js";

/** Between the pages of this desktop; each hears only what others post. */
export type OverflowChannel = Pick<BroadcastChannel, "postMessage" | "onmessage">;

/** Stands in the browser's storage for a record that lies elsewhere: what was removed has nothing there. */
const LIES_ELSEWHERE = "\0";

/** The other page answers within milliseconds, unless it draws a large board just then. */
const ANSWER_MS = 1000;
const LOOK_AGAIN_MS = 5;

/**
 * A storage that always has room for what `isKept` names: a browser takes five million characters, which a few pins with
 * handwriting fill. What doesn't fit lies in the memory of all pages. Whoever keeps the records has to give it back to the
 * first page that opens; later ones get it from the others.
 */
export function withOverflow(
  storage: WindowStorage,
  isKept: (key: string) => boolean,
  channel: OverflowChannel | null,
): WindowStorage {
  const overflow = new Map<string, string>();
  const drop = (key: string) => {
    if (overflow.delete(key)) channel?.postMessage({ key });
  };
  if (channel) {
    channel.onmessage = ({ data }: MessageEvent<unknown>) => {
      if (!isRecord(data)) return;
      const { key, text } = data;
      if (typeof key !== "string")
        for (const [known, value] of overflow) channel.postMessage({ key: known, text: value });
      else if (typeof text === "string") overflow.set(key, text);
      else overflow.delete(key);
    };
    channel.postMessage({});
  }
  const listOthers = () => [...overflow.keys()].filter((key) => storage.getItem(key) === null);
  return {
    get length() {
      return storage.length + listOthers().length;
    },
    key: (index) => storage.key(index) ?? listOthers()[index - storage.length] ?? null,
    getItem(key) {
      const text = overflow.get(key) ?? storage.getItem(key);
      return text === LIES_ELSEWHERE ? null : text;
    },
    setItem(key, text) {
      try {
        storage.setItem(key, text);
        drop(key);
      } catch (error) {
        if (!isKept(key)) throw error;
        overflow.set(key, text);
        channel?.postMessage({ key, text });
        if (!writeStorageKey(storage, key, LIES_ELSEWHERE)) removeStorageKey(storage, key);
      }
    },
    removeItem(key) {
      storage.removeItem(key);
      drop(key);
    },
  };
}

/** Resolves when a page that has just opened has the records that only others had, or nobody has them any more. */
export async function awaitOverflow(ofBrowser: WindowStorage, ofPage: WindowStorage): Promise<void> {
  const findMissing = () =>
    listStorageKeys(ofBrowser, "").filter(
      (key) => ofBrowser.getItem(key) === LIES_ELSEWHERE && ofPage.getItem(key) === null,
    );
  const until = performance.now() + ANSWER_MS;
  while (findMissing().length > 0 && performance.now() < until)
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  for (const key of findMissing()) removeStorageKey(ofBrowser, key);
}
