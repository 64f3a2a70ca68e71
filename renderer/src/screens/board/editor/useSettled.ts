import type { NuvrelNote } from "@vantorel/protocol";
import { useEffect, useState } from "react";
import { isImageAttachment, type MediaStates } from "../../../editors/index.js";

/** Milliseconds after which the editor is shown with what it has. */
const PIN_NOTE_SETTLE_MS = 1200;

/** Whether the editor looks like the card below it: its pictures are there, or took too long. */
export function useSettled(attachments: NuvrelNote["attachments"], states: MediaStates): boolean {
  const [isSettled, setSettled] = useState(false);
  const isReady = attachments
    .filter(isImageAttachment)
    .every(({ id }) => states[id]?.status === "ready" && states[id].url !== undefined);
  useEffect(() => {
    const timer = window.setTimeout(() => setSettled(true), PIN_NOTE_SETTLE_MS);
    return () => window.clearTimeout(timer);
  }, []);
  useEffect(() => {
    if (!isReady || isSettled) return;
    // Two frames: one shows the pictures, the next has painted them.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setSettled(true));
    });
    return () => cancelAnimationFrame(frame);
  }, [isReady, isSettled]);
  return isSettled;
}
