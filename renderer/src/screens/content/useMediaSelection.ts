import type { Attachment } from "@vantorel/protocol";
import { type RefObject, useCallback, useEffect, useEffectEvent, useState } from "react";
import { MEDIA_LAYOUT_EVENT, mediaAtomAround } from "../../editors/index.js";
import type { AttachmentFrame } from "./MediaFrame.js";
import type { PinContentHost } from "./PinContent.js";

/** The attachment that the user chose in the text, and where it stands on the paper. */
export interface MediaSelection {
  attachment: Attachment | null;
  /** Null also while it is scrolled out of sight. */
  frame: AttachmentFrame | null;
  select: (attachmentId: string | null) => void;
  measure: () => void;
}

/** Ends with a press anywhere but on an attachment, the frame or its menu, which lie in `layer`. */
export function useMediaSelection(
  host: RefObject<PinContentHost>,
  layer: RefObject<HTMLElement | null>,
): MediaSelection {
  const [id, setId] = useState<string | null>(null);
  const [frame, setFrame] = useState<AttachmentFrame | null>(null);
  const { attachments } = host.current.note;
  const attachment = attachments.find((candidate) => candidate.id === id) ?? null;
  if (id !== null && !attachment) setId(null);

  // One that was still being measured when the selection ended, too.
  if (id === null && frame) setFrame(null);

  const measure = useCallback(() => {
    if (id === null) return;
    requestAnimationFrame(() =>
      setFrame((before) => {
        const next = measureFrame(host.current, id);
        return before && next && isSameFrame(before, next) ? before : next;
      }),
    );
  }, [host, id]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what else stands in the text may have moved it.
  useEffect(measure, [measure, attachments, host.current.zoom]);

  const endFromOutside = useEffectEvent(({ target }: Event) => {
    const isOnAttachment = host.current.paper.current?.contains(target as Node) && mediaAtomAround(target);
    if (!isOnAttachment && !layer.current?.contains(target as Node)) setId(null);
  });
  const isSelected = id !== null;
  useEffect(() => {
    if (!isSelected) return;
    const ended = new AbortController();
    const { signal } = ended;
    window.addEventListener("resize", measure, { signal });
    window.addEventListener(MEDIA_LAYOUT_EVENT, measure, { signal });
    const press = (event: Event) => endFromOutside(event);
    document.addEventListener("pointerdown", press, { capture: true, signal });
    return () => ended.abort();
  }, [isSelected, measure]);

  return { attachment, frame: attachment && frame, select: setId, measure };
}

function measureFrame({ editor, paper, zoom = 1 }: PinContentHost, id: string): AttachmentFrame | null {
  const place = editor.current?.getAttachmentRect(id);
  if (!editor.current || !place || !paper.current) return null;
  const { clientLeft, clientTop, clientHeight } = paper.current;
  const around = paper.current.getBoundingClientRect();
  const shownTop = (place.top - around.top) / zoom - clientTop;
  const left = (place.left - around.left) / zoom - clientLeft;
  const width = place.width / zoom;
  const height = place.height / zoom;
  if (shownTop + height <= 0 || shownTop >= clientHeight) return null;
  const scrollTop = editor.current.getScrollTop();
  return { left, top: shownTop + scrollTop, width, height, scrollTop };
}

const isSameFrame = (first: AttachmentFrame, second: AttachmentFrame): boolean =>
  (Object.keys(first) as (keyof AttachmentFrame)[]).every((key) => first[key] === second[key]);
