import type { RichText, RichTextParagraph } from "@vantorel/protocol";
import { firstEndingAfter } from "./sortedSpans.js";

/** Where the line that holds the offset begins. */
export const lineStartAt = (text: string, offset: number): number =>
  offset === 0 ? 0 : text.lastIndexOf("\n", offset - 1) + 1;

/** Where it ends, its line feed not included. */
export function lineEndAt(text: string, offset: number): number {
  const end = text.indexOf("\n", offset);
  return end === -1 ? text.length : end;
}

/** The settings of the line that starts at the offset. Those of an empty line end there as well. */
export function paragraphAt({ paragraphs }: RichText, lineStart: number): RichTextParagraph | undefined {
  const next = paragraphs[firstEndingAfter(paragraphs, lineStart - 1)];
  return next?.start === lineStart ? next : undefined;
}
