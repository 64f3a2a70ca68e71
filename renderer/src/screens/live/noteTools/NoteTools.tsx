import { NOTE_COLORS, type NoteColor } from "@vantorel/protocol";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import bars from "../../../controls/bars.module.css";
import { IconButton, KEEPS_FOCUS } from "../../../controls/IconButton.js";
import { ClearIcon, PinIcon } from "../../../editors/icons/icons.js";
import { AutoClearButton } from "./AutoClearButton.js";
import { AutoClearOutline } from "./AutoClearOutline.js";
import styles from "./NoteTools.module.css";
import { PinColorPicker } from "./PinColorPicker.js";

export interface NoteToolsProps {
  /** Nobody saves mere blank lines, but they can be in the way. */
  hasContent: boolean;
  color: NoteColor;
  /** It is on the board already, and the timer leaves it alone. */
  isSavedPin: boolean;
  isPaletteOpen: boolean;
  autoClearSeconds: number;
  /** By this computer's clock. */
  autoClearDeadline: number | null;
  onOpenPalette: () => void;
  onClosePalette: () => void;
  onColorChange: (color: NoteColor) => void;
  /** Gets the button that was pressed: the pin flies from there. */
  onSave: (button: Element) => void;
  onClear: () => void;
  onAutoClearChange: (seconds: number) => void;
}

/**
 * The tools that lie on a note that isn't empty. Those for its colour come first in the order of the Tab key, though
 * they stand at the right: Tab and Enter out of habit must not clear the note.
 */
export function NoteTools(props: NoteToolsProps) {
  const { color, isSavedPin, isPaletteOpen, autoClearSeconds, autoClearDeadline } = props;
  const save = ({ currentTarget }: MouseEvent<HTMLButtonElement>) => props.onSave(currentTarget);
  const { palette, colorButton, rememberFocus } = usePaletteFocus(isPaletteOpen);
  if (isPaletteOpen)
    return (
      <div ref={palette} className={styles.palette}>
        <PinColorPicker
          value={color}
          onChange={props.onColorChange}
          onClose={props.onClosePalette}
          {...(!isSavedPin && { onPin: save })}
        />
      </div>
    );
  return (
    <>
      {props.hasContent && (
        <div className={`${bars.pill} ${styles.pill} ${styles.right}`}>
          <IconButton
            ref={colorButton}
            label="Choose pin colour"
            {...KEEPS_FOCUS}
            onClick={() => {
              rememberFocus();
              props.onOpenPalette();
            }}
          >
            <i className={styles.dot} style={{ background: NOTE_COLORS[color] }} />
          </IconButton>
          {!isSavedPin && (
            <IconButton label="Save pin" {...KEEPS_FOCUS} onClick={save}>
              <PinIcon />
            </IconButton>
          )}
        </div>
      )}
      {!isSavedPin && (
        <div className={`${bars.pill} ${styles.pill} ${styles.left}`}>
          {autoClearSeconds !== 0 && (
            <AutoClearOutline seconds={autoClearSeconds} deadline={autoClearDeadline} />
          )}
          <IconButton label="Clear current pin" {...KEEPS_FOCUS} onClick={props.onClear}>
            <ClearIcon color="#FFFFFF" />
          </IconButton>
          <AutoClearButton
            seconds={autoClearSeconds}
            deadline={autoClearDeadline}
            onChange={props.onAutoClearChange}
          />
        </div>
      )}
    </>
  );
}

/**
 * The palette takes the place of the button that opens it. Who came there with the keyboard goes on in the palette, and
 * is back at the button afterwards; who uses the pointer keeps the caret in the text.
 */
function usePaletteFocus(isPaletteOpen: boolean) {
  const palette = useRef<HTMLDivElement>(null);
  const colorButton = useRef<HTMLButtonElement>(null);
  const [hasFocus, setHasFocus] = useState(false);
  useEffect(() => {
    if (!hasFocus) return;
    if (isPaletteOpen) palette.current?.querySelector<HTMLElement>("[aria-selected=true]")?.focus();
    else {
      setHasFocus(false);
      if (document.activeElement === document.body) colorButton.current?.focus();
    }
  }, [isPaletteOpen, hasFocus]);
  const rememberFocus = () => setHasFocus(document.activeElement === colorButton.current);
  return { palette, colorButton, rememberFocus };
}
