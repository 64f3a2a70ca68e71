import { deepEqual } from "@vantorel/protocol";
import { useEffect, useMemo, useRef, useSyncExternalStore } from "react";
import type { MediaAccess } from "./mediaAccess.js";
import type { MediaAttachment } from "./mediaState.js";
import type { MediaStatesById } from "./mediaView.js";
import { windowMedia } from "./windowMedia.js";

/**
 * The states of a note's attachments by their ids, for the editors' `mediaStates`. Loads what is missing for as long as
 * the component is there. Lists with equal content are equal, and so are the results. Without `eager` no picture gets
 * an address.
 */
export function useAttachmentMedia(
  code: string,
  { clientId, assetToken }: MediaAccess,
  attachments: readonly MediaAttachment[],
  eager = true,
): MediaStatesById {
  const request = useUnchanged({
    code,
    access: { clientId, assetToken },
    attachments: attachments.map(describeSource),
    eager,
  });
  const view = useMemo(() => windowMedia.createView(request), [request]);
  useEffect(() => view.open(), [view]);
  return useUnchanged(useSyncExternalStore(view.subscribe, view.read));
}

/** An attachment moves in its text with every letter before it, and a picture changes its size. */
const describeSource = ({
  id,
  assetId,
  dataUrl,
  kind,
  name,
  mimeType,
}: MediaAttachment): MediaAttachment => ({
  id,
  assetId,
  dataUrl,
  kind,
  name,
  mimeType,
});

/** The earlier value for as long as the new ones are equal to it. */
function useUnchanged<Value>(value: Value): Value {
  const latest = useRef(value);
  if (!deepEqual(latest.current, value)) latest.current = value;
  return latest.current;
}
