import type { RelayMessage } from "@vantorel/protocol";
import type { AttachmentsBridge, DownloadsBridge } from "../bridge/desktopBridge.js";
import { loadLocalSecureProfile } from "../bridge/localSecureProfile.js";
import { type Clock, repeat, systemClock } from "../clock.js";
import { dropAbandonedCopies } from "./content/dropAbandonedCopies.js";
import { getAttachmentBlob } from "./content/fetchMedia.js";
import {
  cacheLocalAttachmentBlob,
  keepBlob,
  markAttachmentMediaFailed,
  markAttachmentMediaPending,
  markAttachmentMediaReady,
  shareNewAttachment,
} from "./content/localUploads.js";
import type { MediaContext } from "./content/mediaContext.js";
import { RelayHoldings } from "./content/RelayHoldings.js";
import { ensureAttachmentsReplicated } from "./content/replicateMedia.js";
import { saveAttachmentToDisk } from "./content/saveAttachmentToDisk.js";
import { uploadMediaAsset } from "./content/uploadMediaAsset.js";
import type { MediaAccess } from "./mediaAccess.js";
import { announceAvailableAssets } from "./mediaEvents.js";
import type { MediaAttachment } from "./mediaState.js";
import { createMediaView, type MediaRequest, noteAvailableAsset } from "./mediaView.js";
import { MediaMemoryCache } from "./store/MediaMemoryCache.js";
import { createMediaRoomStore } from "./store/MediaRoomStore.js";
import { MediaStates, type ObjectUrls } from "./store/MediaStates.js";
import { MediaDatabase } from "./store/mediaDatabase.js";
import {
  copyMediaToCanonicalRoom,
  type MediaRelocation,
  moveMediaToCanonicalRoom,
} from "./store/relocateMedia.js";
import { AttachmentChannel, type AttachmentSocket } from "./transfers/channel.js";
import { TransferProgressRegistry } from "./transfers/transferProgress.js";
import { TransferQueue } from "./transfers/transferQueue.js";

/** As many as the relay takes of one connection. */
const UPLOADS_AT_ONCE = 2;
const DOWNLOADS_AT_ONCE = 4;
/** How often the window looks whether the next try for a missing attachment is due. */
const REPLICATION_CHECK_MS = 1000;

/** Everything outside itself that a window's media works with. */
export interface MediaEnvironment {
  readonly clock: Clock;
  readonly indexedDB: IDBFactory | undefined;
  readonly urls: ObjectUrls;
  readonly events: EventTarget;
  /** Where this desktop has its relay: another application on the computer may have one as well. */
  findRelayUrl(code: string): Promise<string>;
  /** Asked for at each use. */
  downloadsBridge(): DownloadsBridge | undefined;
  attachmentsBridge(): AttachmentsBridge | undefined;
}

const pageEnvironment = (): MediaEnvironment => ({
  clock: systemClock,
  indexedDB: globalThis.indexedDB,
  urls: URL,
  events: globalThis as unknown as EventTarget,
  async findRelayUrl(code) {
    const profile = await loadLocalSecureProfile(code).catch((cause) => {
      throw new Error("The media connection closed.", { cause });
    });
    return profile.relayUrl;
  },
  downloadsBridge: () => globalThis.vantorelDownloads,
  attachmentsBridge: () => globalThis.vantorelAttachments,
});

/** The attachments of one window: their way to and from the relay, what is kept here, and what is shown. */
export function createWindowMedia(options: Partial<MediaEnvironment> = {}) {
  const environment = { ...pageEnvironment(), ...options };
  const { clock, events, findRelayUrl, attachmentsBridge } = environment;
  const context: MediaContext = {
    clock,
    events,
    findRelayUrl,
    attachmentsBridge,
    channel: new AttachmentChannel(clock),
    progress: new TransferProgressRegistry(clock),
    database: new MediaDatabase(environment.indexedDB),
    memory: new MediaMemoryCache(),
    states: new MediaStates(environment.urls),
    relay: new RelayHoldings(clock.now),
    uploads: new TransferQueue(UPLOADS_AT_ONCE),
    downloads: new TransferQueue(DOWNLOADS_AT_ONCE),
    localUploads: new Map(),
    brokenSources: new Set(),
    outdated: new Set(),
    loads: new Map(),
    fetches: new Map(),
    replications: new Map(),
  };
  const { channel, relay } = context;
  const roomStore = createMediaRoomStore(context.database, context.memory);
  let roomCode = "";
  let replicate = async () => {};
  let hasTidiedUp = false;
  const insertions = new Set<Promise<void>>();

  return {
    // For the window's session.

    /** Transfers go over this connection from now on; returns what ends that. */
    registerSecureAttachmentConnection(socket: AttachmentSocket, code: string, clientId: string): () => void {
      relay.begin();
      roomCode = code;
      const release = channel.registerSecureAttachmentConnection(socket, code, clientId);
      const stop = repeat(clock, REPLICATION_CHECK_MS, () => void replicate());
      return () => {
        stop();
        release();
      };
    },
    /** Takes a message that belongs to a transfer; false for any other, news of the relay's attachments included. */
    routeSecureAssetMessage(message: RelayMessage): boolean {
      if (message.type === "asset:available") {
        noteAvailableAsset(context, roomCode, message.assetId);
        announceAvailableAssets(events, message);
      }
      // Comes with each letter that is written on another computer, too.
      if (message.type === "peers:updated") relay.notePeers(message.peers.map(({ clientId }) => clientId));
      return channel.routeSecureAssetMessage(message);
    },
    /**
     * These are all attachments of the notes. What is missing here or at the relay is moved in the background, and tried
     * again for as long as the notes hold it.
     */
    ensureAttachmentsReplicated(code: string, access: MediaAccess, attachments: readonly MediaAttachment[]) {
      replicate = () => ensureAttachmentsReplicated(context, code, access, attachments);
      // Only when the window begins: nobody is about to take back a deletion yet.
      if (access.assetToken && !hasTidiedUp) {
        hasTidiedUp = true;
        void dropAbandonedCopies(context, code, access, attachments).catch(() => {}); // the next start tries again
      }
      return replicate();
    },

    /** Resolves when all that is being inserted is in its note, and all new attachments outlive the window. */
    async finishKeeping(): Promise<void> {
      await Promise.allSettled(insertions);
      await context.database.finishWriting();
    },
    get isSending(): boolean {
      return context.localUploads.size > 0;
    },

    // For the move to another room.

    copyMediaToCanonicalRoom: (relocation: MediaRelocation, store = roomStore) =>
      copyMediaToCanonicalRoom(relocation, store),
    moveMediaToCanonicalRoom: (relocation: MediaRelocation, store = roomStore) =>
      moveMediaToCanonicalRoom(relocation, store),

    // For the screens.

    createView: (request: MediaRequest) => createMediaView(context, request),
    /** Something that was pasted or chosen is being read and comes into its note: a closing window waits for it. */
    async followInsertion(insertion: Promise<void>): Promise<void> {
      insertions.add(insertion);
      await insertion.finally(() => insertions.delete(insertion));
    },
    /** Stores what is about to come into a note, where that can be. A note should never be on the disk without it. */
    keepContent: (code: string, assetId: string, file: Blob) => keepBlob(context, code, assetId, file),
    /** The note had no room for it. */
    forgetContent: (code: string, assetId: string) => roomStore.delete(code, assetId).catch(() => {}),
    /**
     * Shows the new attachment from its file at once, keeps it in this window and sends it to the relay. Resolves when
     * the relay has it, and also when it has to wait for a connection: it is sent later then. Rejects when the relay
     * refuses it for good: it stays on this desktop, marked as not shared.
     */
    shareNewAttachment: (code: string, access: MediaAccess, attachment: MediaAttachment, file: Blob) =>
      shareNewAttachment(context, code, access, attachment, file),
    /** The content, from wherever it is. Fails with a sentence that says why there is none. */
    getAttachmentBlob: (code: string, access: MediaAccess, attachment: MediaAttachment) =>
      getAttachmentBlob(context, code, access, attachment),
    /** True when it was saved or the user changed their mind; false where the desktop can't save files. */
    saveAttachmentToDisk: (code: string, access: MediaAccess, attachment: MediaAttachment) =>
      saveAttachmentToDisk(context, environment.downloadsBridge(), code, access, attachment),
    // The steps of `shareNewAttachment`, for an editor that goes another way.
    markAttachmentMediaPending: (code: string, attachment: MediaAttachment) =>
      markAttachmentMediaPending(context, code, attachment),
    cacheLocalAttachmentBlob: (code: string, attachment: MediaAttachment, blob: Blob) =>
      cacheLocalAttachmentBlob(context, code, attachment, blob),
    markAttachmentMediaReady: (code: string, attachment: MediaAttachment, blob: Blob) =>
      markAttachmentMediaReady(context, code, attachment, blob),
    markAttachmentMediaFailed: (code: string, attachment: MediaAttachment, message: string) =>
      markAttachmentMediaFailed(context, code, attachment, message),
    uploadMediaAsset: (code: string, access: MediaAccess, attachment: MediaAttachment, blob: Blob) =>
      uploadMediaAsset(context, code, access, attachment, blob),
  };
}
