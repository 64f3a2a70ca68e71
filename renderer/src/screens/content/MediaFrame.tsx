/*
 * Draws the frame over the selected attachment and the menu that belongs to it, and hands what the
 * user does there to the callbacks in the props; the note itself isn't changed here. The frame and
 * the paper are measured in pixels of the paper, the menu in pixels of the screen, and `zoom`
 * converts between the two. An image's frame has a handle in each corner for the pointer and the
 * arrow keys, a file's has none. While a resize runs the menu is taken away, and it is mounted
 * anew afterwards.
 */
import type { Attachment } from "@vantorel/protocol";
import { Copy, Download } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useEffect, useRef } from "react";
import bars from "../../controls/bars.module.css";
import { TrashIcon } from "../../editors/icons/icons.js";
import { isImageAttachment, MOVES_WITH_TEXT, PNG_EXCLUDED, placeSelectionMenu } from "../../editors/index.js";
import type { ResizeCorner } from "./imageResize.js";
import styles from "./MediaFrame.module.css";

/** Where an attachment stands in the text, and how far that was scrolled then; in pixels of the paper. */
export interface AttachmentFrame {
  left: number;
  top: number;
  width: number;
  height: number;
  /**
   * The frame is drawn at the unscrolled `top`, inside the element that moves with the text. The
   * menu stands outside that element, so this is taken off for it.
   */
  scrollTop: number;
}

export interface MediaFrameProps {
  attachment: Attachment;
  frame: AttachmentFrame;
  paper: { width: number; height: number };
  /** Screen pixels for each pixel of the paper. */
  zoom: number;
  isResizing: boolean;
  /** The menu has the focus from the start. */
  takesFocus: boolean;
  /**
   * Shows only in an image's menu, as the label of its Copy button.
   */
  isCopied: boolean;
  nameCorner: (corner: ResizeCorner) => string;
  onResizeStart: (event: PointerEvent, corner: ResizeCorner) => void;
  /** By a key, which makes the image larger or smaller by a step. */
  onResizeStep: (steps: 1 | -1) => void;
  onCopy: () => void;
  onDownload: () => void;
  onDelete: () => void;
}

/**
 * These words are style properties as well: `left: 0` and `top: 0` hold a handle in its corner.
 */
const CORNERS: readonly ResizeCorner[] = [
  { horizontal: "left", vertical: "top" },
  { horizontal: "right", vertical: "top" },
  { horizontal: "left", vertical: "bottom" },
  { horizontal: "right", vertical: "bottom" },
];

/** Pixels on the screen. */
const MENU = { height: 42, imageWidth: 222, fileWidth: 150, gap: 16, edge: 8 };

const KEY_STEPS: Readonly<Record<string, 1 | -1>> = {
  ArrowRight: 1,
  ArrowUp: 1,
  ArrowLeft: -1,
  ArrowDown: -1,
};

/** The frame of the selected attachment, and what can be done with it. */
export function MediaFrame(props: MediaFrameProps) {
  const { attachment, zoom } = props;
  // The rest becomes the style as it is; `scrollTop` is no style property and has to stay out.
  const { scrollTop, ...rectangle } = props.frame;
  const isImage = isImageAttachment(attachment);
  // The corner doesn't matter here: right and up enlarge from each handle.
  const stepSize = (event: KeyboardEvent) => {
    const steps = KEY_STEPS[event.key];
    // Other keys, such as Tab and Enter, keep their usual effect.
    if (!steps) return;
    event.preventDefault();
    props.onResizeStep(steps);
  };
  return (
    <div className={styles.layer} style={{ "--unit": 1 / zoom } as CSSProperties} {...PNG_EXCLUDED}>
      <div className={styles.clip}>
        <div className={MOVES_WITH_TEXT}>
          <div className={styles.frame} style={rectangle}>
            {isImage &&
              CORNERS.map((corner) => (
                <button
                  key={`${corner.horizontal} ${corner.vertical}`}
                  type="button"
                  aria-label={props.nameCorner(corner)}
                  className={styles.handle}
                  data-corner={`${corner.horizontal} ${corner.vertical}`}
                  style={{ [corner.horizontal]: 0, [corner.vertical]: 0 }}
                  onPointerDown={(event) => props.onResizeStart(event, corner)}
                  onKeyDown={stepSize}
                />
              ))}
          </div>
        </div>
      </div>
      {!props.isResizing && <MediaMenu {...props} isImage={isImage} />}
    </div>
  );
}

function MediaMenu({
  frame,
  paper,
  zoom,
  isImage,
  isCopied,
  ...props
}: MediaFrameProps & { isImage: boolean }) {
  // Set and not measured, so that the menu can be placed in the same render.
  const width = isImage ? MENU.imageWidth : MENU.fileWidth;
  const menu = useRef<HTMLDivElement>(null);
  const { takesFocus } = props;
  // The first button is Copy for an image and Download for a file.
  useEffect(() => {
    if (takesFocus) menu.current!.querySelector("button")!.focus({ preventScroll: true });
  }, [takesFocus]);
  // At a zoom of 2 an image's menu counts as 111 by 21 pixels of the paper, with a gap of 8.
  const { left, top } = placeSelectionMenu({
    selection: { ...frame, top: frame.top - frame.scrollTop },
    viewportWidth: paper.width,
    viewportHeight: paper.height,
    menuWidth: width / zoom,
    menuHeight: MENU.height / zoom,
    gap: MENU.gap / zoom,
    edge: MENU.edge / zoom,
  });
  return (
    <div ref={menu} className={`${bars.actions} ${styles.menu}`} style={{ left, top, width }}>
      {isImage && (
        <>
          <button type="button" aria-label="Copy image" onClick={props.onCopy}>
            <Copy size={17} />
            {isCopied ? "Copied" : "Copy"}
          </button>
          <span className={bars.divider} />
        </>
      )}
      <button type="button" onClick={props.onDownload}>
        <Download size={17} />
        Download
      </button>
      <span className={bars.divider} />
      <button
        type="button"
        aria-label={isImage ? "Delete image" : "Delete file"}
        className={bars.danger}
        onClick={props.onDelete}
      >
        <TrashIcon width={18} height={18} />
      </button>
    </div>
  );
}
