import type { Attachment, NuvrelNote, TextSelection } from "@vantorel/protocol";
import type { ReactNode, RefObject } from "react";
import type { RichTextEditorHandle } from "../../editors/index.js";
import type { MediaAccess, windowMedia } from "../../media/index.js";
import type { LateChange } from "./noteChanges.js";

/** What an editor of a pin lends to `usePinContent`. */
export interface PinContentHost {
  /** The live pin, or a saved one on its card. The few things that differ between them stand in `manners.ts`. */
  kind: "livePin" | "pinNote";
  code: string;
  access: MediaAccess;
  note: NuvrelNote;
  editor: RefObject<RichTextEditorHandle | null>;
  /** The paper of the note: a positioned element that holds the text, the drawings and, as its last child, `layer`. */
  paper: RefObject<HTMLElement | null>;
  /** Screen pixels for each pixel of the paper; 1 when absent. */
  zoom?: number;
  /** Hides the frame and the menu of the selected attachment: someone draws, or a drawing is selected. */
  isHidden: boolean;
  /** The device that a new attachment names as long as it is on its way, so that the others wait for it. */
  uploadingDeviceId?: string;
  /** Takes that name off again, in the newest document. */
  onUploadEnd?: (attachment: Attachment) => void;
  /**
   * Changes a note wherever it is by now, on the board or in the history. False where that isn't possible: the user reads
   * why.
   */
  changeNote: (noteId: string, change: LateChange) => boolean;
  /** Keeps an image's new width in the note, as one step that can be undone. */
  onResize: (attachmentId: string, displayWidth: number) => void;
  /** While an image is being resized the content's height doesn't count. */
  onResizingChange?: (isResizing: boolean) => void;
  /** The attachments of this window, unless others are given. */
  media?: Pick<
    typeof windowMedia,
    | "followInsertion"
    | "keepContent"
    | "forgetContent"
    | "shareNewAttachment"
    | "getAttachmentBlob"
    | "saveAttachmentToDisk"
  >;
  /** Tells the user in a whole sentence what went wrong. Without it failures are silent. */
  showError?: (sentence: string) => void;
}

/** What a user can do to a pin's content beside writing and drawing. Each member may be called at any time. */
export interface PinContent {
  /** For the Paste button, which has to leave the focus where it is. */
  pasteIntoPin(): Promise<void>;
  /** Copies all that a simple note holds. */
  copyPinContent(): Promise<void>;
  /** The note was copied a moment ago. */
  isCopied: boolean;
  /** For the editor's `onFilesInsert`. */
  insertAttachmentFiles(files: readonly File[], selection: TextSelection): Promise<void>;
  /** Asks the user for a file and inserts it where the caret stands. */
  openMediaPicker(): void;
  selectedAttachmentId: string | null;
  /** For the editor's `onAttachmentActivate`; null ends the selection. */
  selectAttachment(attachmentId: string | null): void;
  /** For the editor's `onAttachmentDragChange`. */
  setAttachmentDragging(isDragging: boolean): void;
  /** For the editor's `onScroll`. */
  measureMediaFrame(): void;
  /** The frame and the menu of the selected attachment. */
  layer: ReactNode;
}
