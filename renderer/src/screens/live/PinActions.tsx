import { IconButton, KEEPS_FOCUS } from "../../controls/IconButton.js";
import { PencilIcon, TextFormatIcon, UndoIcon } from "../../editors/icons/icons.js";
import styles from "./LivePinEditor.module.css";

export interface PinActionsProps {
  onFormat: () => void;
  onUndo: () => void;
  onDraw: () => void;
}

/** What can be done with the whole note, in the tray below it. */
export const PinActions = ({ onFormat, onUndo, onDraw }: PinActionsProps) => (
  <div className={styles.actions}>
    <IconButton label="Text formatting" {...KEEPS_FOCUS} onClick={onFormat}>
      <TextFormatIcon />
    </IconButton>
    <IconButton label="Undo" {...KEEPS_FOCUS} onClick={onUndo}>
      <UndoIcon />
    </IconButton>
    <IconButton label="Draw on pin" onClick={onDraw}>
      <PencilIcon />
    </IconButton>
  </div>
);
