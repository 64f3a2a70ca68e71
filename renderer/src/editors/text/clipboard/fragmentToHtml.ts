import type { RichTextMarks } from "@vantorel/protocol";
import type { EditorModel } from "../model/editorModel.js";
import { type DescribedLine, describeLines } from "../view/textLines.js";

const NO_ATTACHMENTS = new Map();

/**
 * Text for word processors and mail: its marks and lists, but neither the colours, which were chosen for the paper of
 * a note, nor the attachments, which only Vantorel can read.
 */
export function fragmentToHtml({ text, richText }: EditorModel): string {
  const lines = describeLines({ text, richText, placed: NO_ATTACHMENTS });
  // Part of a line goes into the line where it is pasted.
  if (lines.length === 1) return contentOf(lines[0]!);
  const blocks: string[] = [];
  let [list, last] = ["", 0];
  const openList = (tag: string, number = 0): void => {
    // A list counts by itself. People don't always: a line may begin with a date.
    if (list === tag && (tag !== "ol" || number === last + 1)) return;
    if (list) blocks.push(`</${list}>`);
    const start = tag === "ol" && number !== 1 ? ` start="${number}"` : "";
    if (tag) blocks.push(`<${tag}${start}>`);
    list = tag;
  };
  for (const line of lines) {
    const number = Number.parseInt(line.marker, 10);
    openList(line.marker === "" ? "" : line.marker.startsWith("•") ? "ul" : "ol", number);
    last = number;
    const tag = list ? "li" : "div";
    const style = line.alignment === "left" ? "" : ` style="text-align: ${line.alignment}"`;
    blocks.push(`<${tag}${style}>${contentOf(line) || "<br>"}</${tag}>`);
  }
  openList("");
  return blocks.join("");
}

const contentOf = ({ pieces }: DescribedLine): string =>
  pieces.map((piece) => (piece.attachment ? "" : markUp(escapeText(piece.text), piece.marks))).join("");

function markUp(text: string, { bold, italic, underline, strike }: RichTextMarks): string {
  const tags = [bold && "b", italic && "i", underline && "u", strike && "s"].filter(Boolean);
  return tags.reduce<string>((content, tag) => `<${tag}>${content}</${tag}>`, text);
}

/** HTML would run several blanks together, and code lives on them. */
const ENTITIES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  " ": "&nbsp;",
  "\t": "&nbsp;&nbsp;&nbsp;&nbsp;",
};
const escapeText = (text: string): string =>
  text.replace(/[&<>\t]|(?<=^| ) /g, (character) => ENTITIES[character]!);
