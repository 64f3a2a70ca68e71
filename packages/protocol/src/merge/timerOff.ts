import { getAutoClearSeconds } from "../document/autoClear.js";
import type { LiveDocument } from "../document/types.js";

/** The document with its timer fields in agreement: off means no deadline, and a deadline is a finite time. */
export function normalizeTimerOff(document: LiveDocument): LiveDocument {
  const { autoClearSeconds, autoClearDeadline } = document;
  if (getAutoClearSeconds(document) === 0) {
    const isOff = autoClearSeconds === 0 && autoClearDeadline === null;
    return isOff ? document : { ...document, autoClearSeconds: 0, autoClearDeadline: null };
  }
  const hasUsableDeadline = autoClearDeadline === null || Number.isFinite(autoClearDeadline);
  return hasUsableDeadline ? document : { ...document, autoClearDeadline: null };
}
