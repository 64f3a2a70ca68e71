import type { LiveDocument } from "@vantorel/protocol";
import { interpolateRemoteDocument } from "./interpolateDrawings.js";

/** A document and when it came, in milliseconds of the window's monotonic clock. */
export interface RemotePlaybackFrame {
  at: number;
  document: LiveDocument;
}

/** What is under way in a window. */
export interface Playback {
  readonly frames: readonly RemotePlaybackFrame[];
  /** Null while nothing moves. */
  readonly cancel: (() => void) | null;
}

export const NO_PLAYBACK: Playback = { frames: [], cancel: null };

/** Others' strokes come in pieces. So far behind, the next piece is nearly always there when it is needed. */
const PLAYBACK_DELAY_MS = 96;
/** The first piece is drawn over this time, as if the note had been as it is until then. */
const FIRST_FRAME_MS = 80;
/** Frames beside the newest one; more than the delay holds. */
const KEPT_FRAMES = 5;
/** No two frames have the same time. */
const MIN_FRAME_SPACING_MS = 0.01;

/** Whether a document shows a stroke that another device is still drawing. */
export const isRemoteTransientUpdate = (
  updatedBy: string,
  clientId: string,
  transient: true | undefined,
): boolean => transient === true && updatedBy !== clientId;

/** The frames with another one at their end. Without any, playback begins with the document that is shown. */
export function appendRemoteFrame(
  frames: readonly RemotePlaybackFrame[],
  displayed: LiveDocument,
  incoming: LiveDocument,
  now: number,
): RemotePlaybackFrame[] {
  const last = frames.at(-1);
  if (!last)
    return [
      { at: now - FIRST_FRAME_MS, document: displayed },
      { at: now, document: incoming },
    ];
  const at = Math.max(now, last.at + MIN_FRAME_SPACING_MS);
  return [...frames.slice(-KEPT_FRAMES), { at, document: incoming }];
}

/** What to show at a moment, and the frames that are still needed: none when the newest document is shown. */
export interface PlaybackSample {
  document: LiveDocument | null;
  frames: readonly RemotePlaybackFrame[];
}

export function sampleRemoteDocumentFrames(
  frames: readonly RemotePlaybackFrame[],
  now: number,
): PlaybackSample {
  const target = now - PLAYBACK_DELAY_MS;
  const next = frames.findIndex(({ at }) => at > target);
  if (next === -1) return { document: frames.at(-1)?.document ?? null, frames: [] };
  if (next === 0) return { document: frames[0]!.document, frames };
  const [from, to] = [frames[next - 1]!, frames[next]!];
  const fraction = (target - from.at) / (to.at - from.at);
  return {
    document: interpolateRemoteDocument(from.document, to.document, fraction),
    frames: frames.slice(next - 1),
  };
}
