import type { CSSProperties, KeyboardEvent } from "react";
import styles from "./RichTextToolbar.module.css";

/** The text palette. */
export const TEXT_COLOR_PRESETS = [
  { label: "White", value: "#FFFFFF" },
  { label: "Ink", value: "#09090B" },
  { label: "Yellow", value: "#FFE566" },
  { label: "Blue", value: "#5BC8FF" },
  { label: "Green", value: "#7BE66C" },
  { label: "Pink", value: "#FF5370" },
] as const;

export const TEXT_SCALE_MIN = 0.75;
export const TEXT_SCALE_MAX = 2;
export const TEXT_SCALE_STEP = 0.05;

const percent = (scale: number): string => `${Math.round(scale * 100)}%`;

interface TextSizePopupProps {
  left: number;
  scale: number;
  onChange: (scale: number) => void;
  onCommit: () => void;
}

export function TextSizePopup({ left, scale, onChange, onCommit }: TextSizePopupProps) {
  const share = percent((scale - TEXT_SCALE_MIN) / (TEXT_SCALE_MAX - TEXT_SCALE_MIN));
  const commitByKey = ({ key }: KeyboardEvent) => {
    if (key === "Enter" || key === "Escape") onCommit();
  };
  return (
    <div role="dialog" aria-label="Text size" className={styles.popup} style={{ left }}>
      <div className={styles.heading}>
        Text size<span className={styles.value}>{percent(scale)}</span>
      </div>
      <input
        type="range"
        aria-label="Text size slider"
        className={styles.slider}
        style={{ "--share": share } as CSSProperties}
        min={TEXT_SCALE_MIN}
        max={TEXT_SCALE_MAX}
        step={TEXT_SCALE_STEP}
        value={scale}
        onChange={(event) => onChange(event.currentTarget.valueAsNumber)}
        onPointerUp={onCommit}
        onKeyUp={commitByKey}
      />
      <div className={styles.ends}>
        <span>{percent(TEXT_SCALE_MIN)}</span>
        <span>{percent(TEXT_SCALE_MAX)}</span>
      </div>
    </div>
  );
}

interface TextColorPopupProps {
  left: number;
  color: string | null;
  onChange: (color: string) => void;
}

export const TextColorPopup = ({ left, color, onChange }: TextColorPopupProps) => (
  <div role="dialog" aria-label="Text colour" className={styles.popup} style={{ left }}>
    <div className={styles.heading}>Text colour</div>
    <div role="listbox" aria-label="Text colour" className={styles.swatches}>
      {TEXT_COLOR_PRESETS.map(({ label, value }) => (
        <button
          key={value}
          type="button"
          role="option"
          aria-label={label}
          title={label}
          aria-selected={color?.toUpperCase() === value}
          className={styles.swatch}
          style={{ background: value }}
          onPointerDown={(event) => event.preventDefault()}
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => onChange(value)}
        />
      ))}
    </div>
  </div>
);
