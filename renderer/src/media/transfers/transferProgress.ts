import type { Clock } from "../../clock.js";
import { baseAssetId } from "../mediaKeys.js";

const MAX_ASSETS = 128;
const MAX_TRANSFERS_PER_ASSET = 16;
/** So that one can see that it has arrived. */
const FINISHED_MS = 800;
/** A transfer that says nothing for that long is no longer shown. */
const SILENT_MS = 60_000;

interface Entry {
  percent: number;
  cancelExpiry(): void;
}

/** How far the window's transfers are. A picture and its preview count as one. */
export class TransferProgressRegistry {
  readonly #assets = new Map<string, Map<string, Entry>>();
  readonly #listeners = new Set<() => void>();

  constructor(private readonly clock: Clock) {}

  reportTransferProgress(
    assetId: string,
    transferKey: string,
    done: number,
    total: number,
    isFinished = false,
  ): void {
    const id = baseAssetId(assetId);
    const transfers = this.#assets.get(id) ?? new Map<string, Entry>();
    const previous = transfers.get(transferKey);
    const isFull = this.#assets.has(id)
      ? transfers.size >= MAX_TRANSFERS_PER_ASSET
      : this.#assets.size >= MAX_ASSETS;
    if (!previous && isFull) return;
    this.#assets.set(id, transfers);
    const share = total === 0 ? 0 : Math.floor((done / total) * 100);
    const percent = isFinished ? 100 : Math.min(99, Math.max(0, share));
    previous?.cancelExpiry();
    const clear = () => this.clearTransferProgress(assetId, transferKey);
    const cancelExpiry = this.clock.after(isFinished ? FINISHED_MS : SILENT_MS, clear);
    transfers.set(transferKey, { percent, cancelExpiry });
    if (previous?.percent !== percent) this.#notify();
  }

  clearTransferProgress(assetId: string, transferKey: string): void {
    const id = baseAssetId(assetId);
    const transfers = this.#assets.get(id);
    const entry = transfers?.get(transferKey);
    if (!transfers || !entry) return;
    entry.cancelExpiry();
    transfers.delete(transferKey);
    if (transfers.size === 0) this.#assets.delete(id);
    this.#notify();
  }

  /** The lowest percentage of the asset's transfers; undefined when none runs. */
  transferProgressPercent(assetId: string): number | undefined {
    const transfers = this.#assets.get(baseAssetId(assetId));
    return transfers && Math.min(...[...transfers.values()].map(({ percent }) => percent));
  }

  /** Returns what ends it. */
  subscribeTransferProgress(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  #notify(): void {
    for (const listener of [...this.#listeners]) listener();
  }
}
