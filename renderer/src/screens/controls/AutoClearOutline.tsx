import {
  autoClearOutlineDashOffset,
  autoClearOutlinePath,
  autoClearRemainingFraction,
} from "@vantorel/protocol";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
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
const WIDTH_TOLERANCE = 0.5;

const outlineLength = (width: number): number =>
  Math.max(1, 2 * Math.max(0, width - 40) + 8 + 2 * Math.PI * CORNER_RADIUS);

/** The countdown as a line around the auto-delete controls; it fills the positioned element around it. */
export function AutoClearOutline({ seconds, deadline }: AutoClearOutlineProps) {
  const element = useRef<HTMLDivElement>(null);
  const width = useMeasuredWidth(element);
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

function useMeasuredWidth(element: React.RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(FIRST_WIDTH);
  useLayoutEffect(() => {
    const measured = element.current!;
    const measure = () => {
      const next = measured.clientWidth;
      setWidth((previous) => (Math.abs(next - previous) > WIDTH_TOLERANCE ? next : previous));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(measured);
    return () => observer.disconnect();
  }, [element]);
  return width;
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
