import { useEffect, useState } from "react";
import { createPortal } from "react-dom";
import styles from "./DrawingCanvas.module.css";

/** Milliseconds; long enough to read it, short enough not to be in the way. */
const SHOWN_FOR = 3000;

/** Tells that the note can't hold more ink, whenever the number of refusals grows. */
export function DrawingLimitNotice({ refusals }: { refusals: number }) {
  const [isShown, setIsShown] = useState(false);
  useEffect(() => {
    if (refusals === 0) return;
    setIsShown(true);
    const timer = setTimeout(() => setIsShown(false), SHOWN_FOR);
    return () => clearTimeout(timer);
  }, [refusals]);
  // Always present, so that its text is announced when it appears; outside the note, which may be scaled.
  return createPortal(
    <div role="status" className={isShown ? styles.notice : styles.silent}>
      {isShown && "Drawing limit reached."}
    </div>,
    document.body,
  );
}
