/*
 * Plays the host around usePinContent: it lends the hook a note, the editor, the paper and
 * callbacks, and places the layer the hook returns over the text and the drawings. The editor's
 * events for activating, dragging, inserting files and scrolling go straight to the hook, whose
 * results come back through the callbacks as changes to the note or entries in calls. Notes that
 * openAnother closes move into a map, where the hook can still edit them by id.
 */
import { createNoteLayout, EMPTY_NOTE, type NuvrelNote } from "@vantorel/protocol";
import { useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import {
  notePaper,
  noteTypography,
  RichTextEditor,
  type RichTextEditorHandle,
} from "../../src/editors/index.js";
import { useAttachmentMedia, windowMedia } from "../../src/media/index.js";
import type { PinContent, PinContentHost } from "../../src/screens/content/PinContent.js";
import { usePinContent } from "../../src/screens/content/usePinContent.js";
import styles from "./EditorsPage.module.css";
import { useDrawingLayer } from "./useDrawingLayer.js";

/** What the tests see and steer beside what a user can. */
export interface PinContentControls {
  content: PinContent;
  editor: RichTextEditorHandle;
  note: NuvrelNote;
  /** Sentences for the user, and what else the host heard. */
  calls: string[];
  setNote: (change: Partial<NuvrelNote>) => void;
  /** Closes the open note and shows a new one. */
  openAnother: () => void;
  /** Notes that were open before. */
  closed: ReadonlyMap<string, NuvrelNote>;
  media: typeof windowMedia;
  /** Replaces what the host lends. */
  setHost: (host: Partial<PinContentHost>) => void;
}

declare global {
  interface Window {
    pinContent: PinContentControls;
  }
}

const CODE = "123456";
const ACCESS = { clientId: "desk", assetToken: null };
const SIZE = 424;

/** A note whose content can be pasted, copied, resized and removed, at the host's zoom. */
export function PinContentPage() {
  const editor = useRef<RichTextEditorHandle>(null);
  const paper = useRef<HTMLElement>(null);
  const calls = useRef<string[]>([]);
  const closed = useRef(new Map<string, NuvrelNote>());
  // Spread last into the hook's input, so anything set here wins over the page's own values. Its
  // zoom also scales the whole page, 1 when none is lent, which keeps the picture and the hook's
  // idea of it in step.
  const [lent, setLent] = useState<Partial<PinContentHost>>({});
  const [note, setNote] = useState<NuvrelNote>(() => ({
    ...EMPTY_NOTE(),
    layout: createNoteLayout(SIZE, SIZE),
  }));
  const change = (changed: Partial<NuvrelNote>) => setNote((current) => ({ ...current, ...changed }));
  const drawing = useDrawingLayer({
    drawings: note.drawings,
    layout: note.layout!,
    onChange: (draw) => setNote((current) => ({ ...current, drawings: draw(current.drawings) })),
  });
  const content = usePinContent({
    kind: "livePin",
    code: CODE,
    access: ACCESS,
    note,
    editor,
    paper,
    isHidden: false,
    uploadingDeviceId: "desk",
    media: windowMedia,
    // Edits a note that is no longer open. It must have been put into the map by openAnother,
    // since the edit is given the stored note; the result is true because Map.set returns the map
    // itself.
    changeNote: (id, edit) => Boolean(closed.current.set(id, edit(closed.current.get(id)!)!)),
    onUploadEnd: ({ name }) => calls.current.push(`sent ${name}`),
    onResize(id, displayWidth) {
      calls.current.push("resize");
      // Replaces only the attachment with this id; the others keep their identity.
      setNote((current) => ({
        ...current,
        attachments: current.attachments.map((attachment) =>
          attachment.id === id ? { ...attachment, displayWidth } : attachment,
        ),
      }));
    },
    showError: (sentence) => calls.current.push(sentence),
    ...lent,
  });
  // Has no dependency list, so it runs after every commit and window.pinContent holds the content
  // and note of the latest render. The calls and the closed notes come from refs and remain the
  // same objects throughout.
  useLayoutEffect(() => {
    window.pinContent = {
      content,
      editor: editor.current!,
      note,
      calls: calls.current,
      setNote: (changed) => flushSync(() => change(changed)),
      openAnother() {
        // The old note is stored before the new one is shown, so an edit that arrives for it from
        // then on finds it. The new note takes over the layout.
        closed.current.set(note.id, note);
        flushSync(() => setNote({ ...EMPTY_NOTE(), layout: note.layout! }));
      },
      closed: closed.current,
      media: windowMedia,
      // Adds to what was lent before, and is rendered when the call returns.
      setHost: (host) => flushSync(() => setLent((current) => ({ ...current, ...host }))),
    };
  });
  return (
    <main className={styles.page} style={{ transform: `scale(${lent.zoom ?? 1})`, transformOrigin: "0 0" }}>
      <section ref={paper} className={styles.card} style={notePaper(note.color)}>
        <RichTextEditor
          ref={editor}
          text={note.text}
          richText={note.richText}
          attachments={note.attachments}
          mediaStates={useAttachmentMedia(CODE, ACCESS, note.attachments)}
          editable
          className={styles.text}
          style={noteTypography(SIZE)}
          onChange={(text, richText, attachments) => change({ text, richText, attachments })}
          onAttachmentActivate={content.selectAttachment}
          onAttachmentDragChange={content.setAttachmentDragging}
          onFilesInsert={content.insertAttachmentFiles}
          onScroll={content.measureMediaFrame}
        />
        {drawing.canvas}
        {content.layer}
      </section>
    </main>
  );
}
