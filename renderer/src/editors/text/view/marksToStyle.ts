import type { RichTextMarks } from "@vantorel/protocol";
import { shownTextColor } from "../textColors.js";

/** The style of a stretch of text, by CSS property names as scripts write them. */
export interface MarkStyle {
  color?: string;
  fontSize?: string;
  lineHeight?: string;
  letterSpacing?: string;
  fontStyle?: string;
  fontWeight?: string;
  textDecoration?: string;
}

/** How marked text looks; nothing is set for marks that are off. */
export function marksToStyle(marks: RichTextMarks): MarkStyle {
  const style: MarkStyle = {};
  if (marks.color) style.color = shownTextColor(marks.color);
  if (marks.scale !== undefined && marks.scale !== 1) {
    style.fontSize = `${marks.scale}em`;
    style.lineHeight = "1.5";
    style.letterSpacing = "0.1em";
  }
  if (marks.italic) style.fontStyle = "italic";
  if (marks.bold) style.fontWeight = "700";
  const lines = [marks.underline && "underline", marks.strike && "line-through"].filter(Boolean);
  if (lines.length > 0) style.textDecoration = lines.join(" ");
  return style;
}
