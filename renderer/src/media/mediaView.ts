import { deepEqual } from "@vantorel/protocol";
import { atMostEvery, repeat } from "../clock.js";
import { MEDIA_RENDER_ERROR_EVENT } from "../editors/text/media.js";
import { isLoaded, loadAttachmentMedia } from "./content/loadAttachmentMedia.js";
import type { MediaContext } from "./content/mediaContext.js";
import type { MediaAccess } from "./mediaAccess.js";
import { listen, onAvailableAssets } from "./mediaEvents.js";
import { attachmentMediaKey, baseAssetId, mediaKey } from "./mediaKeys.js";
import type { MediaAttachment, MediaState } from "./mediaState.js";
import { PENDING } from "./store/MediaStates.js";

/** How often a view looks for what is still missing. */
const RELOAD_MS = 900;

/** Each news has the whole note drawn anew, and hundreds of pictures may arrive or fail at once. */
const NEWS_MS = 100;

/** What a view wants to show. */
export interface MediaRequest {
  readonly code: string;
  readonly access: MediaAccess;
  readonly attachments: readonly MediaAttachment[];
  /** Whether pictures are needed, and not only what there is. */
  readonly eager: boolean;
}

export type MediaStatesById = Readonly<Record<string, MediaState>>;

export interface MediaView {
  /** The same object until something in it changes. */
  read(): MediaStatesById;
  /** Returns what ends it. */
  subscribe(listener: () => void): () => void;
  /** Loads what is missing, and whatever changes, until the returned function is called. */
  open(): () => void;
}

export function createMediaView(context: MediaContext, request: MediaRequest): MediaView {
  const { code, access, attachments, eager } = request;
  const { states, progress, events, clock } = context;
  let shown: MediaStatesById = {};
  const load = () => {
    for (const attachment of attachments) void loadAttachmentMedia(context, code, access, attachment, eager);
  };

  return {
    read() {
      const current = Object.fromEntries(
        attachments.map((attachment) => {
          const { id } = attachment;
          const state = describeState(context, code, attachment);
          return [id, deepEqual(shown[id], state) ? shown[id]! : state];
        }),
      );
      if (!deepEqual(shown, current)) shown = current;
      return shown;
    },
    subscribe(listener) {
      const [tell, stopTelling] = atMostEvery(clock, NEWS_MS, listener);
      const ends = [states.subscribe(tell), progress.subscribeTransferProgress(tell), stopTelling];
      return () => {
        for (const end of ends) end();
      };
    },
    open() {
      if (attachments.length === 0) return () => {};
      const ends = [
        states.hold(attachments.map((attachment) => attachmentMediaKey(code, attachment))),
        repeat(clock, RELOAD_MS, () => {
          const isMissing = (attachment: MediaAttachment) => !isLoaded(context, code, attachment, eager);
          if (attachments.some(isMissing)) load();
        }),
        onAvailableAssets(events, load),
        listen<BrokenPicture>(events, MEDIA_RENDER_ERROR_EVENT, (broken) => {
          const attachment = attachments.find(({ id }) => id === broken.attachmentId);
          if (attachment && replaceBrokenSource(context, code, attachment)) load();
        }),
      ];
      load();
      return () => {
        for (const end of ends) end();
      };
    },
  };
}

function describeState(context: MediaContext, code: string, attachment: MediaAttachment): MediaState {
  const { states, progress: transfers, relay } = context;
  const key = attachmentMediaKey(code, attachment);
  const state = states.get(key);
  const progress = transfers.transferProgressPercent(attachment.assetId ?? attachment.id);
  const unshared = relay.refusal(key);
  return {
    ...state,
    // What failed before is arriving now.
    status: state.status === "error" && progress !== undefined ? "pending" : state.status,
    ...(progress !== undefined && { progress }),
    ...(unshared !== undefined && { unshared }),
  };
}

interface BrokenPicture {
  attachmentId: string;
}

/** Never shows the picture's present source again. False when the failure is that of an earlier one. */
function replaceBrokenSource(
  { states, brokenSources }: MediaContext,
  code: string,
  attachment: MediaAttachment,
): boolean {
  const key = attachmentMediaKey(code, attachment);
  const { url, sourceAssetId = attachment.assetId } = states.get(key);
  // Each view that shows it reports the same failure.
  if (attachment.assetId === undefined || sourceAssetId === undefined || url === undefined) return false;
  brokenSources.add(mediaKey(code, sourceAssetId));
  states.setMediaState(key, PENDING);
  return true;
}

/** Takes note of what the relay has got, before the views hear of it. A new preview is fetched with its picture. */
export function noteAvailableAsset({ relay }: MediaContext, code: string, assetId: string): void {
  relay.note(mediaKey(code, assetId), true);
  relay.unsettle(mediaKey(code, baseAssetId(assetId)));
}
