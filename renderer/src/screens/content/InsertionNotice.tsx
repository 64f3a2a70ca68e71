import { Notice } from "../../controls/Notice.js";
import { useIsLate } from "../../controls/useIsLate.js";

/** Milliseconds; most of what is inserted is there sooner. */
const SHOWN_AFTER = 300;

/** There while something is being inserted: a large file comes into the note only when the disk has it. */
export const InsertionNotice = () => <Notice text={useIsLate(SHOWN_AFTER) ? "Adding..." : null} />;
