/*
 * Handles the clipboard events of an editor and hands the resulting edits to `TextInput`. Copying
 * writes the note fragment to the clipboard and also remembers it, so that `pasteText` can find it
 * again from plain text alone. Pasting tries a copied note first, then files, then text.
 */
import type { TextSelection } from "@vantorel/protocol";
import type { EditorCore } from "../EditorCore.js";
import type { TextInput } from "../input/TextInput.js";
import { isCaret } from "../model/editDiff.js";
import { copyLetters } from "../model/gatherLetters.js";
import { readCopiedNote, writeCopiedNote } from "./copiedNote.js";
import { htmlToText } from "./htmlToText.js";
import { findCopy, followCopies, rememberCopy } from "./lastCopy.js";
import { prefersText } from "./prefersText.js";

export interface ClipboardReports {
  editable: boolean;
  onFilesInsert?: ((files: File[], selection: TextSelection) => void) | undefined;
}

/** Cut, copy and paste. Between notes everything goes along; from elsewhere come plain text and files alone. */
export class Clipboard {
  constructor(
    readonly core: EditorCore,
    readonly input: TextInput,
    readonly reports: () => ClipboardReports,
  ) {
    if (reports().editable) followCopies();
  }

  copy(event: ClipboardEvent): void {
    const { core } = this;
    const selection = core.region().readSelection();
    // Leaving before `preventDefault` keeps the clipboard as it is when only a caret stands in the
    // text.
    if (!selection || isCaret(selection) || !event.clipboardData) return;
    event.preventDefault();
    const isCut = event.type === "cut" && this.reports().editable;
    // A cut copies the stretches that `findLettersIn` gives, because `replaceText` removes those
    // same ones. In a read-only note a cut is just a copy.
    const copied = copyLetters(core.model, isCut ? core.findLettersIn(selection) : [selection]);
    rememberCopy(writeCopiedNote(event.clipboardData, copied), copied);
    if (isCut) this.input.insertTextAtSelection("", selection);
  }

  paste(event: ClipboardEvent): void {
    // Comes before the checks, so the browser doesn't insert anything by itself, even when the
    // note can't be edited.
    event.preventDefault();
    const { clipboardData } = event;
    const { editable, onFilesInsert } = this.reports();
    if (!clipboardData || !editable) return;
    // Has to come before `core.selection` is read, since the paste goes where that selection says.
    this.core.settleSelection();
    const { selection } = this.core;
    const copied = readCopiedNote(clipboardData);
    const files = readFiles(clipboardData);
    const text = clipboardData.getData("text/plain") || htmlToText(clipboardData.getData("text/html"));
    if (copied) this.input.insertNote(copied, selection);
    else if (files.length > 0 && onFilesInsert && !prefersText(text, files)) onFilesInsert(files, selection);
    // What holds no text leaves the selected text alone.
    else if (text !== "") this.input.insertTextAtSelection(text, selection);
  }

  /** Pastes what a window can read without a paste event: the text that stands on the clipboard. */
  pasteText(text: string, selection?: TextSelection): void {
    const copied = findCopy(text);
    if (copied) this.input.insertNote(copied, selection);
    else this.input.insertTextAtSelection(text, selection);
  }
}

function readFiles({ items, files }: DataTransfer): File[] {
  // Items that give no file are dropped; `files` is used only if none remain.
  const pasted = Array.from(items)
    .filter(({ kind }) => kind === "file")
    .map((item) => item.getAsFile())
    .filter((file) => file !== null);
  return pasted.length > 0 ? pasted : Array.from(files);
}
