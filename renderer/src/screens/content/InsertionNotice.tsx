import { useEffect, useState } from "react";
import { Notice } from "../../controls/Notice.js";

/** Milliseconds; most of what is inserted is there sooner. */
const SHOWN_AFTER = 300;

/** There while something is being inserted: a large file comes into the note only when the disk has it. */
export function InsertionNotice() {
  const [isLate, setLate] = useState(false);
  useEffect(() => {
    const timer = window.setTimeout(() => setLate(true), SHOWN_AFTER);
    return () => window.clearTimeout(timer);
  }, []);
  return <Notice text={isLate ? "Adding..." : null} />;
}
