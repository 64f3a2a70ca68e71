import { Check, Copy } from "lucide-react";
import { useState } from "react";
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
  /** The note was written on another device alone: one rather copies from it than pastes into it. */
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
    <CopyOrPaste content={content} isCopyable={isCopyable} />
    <IconButton label="Add media" {...KEEPS_FOCUS} onClick={actions.onAddMedia}>
      <AttachmentIcon />
    </IconButton>
  </div>
);

/** It stays what it is while the pointer is on it: others may write in the moment in which one presses it. */
function CopyOrPaste({ content, isCopyable }: Pick<PinActionsProps, "content" | "isCopyable">) {
  const [aimedAt, setAimedAt] = useState<"copy" | "paste" | null>(null);
  const action = aimedAt ?? (isCopyable ? "copy" : "paste");
  const isCopied = action === "copy" && content.isCopied;
  return (
    <button
      type="button"
      className={styles.word}
      {...KEEPS_FOCUS}
      onPointerEnter={() => setAimedAt(action)}
      onPointerLeave={() => setAimedAt(null)}
      onClick={action === "copy" ? content.copyPinContent : content.pasteIntoPin}
    >
      {action === "paste" ? <PasteIcon /> : isCopied ? <Check /> : <Copy />}
      {action === "paste" ? "Paste" : isCopied ? "Copied" : "Copy"}
    </button>
  );
}
