import {
  BULLET_MARKER,
  isLineMarker,
  isListItemKind,
  MEDIA_PLACEHOLDER,
  type TextSelection,
} from "@vantorel/protocol";
import { letterOf } from "../../../controls/letterOf.js";
import type { EditorCommands, ToggledMark } from "../EditorCommands.js";
import type { EditorCore } from "../EditorCore.js";
import { isCaret } from "../model/editDiff.js";
import { lineSettingsAt } from "../model/formattingState.js";
import { lineEndAt, lineStartAt } from "../model/lines.js";
import { replaceText } from "../model/replaceText.js";
import { marksAt } from "../model/typingMarks.js";
import { leaveCaretAnchor } from "../view/caretAnchor.js";
import { moveFocusOffset, readFocusOffset } from "../view/viewSelection.js";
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
/** Hebrew, Arabic and their neighbours, where the left arrow goes forward. */
const RIGHT_TO_LEFT = /[\u0590-\u08FF\uFB1D-\uFEFC]/;
const LEFT_TO_RIGHT = /[A-Za-z\u00C0-\u058F\u0900-\u1FFF\u3040-\uD7FF]/;

/** The keys that the editor handles itself. All others are the browser's. */
export function handleRichTextKeyDown(
  event: KeyboardEvent,
  core: EditorCore,
  input: TextInput,
  commands: EditorCommands,
): void {
  const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
  const isPlain = !event.ctrlKey && !event.metaKey && !event.altKey;
  const letter = letterOf(event);
  if (event.isComposing || core.isComposing) return;
  core.settleSelection();

  const isUndo = isCommand && (letter === "z" || letter === "y");
  if (event.key === "Backspace" || event.key === "Delete" || isUndo) core.dropCarriedMarks();
  if (event.key === "Enter" && isPlain) {
    event.preventDefault();
    input.insertTextAtSelection("\n");
  } else if (event.key === "Backspace" && isPlain) {
    const caret = core.selection;
    const isHandled =
      removeAttachmentAt(core, commands, caret.start - 1) ||
      joinLinesAt(core, input, caret.start - 1) ||
      turnMarkerIntoText(core, caret);
    if (isHandled) event.preventDefault();
    else if (isCaret(caret)) leaveCaretAnchor(core.region().element, "backward");
  } else if (event.key === "Delete" && isPlain) {
    const { start } = core.selection;
    if (removeAttachmentAt(core, commands, start) || joinLinesAt(core, input, start)) event.preventDefault();
    else if (isCaret(core.selection)) leaveCaretAnchor(core.region().element, "forward");
  } else if (event.key === "ArrowLeft" || event.key === "ArrowRight") {
    if (stepOverAttachment(core, event)) event.preventDefault();
  } else if (isCommand && letter === "a") {
    event.preventDefault();
    // The browser's own begins behind the first list marker.
    core.moveSelection({ start: 0, end: core.model.text.length });
    core.region().select(core.selection);
    core.emitFormattingState();
  } else if (isCommand && MARK_KEYS[letter]) {
    event.preventDefault();
    commands.toggleMark(MARK_KEYS[letter]);
  }
  if (MOVING_KEYS.has(event.key)) core.releaseSelection();
}

/** An attachment beside a caret is no text that the browser could delete reliably. */
function removeAttachmentAt(core: EditorCore, commands: EditorCommands, offset: number): boolean {
  const attachment = isCaret(core.selection)
    ? core.model.attachments.find(({ textOffset }) => textOffset === offset)
    : undefined;
  if (attachment) commands.removeAttachment(attachment.id);
  return attachment !== undefined;
}

/** The browser would rebuild both lines, and attachments in them may not survive that. */
function joinLinesAt(core: EditorCore, input: TextInput, offset: number): boolean {
  const isLineBreak = isCaret(core.selection) && core.model.text[offset] === "\n";
  if (isLineBreak) input.replaceText({ start: offset, end: offset + 1 }, "");
  return isLineBreak;
}

/** Takes the caret, or the moving end of a selection, over an attachment in one step. True when that was all. */
function stepOverAttachment(core: EditorCore, event: KeyboardEvent): boolean {
  const { text } = core.model;
  const { element } = core.region();
  const from = readFocusOffset(element);
  if (from === null || !text.includes(MEDIA_PLACEHOLDER)) return false;
  const line = text.slice(lineStartAt(text, from), lineEndAt(text, from));
  const isReversed = RIGHT_TO_LEFT.test(line);
  // Only the browser knows its way through a line of both directions.
  if (isReversed && LEFT_TO_RIGHT.test(line)) return false;
  const isBackward = (event.key === "ArrowLeft") !== isReversed;
  const isPlain = !event.ctrlKey && !event.metaKey && !event.altKey;
  const isBesideAttachment = text[isBackward ? from - 1 : from] === MEDIA_PLACEHOLDER;
  if (isPlain && isBesideAttachment && (event.shiftKey || isCaret(core.selection))) {
    moveFocusOffset(element, isBackward ? from - 1 : from + 1, event.shiftKey);
    return true;
  }
  leaveCaretAnchor(element, isBackward ? "backward" : "forward");
  return false;
}

/** A Backspace right behind a list marker takes the line out of the list and leaves the marker as text. */
function turnMarkerIntoText(core: EditorCore, caret: TextSelection): boolean {
  const { model } = core;
  const { list } = lineSettingsAt(model, caret);
  if (!isCaret(caret) || !isListItemKind(list) || isSuppressedMarkerCaret(model.text, caret, core.suppressed))
    return false;
  const lineStart = lineStartAt(model.text, caret.start);
  const marker = model.text.slice(lineStart, caret.start);
  if (!isLineMarker(marker)) return false;

  const isBullet = marker === BULLET_MARKER;
  const bullet = { start: lineStart, end: lineStart + 1 };
  const text = isBullet ? replaceText(model, bullet, "-", marksAt(model, bullet)) : model;
  core.suppressed = { lineStart, text: isBullet ? "- " : marker };
  if (core.commitEditorModel(withListKind(text, caret, "plain"), caret)) core.holdSelection(caret);
  return true;
}
