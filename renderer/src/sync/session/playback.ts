/*
 * Shows arriving documents as a run of frames, one animation tick after another, so the view can
 * lag behind the session's own documents. The shared playback state holds the frames still to come
 * and the cancel function of the single pending request; each tick replaces both and stops asking
 * once no frames are left.
 */
import type { LiveDocument } from "@vantorel/protocol";
import { appendRemoteFrame, NO_PLAYBACK, sampleRemoteDocumentFrames } from "../playback/remotePlayback.js";
import type { SessionContext } from "./context.js";

/** The screens see documents on the way to this one, so that a stroke appears as it was drawn. */
export function playDocument(context: SessionContext, document: LiveDocument): void {
  const { environment, playback, view } = context;
  const frames = appendRemoteFrame(playback.frames, view.document, document, environment.animation.now());
  // A pending request is kept, since its callback reads the frames afresh; a second one would run
  // two loops over the same frames.
  context.playback = { frames, cancel: playback.cancel ?? requestFrame(context) };
}

const requestFrame = (context: SessionContext): (() => void) =>
  context.environment.animation.request((now) => {
    const { document, frames } = sampleRemoteDocumentFrames(context.playback.frames, now);
    context.playback = { frames, cancel: frames.length > 0 ? requestFrame(context) : null };
    if (document) context.show({ document, renamedNotes: context.documents.renamedNotes });
  });

export function stopPlayback(context: SessionContext): void {
  context.playback.cancel?.();
  context.playback = NO_PLAYBACK;
}
