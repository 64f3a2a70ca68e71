/*
 * Gives a pin editor its content actions, plus the layer that holds the file input, the notice of
 * running insertions and the frame around a chosen attachment. Each render puts the current host
 * into a ref, and work that waits for the clipboard, an animation frame or the pointer reads note
 * and editor from there again. A paste records its place before it reads the clipboard and settles
 * afterwards where to write. A resize previews widths in the editor and commits the last one when
 * the drag is done. useMediaSelection holds the chosen id, which keys, menu and dragging clear
 * through select.
 */
import type { Attachment, TextSelection } from "@vantorel/protocol";
import { type PointerEvent, useEffect, useRef, useState } from "react";
import { useBriefly } from "../../controls/useBriefly.js";
import {
  clampDisplayWidth,
  copyImageBlobAsPng,
  dispatchMediaLayout,
  mediaAtomAround,
  pasteIntoNote,
} from "../../editors/index.js";
import { windowMedia } from "../../media/index.js";
import { describeMediaError, type MediaAction } from "../notices/describeError.js";
import { getCopyableContent } from "./copyableContent.js";
import { copyDrawing, copyText } from "./copyNote.js";
import { InsertionNotice } from "./InsertionNotice.js";
import { followCorner, type ResizeCorner } from "./imageResize.js";
import { followPlace, type InsertionPlace, insertAttachmentFiles } from "./insertFiles.js";
import { MediaFrame } from "./MediaFrame.js";
import { MANNERS } from "./manners.js";
import type { PinContent, PinContentHost } from "./PinContent.js";
import { readClipboard } from "./readClipboard.js";
import { useMediaKeys } from "./useMediaKeys.js";
import { useMediaSelection } from "./useMediaSelection.js";

/** Milliseconds that the buttons say so after a copy. */
const NOTE_COPIED_FOR = 1600;
const IMAGE_COPIED_FOR = 2000;
/** Milliseconds until the browser has begun a download. */
const DOWNLOAD_BEGINS_WITHIN = 1000;
/** The part of an image's share of the width that one key press adds or takes. */
const KEY_STEP = 0.05;

/** Copying, pasting, inserting, resizing and removing what a pin holds; for both editors of pins. */
export function usePinContent(currentHost: PinContentHost): PinContent {
  const host = useRef(currentHost);
  // Overwritten on every render, so a callback that resumes after an await sees the note that is
  // open by then and not the one it started with.
  host.current = currentHost;
  const { kind, code, access, note, editor, paper, zoom = 1, media = windowMedia } = currentHost;
  const manners = MANNERS[kind];
  const layer = useRef<HTMLDivElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  const selection = useMediaSelection(host, layer);
  const { attachment, frame } = selection;
  const [copiedNoteId, showNoteCopied] = useBriefly<string>(NOTE_COPIED_FOR);
  const [copiedImageId, showImageCopied] = useBriefly<string>(IMAGE_COPIED_FOR);
  /** How many are under way. */
  const [insertions, setInsertions] = useState(0);
  const [isDragging, setDragging] = useState(false);
  const [isResizing, setResizing] = useState(false);
  /** Who chose the attachment with a key goes on in its menu. */
  const [isChosenByKey, setChosenByKey] = useState(false);
  // Ends the resize under way, if there is one. Unmounting aborts it too, so that no pointer move
  // reaches an editor that is gone.
  const resize = useRef<AbortController>(null);
  useEffect(() => () => resize.current?.abort(), []);

  // Focus is read before the selection changes: if it stands on an attachment in the text, the
  // choice came by key and the frame takes the focus. On deselecting, focus inside the layer goes
  // back to the editor first, because the focused button disappears with the frame. A press
  // outside ends the selection within useMediaSelection and does not pass through here.
  const select = (id: string | null) => {
    const focused = document.activeElement;
    setChosenByKey(id !== null && mediaAtomAround(focused) !== null);
    if (id === null && layer.current?.contains(focused)) editor.current?.focus();
    selection.select(id);
  };

  // A snapshot of note id, text and selection, taken together so that the place can still be
  // related to the text after it has changed. Null while no editor is mounted.
  const findPlace = (selection?: TextSelection): InsertionPlace | null => {
    const { note: open, editor: current } = host.current;
    if (!current.current) return null;
    return {
      noteId: open.id,
      text: current.current.getText(),
      selection: selection ?? current.current.getSelection(),
    };
  };
  const followInsertion = async (insertion: Promise<void>) => {
    // A count and not a flag, changed through updater functions: of two overlapping insertions the
    // first to end leaves 1, and the notice stays. The finally takes a failed one off as well.
    setInsertions((count) => count + 1);
    await media.followInsertion(insertion).finally(() => setInsertions((count) => count - 1));
  };
  const insertFiles = async (files: readonly File[], place: InsertionPlace | null) => {
    if (place) await followInsertion(insertAttachmentFiles(() => host.current, files, place));
  };

  const pasteIntoPin = async () => {
    const asked = findPlace();
    if (!asked) return;
    const pasted = await readClipboard();
    // Who wrote on meanwhile wants it where the caret is now; who opened another note, where it was asked for.
    const now = findPlace();
    // A null `now`, when the editor has gone meanwhile, also falls back to the asked place.
    const place = now?.noteId === asked.noteId ? now : asked;
    const { editor: current, changeNote } = host.current;
    // Calls insertAttachmentFiles directly, since the whole paste already runs inside
    // followInsertion and insertFiles would count it twice. Text goes through the editor if its
    // note is still open; otherwise changeNote edits the asked note by id, with the selection
    // worked out against the text that note has by then.
    if ("files" in pasted) await insertAttachmentFiles(() => host.current, pasted.files, place);
    else if (pasted.text === "") current.current?.focus();
    else if (place === now) current.current?.pasteText(pasted.text, place.selection);
    else changeNote(place.noteId, (note) => pasteIntoNote(note, pasted.text, followPlace(place, note.text)));
  };

  // Turns a failure into a message, where the host can show one, and into false, so callers need
  // no catch of their own.
  const attempt = async (action: MediaAction, work: () => Promise<boolean>): Promise<boolean> => {
    try {
      return await work();
    } catch (error) {
      host.current.showError?.(describeMediaError(error, action));
      return false;
    }
  };

  const copyAttachmentImage = (image: Attachment) =>
    attempt("copy", async () => {
      // A false result becomes an error here, so that an unsupported copy reaches the user through
      // attempt like any other failure.
      if (await copyImageBlobAsPng(await media.getAttachmentBlob(code, access, image))) return true;
      throw new Error("Copying images is not supported here. Download the original instead.");
    });

  const downloadAttachment = (file: Attachment) =>
    attempt("download", async () => {
      // Where the media host does not save the file itself, a link that is never added to the page
      // starts a browser download. Its object URL has to outlive the click, which returns before
      // the browser has read the blob, so it is revoked with a delay.
      if (await media.saveAttachmentToDisk(code, access, file)) return true;
      const url = URL.createObjectURL(await media.getAttachmentBlob(code, access, file));
      Object.assign(document.createElement("a"), { href: url, download: file.name }).click();
      setTimeout(() => URL.revokeObjectURL(url), DOWNLOAD_BEGINS_WITHIN);
      return true;
    });

  const deleteSelectedAttachment = () => {
    if (attachment) editor.current?.removeAttachment(attachment.id);
    select(null);
    // Waits one frame, so that the focus is set after the removal and the vanished frame have been
    // rendered.
    requestAnimationFrame(() => host.current.editor.current?.focus());
  };
  useMediaKeys(host, layer, attachment, { remove: deleteSelectedAttachment, deselect: () => select(null) });

  // Settles a width from the drag or from a key step: first in the editor, then with the host, and
  // then the frame is measured again to fit the new size.
  const keepWidth = (id: string, displayWidth: number) => {
    host.current.editor.current?.commitAttachmentDisplayWidth(id, displayWidth);
    host.current.onResize(id, displayWidth);
    selection.measure();
    dispatchMediaLayout();
  };

  // Everything is reckoned from the state at the press, not from the previous move, so rounding
  // does not add up over a long drag.
  const beginImageResize = (event: PointerEvent, corner: ResizeCorner) => {
    if (!attachment || !frame || !paper.current) return;
    event.preventDefault();
    event.stopPropagation();
    // A second press takes over from a resize that has not ended.
    resize.current?.abort();
    resize.current = new AbortController();
    const { id } = attachment;
    const start = { frame, paperWidth: paper.current.clientWidth, displayWidth: shareOf(attachment) };
    let { displayWidth } = start;
    const showResizing = (resizing: boolean) => {
      setResizing(resizing);
      host.current.onResizingChange?.(resizing);
    };
    showResizing(true);
    followCorner(event.nativeEvent, corner, resize.current.signal, (outX, outY, isDone) => {
      // Pointer distances are in screen pixels and the frame in unzoomed ones: at zoom 2, a move
      // of 100 counts as 50. A press without movement skips this and keeps the starting width.
      if (outX !== 0 || outY !== 0) displayWidth = manners.resize(start, outX / zoom, outY / zoom);
      host.current.editor.current?.previewAttachmentDisplayWidth(id, displayWidth);
      selection.measure();
      if (!isDone) return;
      showResizing(false);
      // Commits the width that was previewed last, after the resizing state has been taken back.
      keepWidth(id, displayWidth);
    });
  };

  // The frame is null while the attachment is scrolled out of sight, so the menu goes with it
  // although the selection stays.
  const isShown = attachment && frame && paper.current && !currentHost.isHidden && !isDragging;
  return {
    // Counted from the start, so the notice also covers the time spent reading the clipboard.
    pasteIntoPin: () => followInsertion(pasteIntoPin()),
    async copyPinContent() {
      const content = getCopyableContent(note);
      const copy = async () => {
        if (content?.kind === "text") return copyText(content.text);
        if (content?.kind === "image") return copyAttachmentImage(content.attachment);
        // Null content gives false, and the button then reports no copy.
        return content !== null && copyDrawing(content.drawing, note, paper.current);
      };
      // Remembers the note's id and not just that a copy was made: another note opened within the
      // 1600 ms does not show the label.
      if (await copy().catch(() => false)) showNoteCopied(note.id);
    },
    isCopied: copiedNoteId === note.id,
    insertAttachmentFiles: (files, selection) => insertFiles(files, findPlace(selection)),
    openMediaPicker: () => picker.current?.click(),
    selectedAttachmentId: attachment?.id ?? null,
    selectAttachment: select,
    setAttachmentDragging(dragging) {
      setDragging(dragging);
      if (dragging) select(null);
    },
    measureMediaFrame: selection.measure,
    layer: (
      <div ref={layer}>
        <input
          ref={picker}
          type="file"
          hidden
          onChange={({ currentTarget }) => {
            // Takes the first file out before the value is cleared, which also empties the input's
            // list.
            const [file] = currentTarget.files ?? [];
            // The same file can be chosen again.
            currentTarget.value = "";
            if (file) void insertFiles([file], findPlace());
          }}
        />
        {insertions > 0 && <InsertionNotice />}
        {isShown && (
          <MediaFrame
            attachment={attachment}
            frame={frame}
            paper={{ width: paper.current!.clientWidth, height: paper.current!.clientHeight }}
            zoom={zoom}
            isResizing={isResizing}
            takesFocus={isChosenByKey}
            isCopied={copiedImageId === attachment.id}
            nameCorner={manners.nameCorner}
            onResizeStart={beginImageResize}
            onResizeStep={(steps) =>
              keepWidth(attachment.id, clampDisplayWidth(shareOf(attachment) + steps * KEY_STEP))
            }
            onCopy={async () => {
              if (!manners.keepsSelectionAfterCopy) select(null);
              if (await copyAttachmentImage(attachment)) showImageCopied(attachment.id);
            }}
            onDownload={() => {
              // Deselecting removes the menu at once; the download keeps the attachment that this
              // render captured.
              select(null);
              void downloadAttachment(attachment);
            }}
            onDelete={deleteSelectedAttachment}
          />
        )}
      </div>
    ),
  };
}

/**
 * The share of the paper's width, half of it where none is stored. One key step up from there asks
 * for 0.5 + 0.05 = 0.55, again clamped.
 */
const shareOf = ({ displayWidth }: Attachment): number => clampDisplayWidth(displayWidth ?? 0.5);
