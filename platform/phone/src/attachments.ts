import { createHash, randomUUID } from "node:crypto";
import {
  type AssetClientMessage,
  type AssetRelayMessage,
  countAssetChunks,
  MAX_ASSET_WINDOW_CHUNKS,
  SECURE_ASSET_CHUNK_BYTES,
} from "@vantorel/protocol";

type Outgoing<Message = AssetClientMessage> = Message extends AssetClientMessage
  ? Omit<Message, "code" | "clientId">
  : never;

export interface PhoneFile {
  readonly name: string;
  readonly mimeType: string;
  readonly content: Buffer;
}

interface Transfer {
  receive(message: AssetRelayMessage): void;
  fail(error: Error): void;
}

/** The attachments that a phone moves over one connection. */
export class PhoneAttachments {
  readonly #transfers = new Map<string, Transfer>();

  constructor(private readonly send: (message: Outgoing) => void) {}

  /** Takes a message of the relay; news that nobody has asked for change nothing. */
  receive(message: AssetRelayMessage): void {
    const ids = message as { requestId?: string; transferId?: string };
    const transfer = this.#transfers.get(ids.requestId ?? "") ?? this.#transfers.get(ids.transferId ?? "");
    if (message.type === "asset:transfer:error") transfer?.fail(new Error(message.message));
    else transfer?.receive(message);
  }

  /** The connection has ended; what was under way must be asked for again. */
  close(): void {
    for (const transfer of this.#transfers.values()) transfer.fail(new Error("The connection has ended."));
  }

  /** Fetches an attachment of the room and checks that it is whole. */
  load(assetId: string): Promise<PhoneFile> {
    const requestId = randomUUID();
    const chunks: Buffer[] = [];
    let meta: Extract<AssetRelayMessage, { type: "asset:download:meta" }> | undefined;
    return this.#run(
      requestId,
      (message, finish) => {
        if (message.type === "asset:download:meta") meta = message;
        else if (message.type === "asset:download:chunk") {
          chunks.push(Buffer.from(message.dataBase64, "base64"));
          const { transferId } = message;
          this.send({ type: "asset:download:ack", requestId, transferId, nextIndex: chunks.length });
        } else if (message.type === "asset:download:complete") {
          const content = Buffer.concat(chunks);
          if (!meta || createHash("sha256").update(content).digest("hex") !== meta.sha256)
            throw new Error("The attachment arrived damaged.");
          finish({ name: meta.name, mimeType: meta.mimeType, content });
        }
      },
      {
        type: "asset:download:start",
        requestId,
        assetId,
        acknowledgedChunks: true,
        windowChunks: MAX_ASSET_WINDOW_CHUNKS,
      },
    );
  }

  /** Puts a file into the room under this id. */
  store(assetId: string, { name, mimeType, content }: PhoneFile): Promise<void> {
    const transferId = randomUUID();
    return this.#run<void>(
      transferId,
      (message, finish) => {
        if (message.type === "asset:upload:complete") finish();
        if (message.type !== "asset:upload:ready" && message.type !== "asset:upload:ack") return;
        const { nextIndex: index } = message;
        const start = index * SECURE_ASSET_CHUNK_BYTES;
        if (start >= content.length) return this.send({ type: "asset:upload:finish", transferId });
        const dataBase64 = content.toString("base64", start, start + SECURE_ASSET_CHUNK_BYTES);
        this.send({ type: "asset:upload:chunk", transferId, index, dataBase64 });
      },
      {
        type: "asset:upload:start",
        transferId,
        assetId,
        kind: "file",
        name,
        mimeType,
        byteLength: content.length,
        chunkBytes: SECURE_ASSET_CHUNK_BYTES,
        chunkCount: countAssetChunks(content.length),
      },
    );
  }

  #run<Result>(
    id: string,
    receive: (message: AssetRelayMessage, finish: (result: Result) => void) => void,
    start: Outgoing,
  ): Promise<Result> {
    return new Promise<Result>((resolve, reject) => {
      this.#transfers.set(id, {
        receive(message) {
          try {
            receive(message, resolve);
          } catch (error) {
            reject(error);
          }
        },
        fail: reject,
      });
      this.send(start);
    }).finally(() => this.#transfers.delete(id));
  }
}
