import type { TextSelection } from "@vantorel/protocol";
import { useEffect, useMemo, useRef } from "react";

/** Milliseconds after the last key in which the others still see someone writing. */
const EDITING_ENDS_AFTER = 700;

export type ReportEditing = (isEditing: boolean, selection?: TextSelection, noteId?: string) => void;

/** Tells the other devices who writes, and where. */
export function useEditingReports(report: ReportEditing) {
  const latest = useRef(report);
  latest.current = report;
  const timer = useRef<number | undefined>(undefined);
  useEffect(() => () => window.clearTimeout(timer.current), []);
  return useMemo(() => {
    const stop = (noteId?: string) => {
      window.clearTimeout(timer.current);
      latest.current(false, undefined, noteId);
    };
    return {
      writing(selection?: TextSelection, noteId?: string) {
        latest.current(true, selection, noteId);
        window.clearTimeout(timer.current);
        timer.current = window.setTimeout(stop, EDITING_ENDS_AFTER);
      },
      stop,
    };
  }, []);
}
