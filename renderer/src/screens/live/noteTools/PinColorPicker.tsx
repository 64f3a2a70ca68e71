import { NOTE_SWATCH_COLORS, type NoteColor } from "@vantorel/protocol";
import type { MouseEvent } from "react";
import bars from "../../../controls/bars.module.css";
import { IconButton, KEEPS_FOCUS } from "../../../controls/IconButton.js";
import { Swatch } from "../../../controls/Swatch.js";
import { CloseIcon, PinIcon } from "../../../editors/icons/icons.js";
import styles from "./PinColorPicker.module.css";

export interface PinColorPickerProps {
  value: NoteColor;
  onChange: (color: NoteColor) => void;
  onClose: () => void;
  /** Given where the note can be saved from here; the press tells where the pin flies from. */
  onPin?: (event: MouseEvent<HTMLButtonElement>) => void;
}

const SWATCHES = Object.entries(NOTE_SWATCH_COLORS) as [NoteColor, string][];

/** The palette of pin colours. Who chooses one with the pointer keeps the caret in the text. */
export const PinColorPicker = ({ value, onChange, onClose, onPin }: PinColorPickerProps) => (
  <div
    role="listbox"
    aria-label="Pin colour"
    className={`${bars.pill} ${styles.picker} ${onPin ? "" : styles.narrow}`}
  >
    <IconButton label="Close colours" {...KEEPS_FOCUS} onClick={onClose}>
      <CloseIcon width={20} height={20} />
    </IconButton>
    {SWATCHES.map(([color, fill]) => (
      <Swatch
        key={color}
        role="option"
        label={color}
        color={fill}
        aria-selected={color === value}
        {...KEEPS_FOCUS}
        onClick={() => onChange(color)}
      />
    ))}
    {onPin && (
      <>
        <span className={bars.divider} />
        <IconButton label="Save pin" {...KEEPS_FOCUS} onClick={onPin}>
          <PinIcon />
        </IconButton>
      </>
    )}
  </div>
);
