/*
 * Renders a note as static markup: one block for each line of text, with pictures and file chips
 * inside the lines or after them. The text is cut to the lines that can be shown, attachments are
 * matched to places in it, and a description of the lines is built from both. Each described line
 * goes to a memoized component together with shared media settings, so that a changed letter
 * redraws little. Pictures keep their own load state and report a failed load outward, while
 * everything else follows from the props.
 */
import {
  type Attachment,
  deepEqual,
  imageDisplayFraction,
  imageDisplayWidthToPixels,
  normalizeRichText,
  type RichText,
} from "@vantorel/protocol";
import { type CSSProperties, Fragment, memo, useRef, useState } from "react";
import {
  type AttachmentMediaState,
  dispatchMediaRenderError,
  isImageAttachment,
  type MediaStates,
  NO_MEDIA_STATES,
  shownName,
} from "./media.js";
import { firstLinesOf } from "./model/lineLimit.js";
import styles from "./RichTextPreview.module.css";
import { ZERO_WIDTH_SPACE } from "./view/caretAnchor.js";
import { describeNote } from "./view/describeNote.js";
import { IMAGE_WIDTH } from "./view/imageWidth.js";
import { MARKER_ATTRIBUTE, markerStyle } from "./view/listMarker.js";
import { marksToStyle } from "./view/marksToStyle.js";
import { ATOM_ID_ATTRIBUTE, FILE_CHIP_ICON } from "./view/mediaAtom.js";
import viewStyles from "./view/RichTextView.module.css";
import { type DescribedLine, type DescribedNote, placeAttachments } from "./view/textLines.js";

export interface RichTextPreviewProps {
  text: string;
  richText?: RichText | undefined;
  attachments: readonly Attachment[];
  /**
   * Keyed by attachment id. A changed state has to arrive in a new object: the memo around the
   * preview compares props by identity and would miss a change made in place.
   */
  mediaStates?: MediaStates | undefined;
  /** Pixels against which the widths of images count. */
  surfaceWidth?: number | undefined;
  /** The widest that an image may be, in pixels. */
  contentWidth?: number | undefined;
  className?: string | undefined;
  style?: CSSProperties | undefined;
}

/** A note's text as the editor shows it, for reading only. Attachments without a place in the text follow it. */
export const RichTextPreview = memo(function RichTextPreview(props: RichTextPreviewProps) {
  const { richText, attachments, mediaStates = NO_MEDIA_STATES, className = "", style } = props;
  // Cut first, because placement, formatting and description below must all count positions in the
  // same shortened text.
  const text = firstLinesOf(props.text);
  const { surfaceWidth, contentWidth } = props;
  const placed = placeAttachments(text, attachments);
  // Holds the attachment objects themselves, not their ids. The filter below compares by identity,
  // so a copy in `placed` would make an attachment show twice, in its line and after the text.
  const shown = new Set(placed.values());
  const media = { mediaStates, surfaceWidth, contentWidth };
  // Carries the last description into the next render. A line object that comes back unchanged
  // passes `isSameLine` on identity alone; a rebuilt one costs a deep comparison.
  const described = useRef<DescribedNote>(null);
  described.current = describeNote(
    { text, richText: normalizeRichText(text, richText), placed },
    described.current,
  );
  return (
    <div
      aria-hidden="true"
      className={`${styles.preview} ${className}`}
      style={style}
      data-has-media={placed.size > 0 || undefined}
    >
      {described.current.lines.map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines have no identity of their own.
        <PreviewLine key={index} line={line} media={media} />
      ))}
      {attachments
        .filter((attachment) => !shown.has(attachment))
        .map((attachment) => (
          <PreviewMedia key={attachment.id} attachment={attachment} media={media} />
        ))}
    </div>
  );
});

/** How attachments are shown, wherever they stand. */
type MediaSettings = Pick<RichTextPreviewProps, "surfaceWidth" | "contentWidth"> & {
  mediaStates: MediaStates;
};

interface PreviewLineProps {
  line: DescribedLine;
  media: MediaSettings;
}

/** While someone types, a preview gets the whole note with each letter, and one line of it is another. */
const isSameLine = (before: PreviewLineProps, after: PreviewLineProps): boolean =>
  (before.line === after.line || deepEqual(before.line, after.line)) &&
  (!after.line.hasMedia || deepEqual(before.media, after.media));

/**
 * The media settings are a new object on each render of the preview, hence the comparison by
 * content. When `surfaceWidth` goes from 300 to 400, lines with media render again and lines of
 * mere text don't.
 */
const PreviewLine = memo(
  ({ line, media }: PreviewLineProps) => (
    <div
      dir={line.direction}
      className={`${viewStyles.line} ${line.hasShortWords ? viewStyles.shortWords : ""}`}
      data-alignment={line.alignment}
      data-list={line.isListItem ? "" : undefined}
      {...{ [MARKER_ATTRIBUTE]: line.marker || undefined }}
      style={markerStyle(line)}
    >
      {line.pieces.length === 0 && <br />}
      {line.pieces.map((piece, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: pieces have no identity of their own.
        <Fragment key={index}>
          {piece.attachment ? (
            <PreviewMedia attachment={piece.attachment} media={media} />
          ) : (
            <span style={marksToStyle(piece.marks)}>{piece.text}</span>
          )}
        </Fragment>
      ))}
      {/* Text flows around pictures, so they alone would give a line no height. */}
      {line.pieces.length > 0 && line.pieces.every((piece) => piece.attachment) && ZERO_WIDTH_SPACE}
    </div>
  ),
  isSameLine,
);

interface PreviewMediaProps {
  attachment: Attachment;
  media: MediaSettings;
}

function PreviewMedia({ attachment, media }: PreviewMediaProps) {
  const { surfaceWidth, contentWidth } = media;
  const state = media.mediaStates[attachment.id];
  // An attachment without an entry counts as pending, so it still takes its place.
  const status = state?.status ?? "pending";
  if (isImageAttachment(attachment)) {
    const { displayWidth, pixelWidth, pixelHeight } = attachment;
    // Without a surface width the share stays relative: a fraction of 0.5 gives "50%". With one it
    // becomes pixels, and the surface width is also the cap when no content width is given.
    const width =
      surfaceWidth === undefined
        ? `${imageDisplayFraction(displayWidth) * 100}%`
        : `${imageDisplayWidthToPixels(displayWidth, surfaceWidth, contentWidth ?? surfaceWidth)}px`;
    // A missing or zero dimension falls back to 4 / 3; 800 by 600 gives "800 / 600".
    const aspectRatio = pixelWidth && pixelHeight ? `${pixelWidth} / ${pixelHeight}` : "4 / 3";
    // The URL as key mounts a fresh picture when it changes. Otherwise a "failed" from the old URL
    // would stay and the new one would never be tried.
    return (
      <PreviewPicture
        key={state?.url}
        attachment={attachment}
        url={state?.url}
        status={status}
        style={{ [IMAGE_WIDTH]: width, aspectRatio } as CSSProperties}
      />
    );
  }
  // The name stands in an attribute, so the chip adds no letters to the preview's text.
  return (
    <span
      className={`${viewStyles.atom} ${viewStyles.file}`}
      {...{ [ATOM_ID_ATTRIBUTE]: attachment.id }}
      data-status={status}
    >
      <svg viewBox="0 0 24 24" aria-hidden="true">
        <path d={FILE_CHIP_ICON} />
      </svg>
      <span className={viewStyles.fileName} data-file-name={shownName(attachment)} />
    </span>
  );
}

interface PreviewPictureProps {
  attachment: Attachment;
  url: string | undefined;
  status: AttachmentMediaState["status"];
  style: CSSProperties;
}

function PreviewPicture({ attachment, url, status, style }: PreviewPictureProps) {
  // Null until the image answers: picture and placeholder are then both there. "loaded" removes
  // the placeholder, "failed" the picture.
  const [result, setResult] = useState<"loaded" | "failed" | null>(null);
  return (
    <span
      className={`${viewStyles.atom} ${viewStyles.image}`}
      {...{ [ATOM_ID_ATTRIBUTE]: attachment.id }}
      data-status={status}
      data-loaded={result === "loaded" ? "" : undefined}
      data-failed={result === "failed" ? "" : undefined}
      style={style}
    >
      {url && result !== "failed" && (
        <img
          src={url}
          alt=""
          draggable={false}
          onLoad={() => setResult("loaded")}
          onError={() => {
            setResult("failed");
            dispatchMediaRenderError(attachment);
          }}
        />
      )}
      {result !== "loaded" && <span className={viewStyles.placeholder} />}
    </span>
  );
}
