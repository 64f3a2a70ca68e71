import { MEDIA_PLACEHOLDER } from "@vantorel/protocol";

/**
 * Text from outside as a note takes it. Lines end in a line feed alone, and the character that stands for an
 * attachment is left out: mail and word processors leave it where a picture was, and it would claim one here.
 */
export function cleanInsertedText(text: string): string {
  const lines = text.includes("\r") ? text.replaceAll("\r\n", "\n").replaceAll("\r", "\n") : text;
  return lines.includes(MEDIA_PLACEHOLDER) ? lines.replaceAll(MEDIA_PLACEHOLDER, "") : lines;
}
