import { useCallback, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import styles from "./Notice.module.css";

/** Milliseconds; long enough to read it, short enough not to be in the way. */
const SHOWN_FOR = 3000;

/** A short message that goes away by itself. Showing it again doesn't keep it longer. */
export function useNotice() {
  const [notice, setNotice] = useState<string | null>(null);
  const showNotice = useCallback((text: string | null) => setNotice(text), []);
  useEffect(() => {
    if (notice === null) return;
    const timer = window.setTimeout(() => setNotice(null), SHOWN_FOR);
    return () => window.clearTimeout(timer);
  }, [notice]);
  return { notice, showNotice };
}

/**
 * The message at the bottom of the window, out of the pointer's way. Always present, so that its text is announced
 * when it appears, and outside the note, which may be scaled.
 */
export const Notice = ({ id, text }: { id?: string; text: string | null }) =>
  createPortal(
    <div id={id} role="status" aria-live="polite" aria-atomic="true" className={styles.notice}>
      {text}
    </div>,
    document.body,
  );
