/*
 * Stands in for the session and the history around one window's note editing, and offers small
 * builders of note changes to feed it. An own change goes through the editing, whose write
 * callback hands it to the document edits, and these work on the document through setDocument. A
 * change by others replaces the document directly, and the editing is told of it afterwards or not
 * at all. Document, renamed ids and history are variables shared by all these functions, so they
 * hold the latest state. The builders take their arguments first and the note second, and return a
 * new note.
 */
import {
  type Attachment,
  caretAt,
  compactRichText,
  type DrawingPath,
  EMPTY_DOCUMENT,
  insertInlineAttachment,
  type LiveDocument,
  type NuvrelNote,
  type RichTextMarks,
  remapInlineAttachmentOffsets,
  remapRichTextAfterEdit,
} from "@vantorel/protocol";
import type { DeletedNotes } from "../../../src/screens/content/changeDeletedNote.js";
import type { DocumentChange, NoteChange } from "../../../src/screens/content/noteChanges.js";
import { createDocumentEdits } from "../../../src/screens/live/note/createDocumentEdits.js";
import { NoteEditing } from "../../../src/screens/note/NoteEditing.js";
import type { ChangeRecord } from "../../../src/screens/undo/noteHistory.js";
import {
  archiveEntries,
  createDeletionEntries,
  deleteEntry,
  listHistory,
  openHistory,
  returnEntries,
} from "../../../src/sync/history/historyState.js";

/** A window's editing with a session that takes every change up to a length, and other devices that change the same note. */
export function openEditing(first: Partial<NuvrelNote> = {}, maximumLength = Infinity) {
  let document = EMPTY_DOCUMENT(1);
  // Fields given in first win over those of the empty document. The same object then becomes both
  // active and live, so the two start out identical.
  const open = { ...document.live, ...first };
  document = { ...document, active: open, live: open };
  const notices: string[] = [];
  const renamed = new Map<string, string>();
  // A change that makes the active text longer than the limit is dropped, and the caller gets the
  // old document back. With a maximum of 5, a text of 5 letters is kept and one of 6 is not.
  const setDocument = (change: DocumentChange) => {
    const changed = change(document, renamed);
    if (changed.active.text.length <= maximumLength) document = changed;
    return document;
  };
  const edits = createDocumentEdits(setDocument, () => notices.push("refused"));
  const update = {
    clientId: "desktop",
    isSuspended: false,
    layout: { version: 1, width: 424, height: 425 },
  } as const;
  // Each history function hands back the state that follows, so every step below has to store it
  // here or it would be lost.
  let history = openHistory({ archives: [], deletes: [] }, { archives: [], deletes: [] });
  let deletions = 0;
  const deletedNotes: DeletedNotes = {
    get autoDeletedNotes() {
      return listHistory(history);
    },
    archiveDeletedNotes(notes) {
      // The counter is raised before it is used: the first batch gets 1, the next 2, and no two
      // batches share a number.
      const entries = createDeletionEntries(notes, "default", ++deletions);
      history = archiveEntries(history, entries);
      return entries;
    },
    returnToHistory(entries) {
      history = returnEntries(history, entries);
    },
    deleteAutoDeletedNote(historyId) {
      history = deleteEntry(history, historyId);
    },
  };
  const editing = new NoteEditing(open, () => ({
    write: (note, previous) => edits.write(note, previous, update),
    showTextLimit: () => notices.push("text limit"),
    dropRefused() {},
    deletedNotes,
  }));
  return {
    editing,
    edits,
    notices,
    /** Oldest first. */
    readHistory: () => deletedNotes.autoDeletedNotes.map(({ note }) => note.text).reverse(),
    setDocument,
    // A getter, because the document is replaced and not altered; a plain property would go on
    // showing the one from the opening.
    get document(): LiveDocument {
      return document;
    },
    get note(): NuvrelNote {
      return document.active;
    },
    /** As the tools and the text editor do. */
    change: (change: NoteChange, record?: ChangeRecord) => editing.change(change, record),
    /** A letter at the end, or in place of what is selected. */
    type(letter: string, selectionBefore = caretAt(document.active.text.length)) {
      // With "x" typed over a selection from 2 to 5, three letters go and the caret ends at 3. At
      // a caret, start equals end and nothing is deleted.
      const { start, end } = selectionBefore;
      const selectionAfter = caretAt(start + letter.length);
      editing.change(write(start, letter, end - start), { kind: "editing", selectionBefore, selectionAfter });
    },
    /** The session has the note under another id, and hasn't shown that yet. */
    rename(id: string) {
      const note = { ...document.active, id };
      // Has to come before the document is replaced; afterwards the active id would be the new
      // one, and the map would lead from it to itself.
      renamed.set(document.active.id, id);
      document = { ...document, active: note, live: note };
    },
    /** Others have changed the note, and the editor hasn't been told yet. */
    receiveUnseen(change: NoteChange) {
      // Builds on the live note and puts the result in both places. Neither the editing is called
      // nor updatedAt raised.
      const live = change(document.live);
      document = { ...document, live, active: live };
    },
    receive(change: (note: NuvrelNote) => NuvrelNote) {
      const { id } = document.active;
      // The time is set after the change has run, so it ends one above the former value whatever
      // the change did to it.
      const note = { ...change(document.active), updatedAt: document.active.updatedAt + 1 };
      document = { ...document, active: note, live: note } satisfies LiveDocument;
      // Told last, so that whatever the editing does in response finds the new document. The map
      // holds an entry, old id to new, only if the change gave the note another id.
      editing.receive(note, undefined, new Map(id === note.id ? [] : [[id, note.id]]));
    },
  };
}

/** What a user would call the content of a note. */
export const contentOf = ({ text, richText, attachments, drawings }: NuvrelNote) => ({
  text,
  marks: compactRichText(text, richText)?.ranges ?? [],
  attachments: attachments.map(({ id, textOffset }) => `${id}@${textOffset}`).sort(),
  drawings: drawings.map(({ id }) => id),
});

/** Puts a text in the place of others; what stands behind them keeps its formatting and its pictures. */
export const write =
  (offset: number, inserted: string, deleted = 0): NoteChange =>
  ({ richText: _, ...note }) => {
    // On "0123456", offset 2, "xy" and 3 deleted give "01" + "xy" + "56".
    const text = note.text.slice(0, offset) + inserted + note.text.slice(offset + deleted);
    // The old formatting was taken out of the note above, so when none is left the field is
    // missing altogether and doesn't keep ranges made for the former text.
    const richText = compactRichText(text, remapRichTextAfterEdit(note.text, text, _));
    const { attachments } = remapInlineAttachmentOffsets(note.text, text, note.attachments);
    return { ...note, text, attachments, ...(richText && { richText }) };
  };

/**
 * Replaces the whole formatting: ranges from an earlier call are dropped, and so are the
 * paragraphs.
 */
export const mark =
  (start: number, end: number, marks: RichTextMarks): NoteChange =>
  (note) => ({ ...note, richText: { version: 1, ranges: [{ start, end, marks }], paragraphs: [] } });

export const insertPicture =
  (id: string, offset: number): NoteChange =>
  (note) => {
    const picture = {
      id,
      assetId: id,
      kind: "image",
      name: `${id}.png`,
      mimeType: "image/png",
      size: 1,
      createdAt: 1,
    };
    // Start and end are equal, so the picture goes in between letters and replaces none.
    const { text, attachments } = insertInlineAttachment(note.text, note.attachments, picture as Attachment, {
      start: offset,
      end: offset,
    });
    // The insertion hands back a text too, so the formatting has to be moved from the old text to
    // that one.
    const richText = remapRichTextAfterEdit(note.text, text, note.richText);
    return { ...note, text, attachments, richText };
  };

/**
 * Lines differ in nothing but their id, which is also all that contentOf tells of a drawing.
 */
export const line = (id: string): DrawingPath => ({
  id,
  kind: "pen",
  points: [
    { x: 0.1, y: 0.1 },
    { x: 0.2, y: 0.3 },
  ],
  color: "#FFFFFF",
  opacity: 1,
  width: 0.01,
});

/**
 * Adds at the end, and contentOf doesn't sort drawings as it does attachments, so their order
 * counts in a comparison.
 */
export const draw =
  (id: string): NoteChange =>
  (note) => ({ ...note, drawings: [...note.drawings, line(id)] });
