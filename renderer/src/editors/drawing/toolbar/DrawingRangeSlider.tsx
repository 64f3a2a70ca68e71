import type { CSSProperties } from "react";
import styles from "./DrawingPopup.module.css";

export interface DrawingRangeSliderProps {
  min: number;
  max: number;
  step: number;
  value: number;
  onChange: (value: number) => void;
  label: string;
}

/** A slider whose track is white up to its value. */
export function DrawingRangeSlider({ min, max, step, value, onChange, label }: DrawingRangeSliderProps) {
  const share = (value - min) / Math.max(Number.EPSILON, max - min);
  const filled = Math.max(0, Math.min(100, share * 100));
  return (
    <input
      type="range"
      aria-label={label}
      className={styles.slider}
      style={{ "--filled": `${filled}%` } as CSSProperties}
      {...{ min, max, step, value }}
      onChange={(event) => onChange(Number(event.currentTarget.value))}
    />
  );
}
