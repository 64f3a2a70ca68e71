import { createHash } from "node:crypto";
import {
  type AssetClientMessage,
  type AssetRelayMessage,
  type AssetSendWindow,
  countAssetChunks,
  createAssetSendWindow,
  SECURE_ASSET_CHUNK_BYTES,
} from "@vantorel/protocol";
import type { PhoneFile } from "./attachments.js";

/** Gives another member of the group, over one link, the attachments that this phone has. */
export class OwnAttachments {
  readonly #downloads = new Map<string, { content: Buffer; requestId: string; window: AssetSendWindow }>();

  constructor(
    private readonly files: ReadonlyMap<string, PhoneFile>,
    private readonly send: (message: AssetRelayMessage) => void,
  ) {}

  answer(message: AssetClientMessage): void {
    if (message.type === "asset:head") {
      const { requestId, assetId } = message;
      this.send({ type: "asset:head:result", requestId, assetId, exists: this.files.has(assetId) });
    } else if (message.type === "asset:download:start") {
      const { requestId, assetId, startIndex = 0, windowChunks } = message;
      const { name, mimeType, content } = this.files.get(assetId)!;
      const transferId = `phone-${requestId}`;
      const chunkCount = countAssetChunks(content.length);
      const window = createAssetSendWindow(startIndex, chunkCount, windowChunks);
      this.#downloads.set(transferId, { content, requestId, window });
      this.send({
        type: "asset:download:meta",
        requestId,
        transferId,
        assetId,
        kind: mimeType.startsWith("image/") ? "image" : "file",
        name,
        mimeType,
        byteLength: content.length,
        chunkBytes: SECURE_ASSET_CHUNK_BYTES,
        chunkCount,
        sha256: createHash("sha256").update(content).digest("hex"),
      });
      this.#sendChunks(transferId);
    } else if (message.type === "asset:download:ack") {
      this.#downloads.get(message.transferId)?.window.acknowledge(message.nextIndex);
      this.#sendChunks(message.transferId);
    } else if (message.type === "asset:transfer:cancel") this.#downloads.delete(message.transferId);
  }

  #sendChunks(transferId: string): void {
    const download = this.#downloads.get(transferId);
    if (!download) return;
    const { content, requestId, window } = download;
    for (let index = window.take(); index !== null; index = window.take()) {
      const start = index * SECURE_ASSET_CHUNK_BYTES;
      const dataBase64 = content.toString("base64", start, start + SECURE_ASSET_CHUNK_BYTES);
      this.send({ type: "asset:download:chunk", requestId, transferId, index, dataBase64 });
    }
    if (!window.complete) return;
    this.#downloads.delete(transferId);
    this.send({ type: "asset:download:complete", requestId, transferId });
  }
}
