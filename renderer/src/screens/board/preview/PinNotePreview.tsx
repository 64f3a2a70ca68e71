import type { NuvrelNote } from "@vantorel/protocol";
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { NO_MEDIA_STATES, noteInk, noteTypography, RichTextPreview } from "../../../editors/index.js";
import { type MediaAccess, useAttachmentMedia } from "../../../media/index.js";
import styles from "./preview.module.css";

export interface PinNotePreviewProps {
  code: string;
  mediaAuth: MediaAccess;
  note: NuvrelNote;
  /** In board units, or pixels in a list. */
  surfaceWidth: number;
  /** Whole units that the text needs. */
  onHeightChange?: ((height: number) => void) | undefined;
}

const BLANK = "Blank pin";

/** A saved pin's text with its pictures and files, line for line as the editor shows it. */
export function PinNotePreview({ note, surfaceWidth, ...props }: PinNotePreviewProps) {
  const element = useRef<HTMLDivElement>(null);
  const { text, richText, attachments, drawings } = note;
  const isBlank = text === "" && attachments.length === 0 && drawings.length === 0;
  const isNear = useNearness(element, attachments.length > 0);
  const mediaStates = useAttachmentMedia(props.code, props.mediaAuth, isNear ? attachments : NOTHING);
  useHeightReports(element, note, props.onHeightChange);
  return (
    <div
      ref={element}
      className={styles.text}
      style={{ ...noteTypography(surfaceWidth), ...noteInk(note.color) }}
    >
      <RichTextPreview
        text={isBlank ? BLANK : text}
        richText={isBlank ? undefined : richText}
        attachments={attachments}
        mediaStates={isNear ? mediaStates : NO_MEDIA_STATES}
        surfaceWidth={surfaceWidth}
      />
    </div>
  );
}

const NOTHING: NuvrelNote["attachments"] = [];

/** Pixels around the window within which pictures are worth loading. */
const NEAR = "180px";

/** Whether the preview has ever come near the window. */
function useNearness(element: RefObject<HTMLElement | null>, isAsked: boolean): boolean {
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    if (!isAsked || isNear) return;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) setNear(true);
      },
      { rootMargin: NEAR },
    );
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [element, isAsked, isNear]);
  return isNear;
}

/** A height counts only for the version of the note that it was measured for, so each has its own, the same ones too. */
function useHeightReports(
  element: RefObject<HTMLElement | null>,
  note: NuvrelNote,
  onHeightChange: ((height: number) => void) | undefined,
): void {
  const report = useEffectEvent((height: number) => onHeightChange?.(Math.ceil(height)));
  const isWanted = onHeightChange !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new observer reports what there is, before it is painted
  useLayoutEffect(() => {
    if (!isWanted) return;
    const observer = new ResizeObserver(([entry]) => report(entry!.borderBoxSize[0]!.blockSize));
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [element, note, isWanted]);
}
