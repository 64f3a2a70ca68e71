import {
  type AutoDeletedNote,
  addsContent,
  detachHomelessNote,
  type LiveDocument,
  type NoteColor,
  type NoteRenames,
  type NuvrelNote,
  type TextSelection,
} from "@vantorel/protocol";
import { findRestoredId } from "../document/deletedPins.js";
import { clearDueNote, editDocument } from "../document/editDocument.js";
import { joinDocuments, type KeepElsewhere } from "../document/joinDocuments.js";
import {
  archiveEntries,
  archiveHomeless,
  createDeletionEntries,
  deleteEntry,
  restoreEntry,
  returnEntries,
} from "../history/historyState.js";
import { archive, changeDocuments, changeHistory } from "./changes.js";
import { type SessionContext, send } from "./context.js";

/** Milliseconds after the last letter in which somebody is in the middle of a sentence. */
const STILL_WRITING_MS = 5000;

/** The user's change. A whole document was made from what the screens show; a function gets the current one. */
export function setDocument(
  context: SessionContext,
  next: LiveDocument | ((current: LiveDocument, renamedNotes: NoteRenames) => LiveDocument),
): LiveDocument {
  const { documents, view, environment } = context;
  const { document } = documents;
  const homeless: NuvrelNote[] = [];
  const changed =
    typeof next === "function"
      ? next(document, documents.renamedNotes)
      : applyShownChange(view.document, document, next, (note) => homeless.push(note));
  const state = editDocument(documents, changed, environment.clock.now());
  if (state && state !== documents) {
    if (homeless.length > 0) changeHistory(context, archiveHomeless(context.history, homeless));
    if (colorOf(state.document) !== colorOf(document)) context.hasChosenColor = true;
    changeDocuments(context, state);
  }
  return context.documents.document;
}

const colorOf = ({ live, defaultColor }: LiveDocument): NoteColor => live.color ?? defaultColor;

/** While others' strokes are played back, the screens show less than there is. */
function applyShownChange(
  shown: LiveDocument,
  current: LiveDocument,
  next: LiveDocument,
  keepElsewhere: KeepElsewhere,
): LiveDocument {
  if (next === shown) return current;
  return shown === current ? next : joinDocuments(shown, current, next, keepElsewhere);
}

export function setEditing(
  context: SessionContext,
  isEditing: boolean,
  selection?: TextSelection,
  activeNoteId?: string,
): void {
  context.documents = { ...context.documents, isTyping: isEditing };
  if (isEditing) {
    context.endPause();
    noteWriting(context, true);
    context.endPause = context.environment.clock.after(STILL_WRITING_MS, () => noteWriting(context, false));
  }
  send(context, { type: "presence:update", isEditing, selection, activeNoteId });
}

function noteWriting(context: SessionContext, isWriting: boolean): void {
  context.documents = { ...context.documents, isWriting };
  context.show({ isWriting });
}

/** Clears the live note whose time has run out: the relay does it, or this window while there is none. */
export function requestAutoDelete(context: SessionContext, deadline: number): void {
  const { documents, history } = context;
  const cleared = Number.isFinite(deadline) ? clearDueNote(documents, deadline, deadline) : null;
  if (!cleared?.entry) return;
  if (documents.isReady) send(context, { type: "note:auto-delete", expectedDeadline: deadline });
  // What can't be kept in the history isn't cleared.
  else if (archive(context, archiveEntries(history, [cleared.entry])))
    changeDocuments(context, cleared.state);
}

/** Files pins that the user deletes. Null: they could not be stored, and nothing changed. */
export function archiveDeletedNotes(
  context: SessionContext,
  notes: readonly NuvrelNote[],
): AutoDeletedNote[] | null {
  const { documents, environment, history } = context;
  const entries = createDeletionEntries(notes, documents.document.defaultColor, environment.clock.now());
  return archive(context, archiveEntries(history, entries)) ? entries : null;
}

/** Puts back what newer entries have pushed out of the history, as far as there is room again. */
export function returnToHistory(context: SessionContext, entries: readonly AutoDeletedNote[]): void {
  const { documents, history } = context;
  const missing = entries.flatMap((entry) => {
    const ids = [entry.note.id, findRestoredId(documents, entry.id)];
    const restored = documents.document.pins.filter(({ id }) => ids.includes(id));
    if (restored.length === 0) return entry;
    // Others have restored the pin meanwhile: under its own id it would be deleted once more.
    return addsContent(entry.note, restored) ? { ...entry, note: detachHomelessNote(entry.note) } : [];
  });
  changeHistory(context, returnEntries(history, missing));
}

/** Brings a deleted pin back as the first one. Null: there is no such entry, or no room for it. */
export function restoreAutoDeletedNote(
  context: SessionContext,
  historyId: string,
  updatedAt?: number,
): NuvrelNote | null {
  const { documents, environment, history } = context;
  const restored = restoreEntry(documents, history, historyId, environment.clock.now(), updatedAt);
  if (!restored) return null;
  // Whatever happens between the two, the text is somewhere.
  changeDocuments(context, restored.documents);
  changeHistory(context, restored.history);
  return restored.restoredNote;
}

export function deleteAutoDeletedNote(context: SessionContext, historyId: string): void {
  if (!context.view.autoDeletedNotes.some(({ id }) => id === historyId)) return;
  changeHistory(context, deleteEntry(context.history, historyId));
}
