import { startJoinedTimer } from "../../document/autoClear.js";
import type { LiveDocument } from "../../document/types.js";
import { readView, selectedGroupDocumentTimer } from "../document/materialize.js";
import type { DocumentWriter } from "./texts/documentWriter.js";

/**
 * Starts the timer where nobody who changed the document could, as each had seen only his part of it. Whoever joins it
 * does so at once and in the same write: the others may be gone before they do. Of several deadlines one counts.
 */
export function startSharedTimer(
  writer: DocumentWriter,
  readSides: () => readonly LiveDocument[],
  now: number,
): void {
  const { autoClearSeconds, autoClearDeadline: known } = selectedGroupDocumentTimer(writer.document).value;
  // Most states need no look at the notes.
  if (autoClearSeconds === 0 || known !== null) return;
  const { autoClearDeadline } = startJoinedTimer(readView(writer.document).document, readSides(), now);
  if (autoClearDeadline !== null) writer.writeTimer({ autoClearSeconds, autoClearDeadline });
}
