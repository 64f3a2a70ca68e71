import { clampUnit } from "@vantorel/protocol";
import { type KeyboardEvent, type PointerEvent, useState } from "react";
import styles from "./ColorSquarePicker.module.css";
import { hexToHueSaturation, hsvToHex } from "./colorValues.js";

export interface ColorSquarePickerProps {
  color: string;
  onChange: (color: string) => void;
  /** The pointer or the key that picked was let go. */
  onCommit: () => void;
}

/** Shares of the square that an arrow key moves the marker. */
const KEY_STEPS: Record<string, [number, number]> = {
  ArrowLeft: [-0.02, 0],
  ArrowRight: [0.02, 0],
  ArrowUp: [0, -0.05],
  ArrowDown: [0, 0.05],
};

/** All hues from left to right, from white at the top to the full colour at the bottom. */
export function ColorSquarePicker({ color, onChange, onCommit }: ColorSquarePickerProps) {
  // White lies along the whole top and red at both sides: the marker stays where it was put.
  const [picked, setPicked] = useState({ color: "", across: 0, down: 0 });
  const { hue, saturation } = hexToHueSaturation(color);
  const { across, down } = picked.color === color ? picked : { across: hue / 360, down: saturation };
  const pick = (toAcross: number, toDown: number) => {
    const place = { across: clampUnit(toAcross), down: clampUnit(toDown) };
    const pickedColor = hsvToHex(place.across * 360, place.down, 1);
    setPicked({ color: pickedColor, ...place });
    onChange(pickedColor);
  };
  const pickAt = ({ currentTarget, clientX, clientY }: PointerEvent<HTMLDivElement>) => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    pick((clientX - left) / width, (clientY - top) / height);
  };
  const finish = ({ currentTarget, pointerId }: PointerEvent<HTMLDivElement>) => {
    if (currentTarget.hasPointerCapture(pointerId)) currentTarget.releasePointerCapture(pointerId);
    onCommit();
  };
  const pickByKey = (event: KeyboardEvent) => {
    const step = KEY_STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    pick(across + step[0], down + step[1]);
  };
  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label="Custom colour"
      aria-valuemin={0}
      aria-valuemax={360}
      aria-valuenow={Math.round(across * 360)}
      aria-valuetext={color}
      className={styles.square}
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        pickAt(event);
      }}
      onPointerMove={(event) => {
        if (event.currentTarget.hasPointerCapture(event.pointerId)) pickAt(event);
      }}
      onPointerUp={finish}
      onPointerCancel={finish}
      onKeyDown={pickByKey}
      onKeyUp={(event) => {
        if (KEY_STEPS[event.key]) onCommit();
      }}
    >
      <span
        className={styles.marker}
        style={{ left: `${across * 100}%`, top: `${down * 100}%`, background: color }}
      />
    </div>
  );
}
