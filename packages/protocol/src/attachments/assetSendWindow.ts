import { MAX_ASSET_CHUNKS_AHEAD } from "../messages/assetTransfer.js";
import { isWholeNumber } from "../values/primitives.js";

/** Which chunks of a download may leave: no more are on their way than the receiver has asked for. */
export interface AssetSendWindow {
  /** The next index to send; null while the window is full, and when everything has been sent. */
  take(): number | null;
  /** Takes the receiver's word that it has everything below that index. False when it is not the next one's turn. */
  acknowledge(nextIndex: number): boolean;
  /** Whether everything has been acknowledged. */
  readonly complete: boolean;
}

/** A window over the chunks from `startIndex` to `chunkCount`. Throws for numbers that make none. */
export function createAssetSendWindow(startIndex: number, chunkCount: number, capacity = 1): AssetSendWindow {
  const isValid =
    isWholeNumber(chunkCount) &&
    isWholeNumber(startIndex, chunkCount) &&
    isWholeNumber(capacity, MAX_ASSET_CHUNKS_AHEAD) &&
    capacity > 0;
  if (!isValid) throw new Error("Invalid attachment transfer window.");
  let sent = startIndex;
  let acknowledged = startIndex;
  return {
    take: () => (sent === chunkCount || sent === acknowledged + capacity ? null : sent++),
    acknowledge(nextIndex) {
      if (nextIndex !== acknowledged + 1 || nextIndex > sent) return false;
      acknowledged = nextIndex;
      return true;
    },
    get complete() {
      return acknowledged === chunkCount;
    },
  };
}
