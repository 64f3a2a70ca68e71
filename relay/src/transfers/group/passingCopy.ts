import type { AssetRelayMessage } from "@vantorel/protocol";
import type { RelayRoom } from "../../model/room.js";
import {
  abandonSecureAssetUpload,
  appendSecureAssetChunk,
  beginSecureAssetUpload,
  finishSecureAssetUpload,
  type SecureAssetUpload,
} from "../uploads.js";
import { announceAsset, type GroupAssets } from "./links.js";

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
      if (message.type === "asset:download:chunk") await appendSecureAssetChunk(uploads, upload, message);
      if (message.type === "asset:download:complete")
        announceAsset(this.assets, this.room, await finishSecureAssetUpload(uploads, upload, this.#sha256));
    } catch {
      await this.end();
    }
  }

  async #begin(asset: Extract<AssetRelayMessage, { type: "asset:download:meta" }>): Promise<void> {
    const { code: roomCode } = this.room;
    this.#sha256 = asset.sha256;
    await beginSecureAssetUpload(
      this.assets.uploads,
      { roomCode, deviceId: "", uploads: this.#uploads },
      asset,
    );
  }

  /** Forgets what isn't whole. */
  async end(): Promise<void> {
    for (const upload of this.#uploads.values()) await abandonSecureAssetUpload(this.assets.uploads, upload);
  }
}
