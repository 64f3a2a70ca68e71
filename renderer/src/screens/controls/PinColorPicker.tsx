/*
 * Offers one button for each entry of NOTE_SWATCH_COLORS, after a close button and, given onPin,
 * before a save button. It keeps no state: value marks the chosen swatch, and a press hands its
 * colour to onChange, so the mark moves once the parent passes the new value.
 */
import { NOTE_SWATCH_COLORS, type NoteColor } from "@vantorel/protocol";
import type { MouseEvent } from "react";
import { CloseIcon, PinIcon } from "../../editors/icons/icons.js";
import { IconButton } from "./IconButton.js";
import styles from "./PinColorPicker.module.css";

export interface PinColorPickerProps {
  value: NoteColor;
  /**
   * Called on every press of a swatch, also of the one already chosen.
   */
  onChange: (color: NoteColor) => void;
  onClose: () => void;
  /** Given where the note can be saved from here; the press tells where the pin flies from. */
  onPin?: (event: MouseEvent<HTMLButtonElement>) => void;
}

/**
 * Built once on loading, in the order of the table's keys, which is the order of the swatches. The
 * cast restores the key type that Object.entries widens to string.
 */
const SWATCHES = Object.entries(NOTE_SWATCH_COLORS) as [NoteColor, string][];

/** The palette of pin colours. */
export const PinColorPicker = ({ value, onChange, onClose, onPin }: PinColorPickerProps) => (
  <div
    role="listbox"
    aria-label="Pin colour"
    className={onPin ? styles.picker : `${styles.picker} ${styles.narrow}`}
  >
    <IconButton label="Close colours" className={styles.tool} onClick={onClose}>
      <CloseIcon width={20} height={20} />
    </IconButton>
    {SWATCHES.map(([color, fill]) => (
      <button
        key={color}
        type="button"
        role="option"
        aria-label={color}
        aria-selected={color === value}
        className={styles.swatch}
        style={{ background: fill }}
        onClick={() => onChange(color)}
      />
    ))}
    {onPin && (
      <>
        <span className={styles.divider} />
        <IconButton label="Save pin" className={styles.tool} onClick={onPin}>
          <PinIcon />
        </IconButton>
      </>
    )}
  </div>
);
