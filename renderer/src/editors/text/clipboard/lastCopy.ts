import { cleanInsertedText } from "../model/cleanInsertedText.js";
import type { EditorModel } from "../model/editorModel.js";

/**
 * What was copied last in any window. A paste button gets nothing but plain text from the desktop; by that text it
 * finds the copy again, with its pictures, files and formatting.
 */
interface Copy {
  text: string;
  note: EditorModel;
}

const CHANNEL = "nuvrel.copiedNote.v1";

let last: Copy | null = null;
let windows: BroadcastChannel | null = null;

/** Follows the copies of the other windows, and asks them for the last one. */
export function followCopies(): void {
  if (windows) return;
  windows = new BroadcastChannel(CHANNEL);
  windows.onmessage = ({ data }: MessageEvent<Copy | "?">) => {
    if (data !== "?") last = data;
    else if (last) windows!.postMessage(last);
  };
  windows.postMessage("?");
}

export function rememberCopy(text: string, note: EditorModel): void {
  last = { text, note };
  windows?.postMessage(last);
}

/** The copied note whose plain text this is, or null when it was copied elsewhere. Some desktops change line ends. */
export const findCopy = (text: string): EditorModel | null =>
  last?.text === cleanInsertedText(text) ? last.note : null;
