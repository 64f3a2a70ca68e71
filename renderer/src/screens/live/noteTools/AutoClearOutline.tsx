import {
  autoClearOutlineDashOffset,
  autoClearOutlinePath,
  autoClearRemainingFraction,
} from "@vantorel/protocol";
import { useEffect, useRef, useState } from "react";
import { useElementSize } from "../../../controls/useElementSize.js";
import styles from "./AutoClearOutline.module.css";

export interface AutoClearOutlineProps {
  seconds: number;
  /** On this window's clock, or null while nothing counts down. */
  deadline: number | null;
}

/** The width of the controls with a folded label, until they are measured. */
const FIRST_WIDTH = 89;
const HEIGHT = 44;
const CORNER_RADIUS = 19;

const outlineLength = (width: number): number =>
  Math.max(1, 2 * Math.max(0, width - 40) + 8 + 2 * Math.PI * CORNER_RADIUS);

/** The countdown as a line around the auto-delete controls; it fills the positioned element around it. */
export function AutoClearOutline({ seconds, deadline }: AutoClearOutlineProps) {
  const element = useRef<HTMLDivElement>(null);
  const width = useElementSize(element)?.width ?? FIRST_WIDTH;
  const now = useRunningClock(seconds !== 0 && deadline !== null);
  const path = autoClearOutlinePath(width);
  const length = outlineLength(width);
  return (
    <div ref={element} aria-hidden="true" className={styles.outline}>
      <svg
        width={width}
        height={HEIGHT}
        viewBox={`0 0 ${width} ${HEIGHT}`}
        fill="none"
        strokeWidth={2}
        aria-hidden="true"
      >
        <path d={path} className={styles.track} />
        <path
          d={path}
          className={styles.progress}
          strokeDasharray={`${length} ${length}`}
          strokeDashoffset={autoClearOutlineDashOffset(
            autoClearRemainingFraction(seconds, deadline, now),
            length,
          )}
        />
      </svg>
    </div>
  );
}

/** The current time, read again on every animation frame while it runs. */
function useRunningClock(runs: boolean): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!runs) return;
    let frame = 0;
    const tick = () => {
      setNow(Date.now());
      frame = requestAnimationFrame(tick);
    };
    tick();
    return () => cancelAnimationFrame(frame);
  }, [runs]);
  return runs ? now : Date.now();
}
