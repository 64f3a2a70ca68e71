import { deepEqual, type TextSelection } from "@vantorel/protocol";
import { useEffect, useMemo, useRef } from "react";

/** Milliseconds after the last key in which the others still see someone writing. */
const EDITING_ENDS_AFTER = 700;

export type ReportEditing = (isEditing: boolean, selection?: TextSelection, noteId?: string) => void;

/** Tells the other devices who writes, and where. */
export function useEditingReports(report: ReportEditing) {
  const latest = useRef(report);
  latest.current = report;
  const timer = useRef<number | undefined>(undefined);
  /** What the others know of the writing; null when they see none. */
  const told = useRef<{ selection: TextSelection | undefined; noteId: string | undefined } | null>(null);
  const reports = useMemo(() => {
    const stop = (noteId?: string) => {
      window.clearTimeout(timer.current);
      told.current = null;
      latest.current(false, undefined, noteId);
    };
    const writing = (selection?: TextSelection, noteId?: string) => {
      told.current = { selection, noteId };
      latest.current(true, selection, noteId);
      window.clearTimeout(timer.current);
      timer.current = window.setTimeout(stop, EDITING_ENDS_AFTER);
    };
    return {
      writing,
      /** The text editor says so after each letter as well, whose report had the place already. */
      caretMoved(selection: TextSelection, noteId: string) {
        if (!deepEqual(told.current, { selection, noteId })) writing(selection, noteId);
      },
      stop,
    };
  }, []);
  // Another screen may take the place of the note in the middle of a word.
  useEffect(() => () => void (told.current && reports.stop()), [reports]);
  return reports;
}
