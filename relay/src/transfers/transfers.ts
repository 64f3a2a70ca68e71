/*
 * Moves attachments for the connections of the relay's clients and ties this to HTTP, the group's
 * other computers and the relay's own windows. Each connection gets a record with its uploads,
 * downloads and a queue, made at its first attachment message; its messages are handled there one
 * after another, and replies go out through the receiver of its sender. Uploads are also listed
 * under their asset's lock key in a map that the connections, the windows and the group share.
 * Closing a connection lets its queue settle first, then ends its downloads and leaves resumable
 * uploads for a later connection.
 */
import { setTimeout } from "node:timers/promises";
import {
  type AssetClientMessage,
  type AssetRelayMessage,
  MAX_ASSET_WINDOW_CHUNKS,
  PASSING_ASSET_REFUSALS,
  SerialQueue,
} from "@vantorel/protocol";
import { noteHeldAssets, noteWantedAsset } from "../assets/abandonedAssets.js";
import { findStoredAsset } from "../assets/verification.js";
import { type ApplicationSocket, SOCKET_OPEN } from "../model/applicationSocket.js";
import { AssetHttpError, type AssetTransfers } from "../model/assets.js";
import type { ApplicationConnection } from "../model/connection.js";
import type { RelayRoom } from "../model/room.js";
import type { RelayState } from "../relayState.js";
import { findOwnConnection } from "../rooms/members.js";
import { deliver } from "../rooms/outbox.js";
import { AssetSender, type ServedReceiver } from "./downloads.js";
import { handOver } from "./group/handOver.js";
import { announceAsset, attachLink, detachLink, type GroupAssets } from "./group/links.js";
import { type RelayedDownload, startRelayedDownload } from "./group/relayedDownload.js";
import { serveMember } from "./group/serveMember.js";
import { handleAssetRequest } from "./httpApi.js";
import { createWindowAttachments } from "./ownWindows.js";
import { Pace } from "./pace.js";
import { describeRefusal } from "./refusal.js";
import {
  type AssetUploads,
  abandonIdleUploads,
  abandonSecureAssetUpload,
  appendSecureAssetChunk,
  beginSecureAssetUpload,
  type ConnectionUploads,
  finishSecureAssetUpload,
  leaveSecureAssetUpload,
  type SecureAssetUpload,
} from "./uploads.js";

/** What a receiver may leave unread before the next chunk waits for it. Other messages want to get through as well. */
const MAX_UNREAD_BYTES = 256 * 1024;
/** A socket doesn't tell when it has room again. */
const DRAIN_CHECK_MS = 5;

/** What one connection has under way. */
interface ConnectionTransfers {
  readonly uploads: ConnectionUploads;
  readonly sender: AssetSender;
  /** Downloads of what only another computer of the group has. */
  readonly relayed: Set<RelayedDownload>;
  /** Its messages of attachments, in turn and beside all others: disks are slow. */
  readonly queue: SerialQueue;
  /**
   * Set when the connection closes; messages still waiting in the queue then return without
   * effect.
   */
  isClosed: boolean;
}

/** Everything that moves attachments: over HTTP, and in pieces over the connections of the relay's clients. */
export function createAssetTransfers(relay: Omit<RelayState, "assets">): AssetTransfers {
  const { assetStore: store, rooms, roomMutationBarriers } = relay;
  const uploads: AssetUploads = { store, secureAssetLocks: new Map() };
  const group: GroupAssets = {
    relay,
    uploads,
    links: new Map(),
    loading: new Map(),
    relayed: new Set(),
  };
  const state: TransferState = {
    relay,
    connections: new WeakMap(),
    group,
    pendingMutations: new Set(),
    uploads,
  };
  const announce = announceAsset.bind(null, group);
  const api = { store, rooms, roomMutationBarriers, announce };
  return {
    handleRequest: (request, response) => handleAssetRequest(api, request, response),
    handleMessage: (connection, message) => handleAssetMessage(state, connection, message),
    isWritingTo: (roomCode) => isWritingTo(state, roomCode),
    connectionClosed: (connection) => closeConnection(state, connection),
    cleanUp() {
      void abandonIdleUploads(state.uploads);
      void noteHeldAssets(store);
    },
    meshConnectionChanged(connection, online) {
      if (online) attachLink(group, connection, (link, request) => serveMember(group, link, request));
      else detachLink(group, connection);
    },
    handOver: () => handOver(group),
    windows: createWindowAttachments(group),
    async close() {
      for (const running of group.relayed) for (const download of running) download.end();
      for (const connection of group.links.keys()) detachLink(group, connection);
      // A copy, since each abandoned upload takes itself out of the map. Resumable uploads end
      // here too, unlike when a single connection closes.
      const running = [...state.uploads.secureAssetLocks.values()];
      await Promise.all(running.map((upload) => abandonSecureAssetUpload(state.uploads, upload)));
    },
  };
}

interface TransferState {
  /**
   * Read anew at each message's turn, so work queued before the relay began closing is dropped.
   */
  readonly relay: Pick<RelayState, "closing">;
  readonly connections: WeakMap<ApplicationConnection, ConnectionTransfers>;
  readonly group: GroupAssets;
  /** One for each message that may change an asset, from its arrival until it was handled. */
  readonly pendingMutations: Set<{ roomCode: string }>;
  readonly uploads: AssetUploads;
}

/**
 * Both ways of writing count: uploads in pieces, listed from their start until nothing is left of
 * them, and PUTs under their write locks. Pending messages cover the time before a queued start
 * has listed its upload. Lock keys are matched by room code and colon, such as "123456:".
 */
function isWritingTo({ uploads, pendingMutations }: TransferState, roomCode: string): boolean {
  const locks = [...uploads.secureAssetLocks.keys(), ...uploads.store.assetWriteLocks.keys()];
  return (
    locks.some((key) => key.startsWith(`${roomCode}:`)) ||
    [...pendingMutations].some((mutation) => mutation.roomCode === roomCode)
  );
}

function findTransfers(
  { connections, group: { relayed } }: TransferState,
  connection: ApplicationConnection,
): ConnectionTransfers {
  const known = connections.get(connection);
  if (known) return known;
  const transfers: ConnectionTransfers = {
    uploads: new Map(),
    // The first ones all at once, as it has asked for them.
    sender: new AssetSender(createReceiver(connection.socket), new Pace(MAX_ASSET_WINDOW_CHUNKS)),
    relayed: new Set(),
    queue: new SerialQueue(),
    isClosed: false,
  };
  connections.set(connection, transfers);
  // The group gets the very same set, not a copy, so downloads added later are found when the
  // relay closes.
  relayed.add(transfers.relayed);
  return transfers;
}

const createReceiver = (socket: ApplicationSocket): ServedReceiver => ({
  get isOpen() {
    return socket.readyState === SOCKET_OPEN;
  },
  send: (message) => deliver(socket, { message, write: () => encodeReply(message) }),
  async drained() {
    // Ends on a closed socket as well, or it could wait for a buffer that nobody empties. Exactly
    // 262144 unread bytes still pass; one more makes it wait.
    while (this.isOpen && socket.bufferedAmount > MAX_UNREAD_BYTES) await setTimeout(DRAIN_CHECK_MS);
  },
  refuse(request, error) {
    if (this.isOpen) this.send(describeRefusal(request, error));
  },
});

/** Base64 needs no escapes, and looking for them would take longer than all else that a chunk costs. */
function encodeReply(message: AssetRelayMessage): Buffer {
  if (message.type !== "asset:download:chunk") return Buffer.from(JSON.stringify(message));
  const { dataBase64, ...rest } = message;
  // Cuts the closing brace off and writes the last field by hand: {"index":3} becomes
  // {"index":3,"dataBase64":"QUJD"}. The comma needs a field before it, which the type supplies.
  return Buffer.from(`${JSON.stringify(rest).slice(0, -1)},"dataBase64":"${dataBase64}"}`);
}

/** Room and sender are those of this moment: the connection may move on before the message's turn comes. */
function handleAssetMessage(
  state: TransferState,
  connection: ApplicationConnection,
  message: AssetClientMessage,
): void {
  const { socket, clientId } = connection;
  const room = connection.room!;
  const transfers = findTransfers(state, connection);
  const { receiver } = transfers.sender;
  const mutation = { roomCode: room.code };
  // Noted before the queue's turn, so isWritingTo reports the room while the message waits. Heads
  // and downloads don't match; a cancel does, even one of a download.
  if (/^asset:(upload|transfer):/.test(message.type)) state.pendingMutations.add(mutation);

  void transfers.queue.run(async () => {
    try {
      if (transfers.isClosed || state.relay.closing) return;
      const client = findOwnConnection(room, clientId, socket);
      // Its client is back on another connection already and goes on there with what this one leaves.
      if (!client)
        return receiver.refuse(message, new AssetHttpError(401, PASSING_ASSET_REFUSALS.notAuthenticated));
      await handleInTurn(state, { room, deviceId: client.deviceId, transfers }, message);
    } catch (error) {
      // Ended before the refusal goes out, so a client that starts again at once doesn't meet the
      // remains of this transfer.
      await endTransfer(state, transfers, message);
      receiver.refuse(message, error);
    } finally {
      state.pendingMutations.delete(mutation);
    }
  });
}

interface Sender {
  room: RelayRoom;
  deviceId: string;
  transfers: ConnectionTransfers;
}

async function handleInTurn(
  state: TransferState,
  { room, deviceId, transfers }: Sender,
  message: AssetClientMessage,
): Promise<void> {
  const { uploads } = state;
  const { sender, relayed } = transfers;
  const { receiver } = sender;
  switch (message.type) {
    case "asset:head": {
      const { requestId, assetId } = message;
      await noteWantedAsset(uploads.store, { roomCode: room.code, assetId });
      const exists = typeof (await findStoredAsset(uploads.store, room.code, assetId)) === "object";
      return receiver.send({ type: "asset:head:result", requestId, assetId, exists });
    }
    case "asset:download:start": {
      // What is stored here is sent from here. Otherwise another computer of the group is tried
      // first, and if no relayed download starts, the message goes to the sender just like one for
      // a stored asset.
      const isHere = typeof (await findStoredAsset(uploads.store, room.code, message.assetId)) === "object";
      if (!isHere && (await startRelayedDownload(state.group, room, receiver, relayed, message))) return;
      return sender.begin(uploads.store, room.code, message);
    }
    case "asset:download:ack":
      // An acknowledgement doesn't tell which way its chunks came, so the relayed downloads are
      // asked first and the connection's own sender gets what none of them claims.
      for (const download of relayed)
        if (download.isCalled(message.transferId)) return download.acknowledge(message.nextIndex);
      return sender.acknowledge(message);
    case "asset:upload:start": {
      const { transferId } = message;
      const uploader = { roomCode: room.code, deviceId, uploads: transfers.uploads };
      // 0 for a new upload; one that goes on after a cut with chunks 0 to 6 written answers 7.
      const nextIndex = await beginSecureAssetUpload(uploads, uploader, message);
      return receiver.send({ type: "asset:upload:ready", transferId, nextIndex });
    }
    case "asset:upload:chunk": {
      const { transferId } = message;
      const nextIndex = await appendSecureAssetChunk(uploads, findUpload(transfers, transferId), message);
      return receiver.send({ type: "asset:upload:ack", transferId, nextIndex });
    }
    case "asset:upload:finish": {
      const { transferId } = message;
      // Takes the upload out of the connection's map whether it succeeds or not, so a second
      // finish for the same transfer is refused by findUpload.
      const stored = await finishSecureAssetUpload(uploads, findUpload(transfers, transferId));
      const { assetId, sha256, created } = stored;
      receiver.send({ type: "asset:upload:complete", transferId, assetId, sha256, created });
      return announceAsset(state.group, room, stored);
    }
    case "asset:transfer:cancel":
      return endTransfer(state, transfers, message);
  }
}

/**
 * Knows just the uploads that this connection holds. Once another connection has taken one over,
 * later chunks that arrive here get this refusal, and endTransfer can't end the upload from here
 * either.
 */
function findUpload({ uploads }: ConnectionTransfers, transferId: string): SecureAssetUpload {
  const upload = uploads.get(transferId);
  if (!upload) throw new AssetHttpError(400, "Attachment transfer was not started.");
  return upload;
}

/** A transfer ends with its first message that fails. */
async function endTransfer(
  { uploads }: TransferState,
  transfers: ConnectionTransfers,
  message: AssetClientMessage,
): Promise<void> {
  // A message without a transfer id, such as a head, has nothing to end.
  if (!("transferId" in message)) return;
  const upload = transfers.uploads.get(message.transferId);
  if (upload) await abandonSecureAssetUpload(uploads, upload);
  for (const download of transfers.relayed) if (download.isCalled(message.transferId)) download.end();
  transfers.sender.end(message.transferId);
}

/** Ends what the connection had under way, when its last message has been handled. Resumable uploads wait for the next. */
async function closeConnection(
  { connections, group, uploads }: TransferState,
  connection: ApplicationConnection,
): Promise<void> {
  const transfers = connections.get(connection);
  if (!transfers) return;
  // Has to be set before the wait: messages queued behind the running one then return at once, and
  // none can add an upload or download after the clean-up below.
  transfers.isClosed = true;
  await transfers.queue.settled();
  for (const download of transfers.relayed) download.end();
  group.relayed.delete(transfers.relayed);
  await transfers.sender.close();
  // Leaving takes the upload out of this very map, which the iteration of a Map allows. Open
  // resumable ones keep their file and reservation without a holder; the others are abandoned.
  for (const upload of transfers.uploads.values()) await leaveSecureAssetUpload(uploads, upload);
}
