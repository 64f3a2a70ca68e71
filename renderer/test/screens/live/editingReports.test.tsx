// @vitest-environment jsdom
import { caretAt } from "@vantorel/protocol";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type ReportEditing, useEditingReports } from "../../../src/screens/live/useEditingReports.js";

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Set again with each rendering of Note, so that a test can call the hook's functions from outside
 * of the component.
 */
let reports: ReturnType<typeof useEditingReports>;
function Note({ report }: { report: ReportEditing }) {
  reports = useEditingReports(report);
  return null;
}

function open() {
  const report = vi.fn();
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Note report={report} />));
  /** What the text editor says of each letter. */
  const type = (offset: number) => {
    // Both calls carry the same caret and note, and the expected list has one entry per letter:
    // the move that merely follows from a letter must not be reported a second time.
    reports.writing(caretAt(offset), "note");
    reports.caretMoved(caretAt(offset), "note");
  };
  return { report, type, close: () => act(() => root.unmount()) };
}

it("tells the others once of each letter and each move, and that it has ended", () => {
  const { report, type, close } = open();
  type(1);
  type(2);
  reports.caretMoved(caretAt(0), "note");
  reports.caretMoved(caretAt(0), "other note");
  // This quiet time brings the first `false`. The move after it names the same place as before and
  // is reported again all the same, since the others have been told of an end.
  vi.advanceTimersByTime(700);
  reports.caretMoved(caretAt(0), "other note");
  // Reports the end at once; closing afterwards must not add another `false`.
  reports.stop();
  close();
  expect(report.mock.calls).toEqual([
    [true, caretAt(1), "note"],
    [true, caretAt(2), "note"],
    [true, caretAt(0), "note"],
    [true, caretAt(0), "other note"],
    [false, undefined, undefined],
    [true, caretAt(0), "other note"],
    [false, undefined, undefined],
  ]);
});

it("doesn't leave the others with someone who writes when another screen takes the note's place", () => {
  const { report, type, close } = open();
  type(1);
  close();
  // A timer that outlived the component would report the end twice.
  vi.advanceTimersByTime(700);
  expect(report.mock.calls).toEqual([
    [true, caretAt(1), "note"],
    [false, undefined, undefined],
  ]);
});
