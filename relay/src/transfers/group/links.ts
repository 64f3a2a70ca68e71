import { randomBytes } from "node:crypto";
import {
  type AssetClientMessage,
  type AssetRelayMessage,
  type AssetTransferError,
  isRecord,
  type RunningTasks,
  SerialQueue,
  type WithoutEnvelope,
} from "@vantorel/protocol";
import type { GroupPeerConnection } from "@vantorel/protocol/v2";
import { collectDurableAssetIds } from "../../assets/durableAssetIds.js";
import type { StoredAssetMetadata } from "../../assets/storedAsset.js";
import type { RelayRoom } from "../../model/room.js";
import type { RelayState } from "../../relayState.js";
import { broadcast } from "../../rooms/broadcast.js";
import { AssetSender } from "../downloads.js";
import { Pace } from "../pace.js";
import type { AssetUploads } from "../uploads.js";

/** How long the other computers may take to say whether they have an asset. */
const SOURCE_ANSWER_MS = 3000;

/** Downloads that run at once in each direction of a link. The computer at its other end refuses any more. */
export const MAX_LINK_DOWNLOADS = 4;

/** What has become of an asset that another computer was asked for; "passed by" could be had, but not kept. */
export type Loaded = "stored" | "passed by" | AssetTransferError;

/** A link to another computer of the group: it asks for attachments here, and is asked for its own. */
export interface GroupAssetLink {
  readonly connection: GroupPeerConnection;
  /** Tells one admission of the device from the next. */
  readonly pairedAt: number;
  /** Who waits for an answer, under the id of the request. What comes is as the other computer sent it. */
  readonly replies: Map<string, (reply: Record<string, unknown>) => void>;
  /** What begins each download from there, in turn. Only the first ones have begun. */
  readonly loading: (() => void)[];
  readonly queue: SerialQueue;
  /** Its requests that wait or run. */
  requests: number;
  /** Sends it what it loads from here. */
  readonly sender: AssetSender;
  readonly subscriptions: (() => void)[];
}

export interface GroupAssets {
  readonly relay: Pick<RelayState, "rooms" | "group" | "assetStore" | "closing">;
  readonly uploads: AssetUploads;
  readonly links: Map<GroupPeerConnection, GroupAssetLink>;
  /** What this computer loads for itself, under its lock keys. */
  readonly loading: RunningTasks<Loaded>;
  /** What it passes on or loads: one set for each client that is there, and for each such load. */
  readonly relayed: Set<ReadonlySet<{ end(): void }>>;
}

/** The room that is shared with the group. */
export const findGroupRoom = ({ relay: { rooms, group } }: GroupAssets): RelayRoom | undefined =>
  group.bridge && rooms.get(group.bridge.roomCode);

const findMember = ({ relay }: GroupAssets, { remoteDeviceId }: GroupPeerConnection) =>
  relay.group.bridge?.node.view.group.members.find(({ deviceId }) => deviceId === remoteDeviceId);

/** Whether the link is in use and its computer still the member that it was at first. */
export const isLinked = (assets: GroupAssets, link: GroupAssetLink): boolean =>
  assets.links.get(link.connection) === link &&
  findMember(assets, link.connection)?.pairedAt === link.pairedAt;

/** Phones load only what they show. */
export const isToComputer = (assets: GroupAssets, link: GroupAssetLink): boolean =>
  link.connection.isOpen && findMember(assets, link.connection)?.deviceKind === "desktop";

/** Whether a note of the room holds the asset, or the one of which it is the preview. */
export function refersToAsset(room: RelayRoom, assetId: string): boolean {
  const ids = collectDurableAssetIds(room);
  return ids.has(assetId) || (assetId.endsWith("-preview") && ids.has(assetId.slice(0, -"-preview".length)));
}

/** Tells whoever may want it that an asset is here now: the room's clients, and the other computers of its group. */
export function announceAsset(
  assets: GroupAssets,
  room: RelayRoom,
  { assetId, size, mimeType, kind }: StoredAssetMetadata,
): void {
  const news = { type: "asset:available", assetId, size, mimeType, kind } as const;
  broadcast(room, news);
  if (room !== findGroupRoom(assets) || !refersToAsset(room, assetId)) return;
  for (const link of assets.links.values())
    if (isToComputer(assets, link) && isLinked(assets, link)) link.sender.receiver.send(news);
}

/** Takes a link into use, on which the mesh has let in a member. */
export function attachLink(
  assets: GroupAssets,
  connection: GroupPeerConnection,
  serve: (link: GroupAssetLink, request: Record<string, unknown>) => void,
): void {
  const pairedAt = findMember(assets, connection)?.pairedAt;
  if (pairedAt === undefined || assets.links.has(connection)) return;
  const link: GroupAssetLink = {
    connection,
    pairedAt,
    replies: new Map(),
    loading: [],
    queue: new SerialQueue(),
    requests: 0,
    sender: new AssetSender(
      {
        get isOpen() {
          return connection.isOpen && isLinked(assets, link);
        },
        send: (message) => void connection.send(message).catch(() => {}),
        drained: () => connection.flush(),
        refuse: ({ requestId, transferId }) =>
          link.sender.receiver.send({
            type: "asset:transfer:error",
            requestId,
            transferId,
            code: "not_found",
            message: "This attachment is not available on the connected desktop.",
          }),
      },
      new Pace(),
    ),
    subscriptions: [],
  };
  assets.links.set(connection, link);
  link.subscriptions.push(
    connection.onMessage((value) => {
      if (!isRecord(value) || typeof value.type !== "string" || !value.type.startsWith("asset:")) return;
      const reply = typeof value.requestId === "string" ? link.replies.get(value.requestId) : undefined;
      if (reply) return reply(value);
      if (!isLinked(assets, link)) return;
      // Given up before it began: nobody else would ever end it there.
      if (value.type === "asset:download:meta" && typeof value.transferId === "string")
        return cancelAtSource(assets, link, value.transferId);
      serve(link, value);
    }),
    connection.onClose(() => detachLink(assets, connection)),
  );
}

/** Ends everything on a link; does nothing when that has happened. */
export function detachLink({ links }: GroupAssets, connection: GroupPeerConnection): void {
  const link = links.get(connection);
  if (!link) return;
  links.delete(connection);
  for (const end of link.subscriptions) end();
  void link.sender.close();
  for (const [requestId, reply] of [...link.replies])
    reply({
      type: "asset:transfer:error",
      requestId,
      code: "invalid_transfer",
      message: "The attachment source disconnected.",
    } satisfies AssetRelayMessage);
}

/** Begins a download from the link as soon as fewer run there than it takes. */
export function takePlace({ loading }: GroupAssetLink, begin: () => void): void {
  if (loading.push(begin) <= MAX_LINK_DOWNLOADS) begin();
}

/** Lets the next download begin; one that still waited never does. */
export function leavePlace({ loading }: GroupAssetLink, begin: () => void): void {
  const [index, next] = [loading.indexOf(begin), loading[MAX_LINK_DOWNLOADS]];
  if (index >= 0) loading.splice(index, 1);
  if (index >= 0 && index < MAX_LINK_DOWNLOADS) next?.();
}

export const createRequestId = (purpose: "head" | "download"): string =>
  `mesh_${purpose}_${randomBytes(18).toString("base64url")}`;

/** Sends a request as a client of the other computer would. Fails when the link is closed. */
export async function sendRequest(
  { relay }: GroupAssets,
  { connection }: GroupAssetLink,
  message: WithoutEnvelope<AssetClientMessage>,
): Promise<void> {
  const clientId = relay.group.bridge?.localDeviceId;
  await connection.send({ ...message, code: connection.profile.roomCode, clientId });
}

/** By the id of the transfer, or of its request when the other computer hasn't told that yet. */
export function cancelAtSource(assets: GroupAssets, link: GroupAssetLink, transferId: string): void {
  sendRequest(assets, link, { type: "asset:transfer:cancel", transferId }).catch(() => {});
}

/** The link to the computer that says first that it has the asset, or null. */
export async function findAssetSource(
  assets: GroupAssets,
  room: RelayRoom,
  assetId: string,
  excluded: ReadonlySet<GroupAssetLink> = new Set(),
): Promise<GroupAssetLink | null> {
  if (!refersToAsset(room, assetId)) return null;
  const candidates = [...assets.links.values()].filter(
    (link) => link.connection.isOpen && !excluded.has(link) && isLinked(assets, link),
  );
  const answers = candidates.map(async (link) => {
    if (!(await hasAsset(assets, link, assetId)) || !isLinked(assets, link)) throw new Error("not_found");
    return link;
  });
  return Promise.any(answers).catch(() => null);
}

function hasAsset(assets: GroupAssets, link: GroupAssetLink, assetId: string): Promise<boolean> {
  const requestId = createRequestId("head");
  return new Promise((resolve) => {
    const answer = (exists: boolean) => {
      clearTimeout(timer);
      link.replies.delete(requestId);
      resolve(exists);
    };
    const timer = setTimeout(answer, SOURCE_ANSWER_MS, false);
    link.replies.set(requestId, (reply) =>
      answer(reply.type === "asset:head:result" && reply.assetId === assetId && reply.exists === true),
    );
    sendRequest(assets, link, { type: "asset:head", requestId, assetId }).catch(() => answer(false));
  });
}
