import {
  type AssetDownloadMeta,
  type AssetDownloadStartMessage,
  type AssetRelayMessage,
  type AssetTransferError,
  isAssetRelayMessage,
  SerialQueue,
  type WithoutEnvelope,
} from "@vantorel/protocol";
import { AssetHttpError } from "../../model/assets.js";
import type { RelayRoom } from "../../model/room.js";
import type { AssetReceiver } from "../downloads.js";
import {
  cancelAtSource,
  createRequestId,
  findAssetSource,
  type GroupAssetLink,
  type GroupAssets,
  isLinked,
  leavePlace,
  sendRequest,
  takePlace,
} from "./links.js";
import { PassingCopy } from "./passingCopy.js";

/** Of one client. */
const MAX_RELAYED_DOWNLOADS = 4;
const IDLE_MS = 30_000;

const UNAVAILABLE: Pick<AssetTransferError, "code" | "message"> = {
  code: "invalid_transfer",
  message: "The attachment source is unavailable. Reconnect it to continue.",
};

/** Where the bytes come from now. */
interface Source {
  readonly link: GroupAssetLink;
  readonly requestId: string;
  transferId?: string;
  acknowledged: number;
  /** Asks for the asset. */
  begin(): void;
}

/** A client's download of an asset that another computer of the group has. The client doesn't see where it comes from. */
export class RelayedDownload {
  readonly #tried = new Set<GroupAssetLink>();
  #source: Source | undefined;
  #meta: AssetDownloadMeta | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isEnded = false;
  readonly #copy: PassingCopy;
  readonly #passing = new SerialQueue();
  /** Of the chunks that the client has acknowledged, and of those that it was sent: the next one. */
  #acknowledged: number;
  #next: number;

  constructor(
    private readonly assets: GroupAssets,
    private readonly room: RelayRoom,
    private readonly receiver: AssetReceiver,
    private readonly running: Set<RelayedDownload>,
    private readonly message: WithoutEnvelope<AssetDownloadStartMessage>,
  ) {
    this.#acknowledged = this.#next = message.startIndex ?? 0;
    this.#copy = new PassingCopy(assets, room);
  }

  /** By the transfer or by its request. */
  isCalled(id: string): boolean {
    return id === this.message.requestId || id === this.#meta?.transferId;
  }

  begin(link: GroupAssetLink): void {
    const { acknowledgedChunks, assetId, windowChunks, chunksAhead } = this.message;
    const startIndex = this.#acknowledged;
    const requestId = createRequestId("download");
    const source: Source = {
      link,
      requestId,
      acknowledged: startIndex,
      begin: () => {
        this.#touch();
        const request = { requestId, assetId, acknowledgedChunks, windowChunks, chunksAhead, startIndex };
        this.#send(source, { type: "asset:download:start", ...request });
      },
    };
    this.running.add(this);
    this.#tried.add(link);
    this.#source = source;
    link.replies.set(requestId, (reply) => this.#receive(source, reply));
    takePlace(link, source.begin);
  }

  acknowledge(nextIndex: number): void {
    if (nextIndex !== this.#acknowledged + 1 || nextIndex > this.#next)
      throw new AssetHttpError(400, "Attachment acknowledgement is out of sequence.");
    this.#acknowledged = nextIndex;
    this.#passAcknowledgements();
  }

  /** Ends it here and at its source; the client hears nothing. */
  end(): void {
    this.#isEnded = true;
    this.running.delete(this);
    this.#leaveSource();
    void this.#passing.run(() => this.#copy.end());
  }

  /** Gives it to the client as soon as it is kept here: a slow disk slows the source. */
  #pass(message: AssetRelayMessage): void {
    void this.#passing.run(async () => {
      if (this.#isEnded) return;
      await this.#copy.take(message);
      if (message.type === "asset:download:complete" || message.type === "asset:transfer:error") this.end();
      this.receiver.send(message);
    });
  }

  #send(source: Source, message: Parameters<typeof sendRequest>[2]): void {
    sendRequest(this.assets, source.link, message).catch(() => {
      if (this.#source === source) void this.#changeSource();
    });
  }

  #touch(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#changeSource(), IDLE_MS);
  }

  /** A source that came in later first gets those that the client gave before. */
  #passAcknowledgements(): void {
    const source = this.#source;
    if (!source?.transferId) return;
    this.#touch();
    const { requestId, transferId } = source;
    while (source.acknowledged < this.#acknowledged) {
      const nextIndex = ++source.acknowledged;
      this.#send(source, { type: "asset:download:ack", requestId, transferId, nextIndex });
    }
  }

  #leaveSource(isOpenThere = true): void {
    clearTimeout(this.#timer);
    const source = this.#source;
    this.#source = undefined;
    if (!source) return;
    source.link.replies.delete(source.requestId);
    if (isOpenThere) cancelAtSource(this.assets, source.link, source.transferId ?? source.requestId);
    leavePlace(source.link, source.begin);
  }

  /** Goes on where the client is with another computer that has the same; without one the client is told why. */
  async #changeSource({ code, message } = UNAVAILABLE): Promise<void> {
    this.#leaveSource();
    const next = await findAssetSource(this.assets, this.room, this.message.assetId, this.#tried);
    if (this.#isEnded) return;
    if (next) return this.begin(next);
    const { requestId } = this.message;
    const transferId = this.#meta?.transferId;
    this.#pass({ type: "asset:transfer:error", requestId, transferId, code, message });
  }

  #receive(source: Source, reply: Record<string, unknown>): void {
    if (source !== this.#source) return;
    if (!isAssetRelayMessage(reply)) return void this.#changeSource();
    if (reply.type === "asset:transfer:error") return void this.#changeSource(reply);
    if (!this.#take(source, reply)) void this.#changeSource();
    else if (this.#source === source) this.#touch();
  }

  /** False when the source is of no use any more. */
  #take(source: Source, reply: Parameters<AssetReceiver["send"]>[0]): boolean {
    const { requestId, assetId } = this.message;
    if (!isLinked(this.assets, source.link)) return false;
    if (reply.type === "asset:download:meta") {
      if (source.transferId || reply.assetId !== assetId) return false;
      source.transferId = reply.transferId;
      if (this.#meta) {
        const { sha256, byteLength } = this.#meta;
        if (reply.sha256 !== sha256 || reply.byteLength !== byteLength) return false;
      } else {
        this.#meta = reply;
        this.#pass({ ...reply, requestId });
      }
      this.#passAcknowledgements();
      return true;
    }
    if (reply.type !== "asset:download:chunk" && reply.type !== "asset:download:complete") return false;
    if (!this.#meta || reply.transferId !== source.transferId) return false;
    const { transferId, chunkCount } = this.#meta;
    if (reply.type === "asset:download:chunk") {
      // The client has had it from an earlier source.
      if (reply.index < this.#next) return true;
      if (reply.index !== this.#next || reply.index >= chunkCount) return false;
      this.#next++;
      this.#pass({ ...reply, requestId, transferId });
      return true;
    }
    if (this.#acknowledged !== chunkCount) return false;
    this.#leaveSource(false);
    this.#pass({ type: "asset:download:complete", requestId, transferId });
    return true;
  }
}

/** Begins the download at another computer of the group. False when none has the asset. */
export async function startRelayedDownload(
  assets: GroupAssets,
  room: RelayRoom,
  receiver: AssetReceiver,
  running: Set<RelayedDownload>,
  message: WithoutEnvelope<AssetDownloadStartMessage>,
): Promise<boolean> {
  if (!room.sharing || !message.acknowledgedChunks || running.size >= MAX_RELAYED_DOWNLOADS) return false;
  const source = await findAssetSource(assets, room, message.assetId);
  if (!source || !receiver.isOpen || assets.relay.closing) return false;
  new RelayedDownload(assets, room, receiver, running, message).begin(source);
  return true;
}
