import {
  type Attachment,
  createNoteLayout,
  EMPTY_NOTE,
  NOTE_COLORS,
  NOTE_TEXT_METRICS,
  type NuvrelNote,
  noteDisplayScale,
  type TextSelection,
} from "@vantorel/protocol";
import { type CSSProperties, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { MediaStates } from "../../src/editors/text/media.js";
import { DEFAULT_FORMATTING_STATE } from "../../src/editors/text/model/formattingState.js";
import { RichTextEditor, type RichTextEditorHandle } from "../../src/editors/text/RichTextEditor.js";
import styles from "./EditorsPage.module.css";

/** What the browser tests see and do beside what a user can. */
export interface EditorsPageControl {
  editor: RichTextEditorHandle;
  note(): NuvrelNote;
  /** Every change that the editor reported since the page was opened. */
  changes: { text: string; selection: TextSelection; previousSelection: TextSelection }[];
  /** Files that were pasted or dropped. */
  files: { names: string[]; selection: TextSelection }[];
  /** A change that comes from another device. */
  receive(change: Partial<NuvrelNote>): void;
  show(change: { mediaStates?: MediaStates; remoteSelection?: TextSelection }): void;
}

declare global {
  interface Window {
    page: EditorsPageControl;
  }
}

const CARD_WIDTH = 424;

/** A live note with its tools, and beside it the same note as a read-only preview. */
export function EditorsPage() {
  const editor = useRef<RichTextEditorHandle>(null);
  const [note, setNote] = useState<NuvrelNote>(() => ({
    ...EMPTY_NOTE(),
    layout: createNoteLayout(CARD_WIDTH, 425),
  }));
  const [extras, setExtras] = useState<{ mediaStates?: MediaStates; remoteSelection?: TextSelection }>({});
  const [formatting, setFormatting] = useState({ ...DEFAULT_FORMATTING_STATE });
  const latest = useRef(note);
  latest.current = note;

  window.page ??= {
    get editor() {
      return editor.current!;
    },
    note: () => latest.current,
    changes: [],
    files: [],
    receive: (change) => flushSync(() => setNote((current) => ({ ...current, ...change }))),
    show: (change) => flushSync(() => setExtras((current) => ({ ...current, ...change }))),
  };

  const { fontSize, lineHeight, letterSpacing, padding, protectedBottom } = NOTE_TEXT_METRICS;
  const scale = noteDisplayScale(CARD_WIDTH);
  const typography: CSSProperties = {
    fontSize: fontSize * scale,
    lineHeight: `${lineHeight * scale}px`,
    letterSpacing: letterSpacing * scale,
    padding: padding * scale,
    paddingBottom: (padding + protectedBottom) * scale,
  };
  return (
    <main className={styles.page}>
      <section className={styles.card} style={{ background: NOTE_COLORS[note.color ?? "default"] }}>
        <RichTextEditor
          ref={editor}
          text={note.text}
          richText={note.richText}
          attachments={note.attachments}
          {...extras}
          editable
          className={styles.text}
          style={typography}
          onChange={(text, richText, attachments, selection, previousSelection) => {
            window.page.changes.push({ text, selection, previousSelection });
            setNote((current) => ({ ...current, text, richText, attachments: attachments as Attachment[] }));
          }}
          onToolbarStateChange={setFormatting}
          onFilesInsert={(files, selection) =>
            window.page.files.push({ names: files.map((file) => file.name), selection })
          }
        />
      </section>
      <output className={styles.formatting}>{JSON.stringify(formatting)}</output>
    </main>
  );
}
