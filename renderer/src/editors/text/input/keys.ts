import type { TextSelection } from "@vantorel/protocol";
import type { EditorCommands, ToggledMark } from "../EditorCommands.js";
import type { EditorCore } from "../EditorCore.js";
import { isCaret } from "../model/editDiff.js";
import { lineSettingsAt } from "../model/formattingState.js";
import { lineStartAt } from "../model/lines.js";
import { replaceText } from "../model/replaceText.js";
import { marksAt } from "../model/typingMarks.js";
import { isSuppressedMarkerCaret, withListKind } from "./listFormatting.js";
import type { TextInput } from "./TextInput.js";

const MOVING_KEYS = new Set([
  "ArrowLeft",
  "ArrowRight",
  "ArrowUp",
  "ArrowDown",
  "Home",
  "End",
  "PageUp",
  "PageDown",
]);
const MARK_KEYS: Readonly<Record<string, ToggledMark>> = { b: "bold", i: "italic", u: "underline" };

/** The keys that the editor handles itself. All others are the browser's. */
export function handleRichTextKeyDown(
  event: KeyboardEvent,
  core: EditorCore,
  input: TextInput,
  commands: EditorCommands,
): void {
  const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
  const isPlain = !event.ctrlKey && !event.metaKey && !event.altKey;
  const isComposing = event.isComposing || core.isComposing;
  const letter = event.key.toLowerCase();

  if (MOVING_KEYS.has(event.key) || (isCommand && letter === "a")) core.releaseSelection();
  if (isComposing) return;
  if (event.key === "Backspace" || event.key === "Delete") core.typing.drop(core.model, core.selection);
  if (isCommand && (letter === "z" || letter === "y")) {
    core.releaseSelection();
    core.typing.drop(core.model, core.selection);
    return;
  }
  if (event.key === "Enter" && isPlain) {
    event.preventDefault();
    core.settleHeldSelection();
    input.insert("\n", core.currentSelection());
  } else if (event.key === "Backspace" && isPlain) {
    core.settleHeldSelection();
    const caret = core.currentSelection();
    const isHandled = removeAttachmentBefore(core, commands, caret) || turnMarkerIntoText(core, caret);
    if (isHandled) event.preventDefault();
  } else if (isCommand && MARK_KEYS[letter]) {
    event.preventDefault();
    commands.toggleMark(MARK_KEYS[letter]);
  }
}

/** An attachment is no text that the browser could delete reliably. */
function removeAttachmentBefore(core: EditorCore, commands: EditorCommands, caret: TextSelection): boolean {
  const before = isCaret(caret)
    ? core.model.attachments.find(({ textOffset }) => textOffset === caret.start - 1)
    : undefined;
  if (before) commands.removeAttachment(before.id);
  return before !== undefined;
}

/** A Backspace right behind a list marker takes the line out of the list and leaves the marker as text. */
function turnMarkerIntoText(core: EditorCore, caret: TextSelection): boolean {
  const { model } = core;
  const { list } = lineSettingsAt(model, caret);
  const isListLine = list === "bullet" || list === "numbered";
  if (!isCaret(caret) || !isListLine || isSuppressedMarkerCaret(model.text, caret, core.suppressed))
    return false;
  const lineStart = lineStartAt(model.text, caret.start);
  const marker = model.text.slice(lineStart, caret.start);
  const isBullet = marker === "• ";
  if (!isBullet && !/^[0-9]+\. $/.test(marker)) return false;

  const bullet = { start: lineStart, end: lineStart + 1 };
  const text = isBullet ? replaceText(model, bullet, "-", marksAt(model, bullet)) : model;
  core.suppressed = { lineStart, text: isBullet ? "- " : marker };
  if (core.commit(withListKind(text, caret, "plain"), caret)) core.holdSelection(caret);
  return true;
}
