import { getAutoClearSeconds, type LiveDocument } from "@vantorel/protocol";
import { useEffect, useEffectEvent } from "react";

export interface AutoDelete {
  document: LiveDocument;
  /** The same deadline by this computer's clock. */
  presentationDeadline: number | null;
  isDrawing: boolean;
  onAutoDelete: (deadline: number) => void;
}

/** Has the live note cleared when its time is over, also while there is no relay to do it. */
export function useAutoDelete({ document, presentationDeadline, isDrawing, onAutoDelete }: AutoDelete): void {
  const { autoClearDeadline: deadline } = document;
  const isRunning = !isDrawing && getAutoClearSeconds(document) !== 0;
  const clear = useEffectEvent((due: number) => onAutoDelete(due));
  useEffect(() => {
    if (!isRunning || deadline === null) return;
    const left = Math.max(0, (presentationDeadline ?? deadline) - Date.now());
    const timer = window.setTimeout(() => clear(deadline), left);
    return () => window.clearTimeout(timer);
  }, [isRunning, deadline, presentationDeadline]);
}
