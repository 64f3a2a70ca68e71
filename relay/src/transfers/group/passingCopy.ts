import type { AssetRelayMessage } from "@vantorel/protocol";
import { getAssetLockKey } from "../../assets/store.js";
import type { RelayRoom } from "../../model/room.js";
import {
  appendSecureAssetChunk,
  beginSecureAssetUpload,
  finishSecureAssetUpload,
  leaveSecureAssetUpload,
  type SecureAssetUpload,
} from "../uploads.js";
import { announceAsset, type GroupAssets } from "./links.js";

/** Instead of a client's: whoever has an attachment copied goes on where the last one was cut off. */
const DEVICE_ID = "";

/** The first chunk that the copy of an attachment lacks, if nobody is copying it now. */
export function findMissingChunk({ uploads }: GroupAssets, room: RelayRoom, assetId: string): number {
  const left = uploads.secureAssetLocks.get(getAssetLockKey(room.code, assetId));
  return left?.deviceId === DEVICE_ID && left.holder === null ? left.nextIndex : 0;
}

/**
 * Stores an attachment of another computer while a client downloads it: the client would have to bring it back otherwise.
 * Where that can't be, as on a full disk or from the middle on, the client gets it all the same.
 */
export class PassingCopy {
  readonly #uploads = new Map<string, SecureAssetUpload>();
  #sha256 = "";

  constructor(
    private readonly assets: GroupAssets,
    private readonly room: RelayRoom,
  ) {}

  /** Takes what the client gets next. Never fails. */
  async take(message: AssetRelayMessage): Promise<void> {
    try {
      if (message.type === "asset:download:meta") await this.#begin(message);
      const { uploads } = this.assets;
      const [upload] = this.#uploads.values();
      if (!upload) return;
      if (message.type === "asset:download:chunk" && message.index >= upload.nextIndex)
        await appendSecureAssetChunk(uploads, upload, message);
      if (message.type === "asset:download:complete")
        announceAsset(this.assets, this.room, await finishSecureAssetUpload(uploads, upload, this.#sha256));
      // Whoever hears of it may go on with the copy at once.
      if (message.type === "asset:transfer:error") await this.end();
    } catch {
      await this.end();
    }
  }

  async #begin(asset: Extract<AssetRelayMessage, { type: "asset:download:meta" }>): Promise<void> {
    const { code: roomCode } = this.room;
    this.#sha256 = asset.sha256;
    await beginSecureAssetUpload(
      this.assets.uploads,
      { roomCode, deviceId: DEVICE_ID, uploads: this.#uploads },
      { ...asset, resumable: true },
    );
  }

  /** What isn't whole waits for the next one. */
  async end(): Promise<void> {
    for (const upload of this.#uploads.values()) await leaveSecureAssetUpload(this.assets.uploads, upload);
  }
}
