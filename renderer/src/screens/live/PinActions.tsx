import { Check, Copy } from "lucide-react";
import { IconButton, KEEPS_FOCUS } from "../../controls/IconButton.js";
import {
  AttachmentIcon,
  PasteIcon,
  PencilIcon,
  TextFormatIcon,
  UndoIcon,
} from "../../editors/icons/icons.js";
import type { PinContent } from "../content/PinContent.js";
import styles from "./PinActions.module.css";

export interface PinActionsProps {
  content: PinContent;
  /** The note came from another device: one rather copies from it than pastes into it. */
  isCopyable: boolean;
  onFormat: () => void;
  onUndo: () => void;
  onDraw: () => void;
  onAddMedia: () => void;
}

/** What can be done with the whole note, in the tray below it. */
export const PinActions = ({ content, isCopyable, ...actions }: PinActionsProps) => (
  <div className={styles.actions}>
    <IconButton label="Text formatting" {...KEEPS_FOCUS} onClick={actions.onFormat}>
      <TextFormatIcon />
    </IconButton>
    <IconButton label="Undo" {...KEEPS_FOCUS} onClick={actions.onUndo}>
      <UndoIcon />
    </IconButton>
    <IconButton label="Draw on pin" onClick={actions.onDraw}>
      <PencilIcon />
    </IconButton>
    {isCopyable ? (
      <button type="button" className={styles.word} {...KEEPS_FOCUS} onClick={content.copyPinContent}>
        {content.isCopied ? <Check /> : <Copy />}
        {content.isCopied ? "Copied" : "Copy"}
      </button>
    ) : (
      <button type="button" className={styles.word} {...KEEPS_FOCUS} onClick={content.pasteIntoPin}>
        <PasteIcon />
        Paste
      </button>
    )}
    <IconButton label="Add media" {...KEEPS_FOCUS} onClick={actions.onAddMedia}>
      <AttachmentIcon />
    </IconButton>
  </div>
);
