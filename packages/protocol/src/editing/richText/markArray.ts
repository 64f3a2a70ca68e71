import type { FullRichTextMarks, RichText, RichTextRange } from "../../note/types.js";
import { rangesFromMarkRuns, readMarkRuns } from "./markRuns.js";

/** One full record of marks per code unit of the text. */
export const expandRichTextMarks = (text: string, richText?: RichText): FullRichTextMarks[] =>
  readMarkRuns(text.length, richText).flatMap((run) =>
    Array.from({ length: run.end - run.start }, () => ({ ...run.marks })),
  );

/** The ranges that store one record of marks per code unit. */
export const rangesFromMarkArray = (marks: readonly FullRichTextMarks[]): RichTextRange[] =>
  rangesFromMarkRuns(marks.map((mark, index) => ({ start: index, end: index + 1, marks: mark })));
