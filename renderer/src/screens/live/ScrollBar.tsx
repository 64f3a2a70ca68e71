import type { ScrollMetrics } from "../../editors/index.js";
import styles from "./ScrollBar.module.css";

export interface ScrollBarProps extends ScrollMetrics {
  offset: number;
  /** Of the note, in pixels. */
  height: number;
}

/** Pixels, above and below the bar together. */
const MARGINS = 16;
const SHORTEST = 28;

/** Shows how far a note is scrolled. The text scrolls by itself. */
export function ScrollBar({ offset, maximum, viewport, content, height }: ScrollBarProps) {
  if (maximum <= 1) return null;
  const track = Math.max(1, height - MARGINS);
  const length = Math.min(track, Math.max(SHORTEST, (track * viewport) / Math.max(viewport, content)));
  const top = (track - length) * Math.min(1, offset / maximum);
  return (
    <div
      aria-hidden="true"
      className={styles.bar}
      style={{ height: length, transform: `translateY(${top}px)` }}
    />
  );
}
