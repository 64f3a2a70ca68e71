import type { CSSProperties, InputHTMLAttributes } from "react";
import styles from "./RangeSlider.module.css";

export interface RangeSliderProps extends Omit<InputHTMLAttributes<HTMLInputElement>, "onChange"> {
  label: string;
  min: number;
  max: number;
  step: number;
  value: number;
  /** Every movement. */
  onChange: (value: number) => void;
}

/** A slider whose track is white up to its value. Every other attribute goes to the control. */
export function RangeSlider({ label, onChange, ...attributes }: RangeSliderProps) {
  const { min, max, value } = attributes;
  const share = (value - min) / Math.max(Number.EPSILON, max - min);
  const filled = `${Math.max(0, Math.min(100, share * 100))}%`;
  return (
    <input
      type="range"
      aria-label={label}
      className={styles.slider}
      style={{ "--filled": filled } as CSSProperties}
      onChange={(event) => onChange(event.currentTarget.valueAsNumber)}
      {...attributes}
    />
  );
}
