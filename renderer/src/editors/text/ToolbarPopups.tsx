/*
 * The contents of the two toolbar popups, one with a slider for the text size and one with colour
 * swatches. Both show the value they are given and pass on what the user picks, without storing
 * it. The size goes out in two stages, `onChange` for each value and `onCommit` at the end, while
 * a colour is final at once.
 */
import type { KeyboardEvent } from "react";
import { KEEPS_FOCUS } from "../../controls/IconButton.js";
import { RangeSlider } from "../../controls/RangeSlider.js";
import { Swatch } from "../../controls/Swatch.js";
import { type PopupPlace, ToolbarPopup } from "../../controls/ToolbarPopup.js";
import styles from "./ToolbarPopups.module.css";
import { TEXT_COLOR_PRESETS } from "./textColors.js";

export const TEXT_SCALE_MIN = 0.75;
export const TEXT_SCALE_MAX = 2;
/**
 * The range holds 25 steps, and the normal scale of 1 lies on the fifth step above the minimum.
 */
export const TEXT_SCALE_STEP = 0.05;

/**
 * Rounded because such products aren't exact in floating point: 1.1 * 100 gives
 * 110.00000000000001, which would otherwise be shown.
 */
const percent = (scale: number): string => `${Math.round(scale * 100)}%`;

interface TextSizePopupProps {
  place: PopupPlace;
  scale: number;
  onChange: (scale: number) => void;
  onCommit: () => void;
}

export function TextSizePopup({ place, scale, onChange, onCommit }: TextSizePopupProps) {
  // Keyboard use has no pointer release to end it, so letting go of Enter or Escape commits
  // instead. Other keys, arrows included, commit nothing here.
  const commitByKey = ({ key }: KeyboardEvent) => {
    if (key === "Enter" || key === "Escape") onCommit();
  };
  return (
    <ToolbarPopup title="Text size" value={percent(scale)} place={place}>
      <RangeSlider
        label="Text size slider"
        min={TEXT_SCALE_MIN}
        max={TEXT_SCALE_MAX}
        step={TEXT_SCALE_STEP}
        value={scale}
        onChange={onChange}
        onPointerUp={onCommit}
        onKeyUp={commitByKey}
      />
      <div className={styles.ends}>
        <span>{percent(TEXT_SCALE_MIN)}</span>
        <span>{percent(TEXT_SCALE_MAX)}</span>
      </div>
    </ToolbarPopup>
  );
}

interface TextColorPopupProps {
  place: PopupPlace;
  color: string | null;
  onChange: (color: string) => void;
}

/**
 * Only the given colour is put in upper case before the comparison, so a preset has to be written
 * in upper case to show as selected. With null no swatch is selected.
 */
export const TextColorPopup = ({ place, color, onChange }: TextColorPopupProps) => (
  <ToolbarPopup title="Text colour" place={place}>
    <div role="listbox" aria-label="Text colour" className={styles.swatches}>
      {TEXT_COLOR_PRESETS.map(({ label, value }) => (
        <Swatch
          key={value}
          role="option"
          label={label}
          color={value}
          aria-selected={color?.toUpperCase() === value}
          onClick={() => onChange(value)}
          {...KEEPS_FOCUS}
        />
      ))}
    </div>
  </ToolbarPopup>
);
