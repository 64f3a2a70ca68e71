import {
  type Attachment,
  createId,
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
import { AttachmentIcon, ClearIcon, PencilIcon, PinIcon } from "../../src/editors/icons/icons.js";
import type { MediaStates } from "../../src/editors/text/media.js";
import { DEFAULT_FORMATTING_STATE } from "../../src/editors/text/model/formattingState.js";
import { RichTextEditor, type RichTextEditorHandle } from "../../src/editors/text/RichTextEditor.js";
import { RichTextPreview } from "../../src/editors/text/RichTextPreview.js";
import { RichTextToolbar } from "../../src/editors/text/RichTextToolbar.js";
import { AutoClearButton } from "../../src/screens/controls/AutoClearButton.js";
import { AutoClearOutline } from "../../src/screens/controls/AutoClearOutline.js";
import { IconButton } from "../../src/screens/controls/IconButton.js";
import { PinColorPicker } from "../../src/screens/controls/PinColorPicker.js";
import styles from "./EditorsPage.module.css";
import { loadFile, samplePicture } from "./localMedia.js";
import { useDrawingLayer } from "./useDrawingLayer.js";

interface Extras {
  mediaStates: MediaStates;
  remoteSelection?: TextSelection | undefined;
}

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
  show(change: Partial<Extras>): void;
}

declare global {
  interface Window {
    editors: EditorsPageControl;
  }
}

const CARD_WIDTH = 424;
const CARD_HEIGHT = 425;

/** The typography of a note on a card of that width. */
function noteTypography(width: number): CSSProperties {
  const { fontSize, lineHeight, letterSpacing, padding, protectedBottom } = NOTE_TEXT_METRICS;
  const scale = noteDisplayScale(width);
  return {
    fontSize: fontSize * scale,
    lineHeight: `${lineHeight * scale}px`,
    letterSpacing: letterSpacing * scale,
    padding: padding * scale,
    paddingBottom: (padding + protectedBottom) * scale,
  };
}

/** A live note with its tools, and beside it the same note as a read-only preview. */
export function EditorsPage() {
  const editor = useRef<RichTextEditorHandle>(null);
  const [note, setNote] = useState<NuvrelNote>(() => ({
    ...EMPTY_NOTE(),
    layout: createNoteLayout(CARD_WIDTH, CARD_HEIGHT),
  }));
  const [extras, setExtras] = useState<Extras>({ mediaStates: {} });
  const [formatting, setFormatting] = useState({ ...DEFAULT_FORMATTING_STATE });
  const latest = useRef(note);
  latest.current = note;

  window.editors ??= {
    get editor() {
      return editor.current!;
    },
    note: () => latest.current,
    changes: [],
    files: [],
    receive: (change) => flushSync(() => setNote((current) => ({ ...current, ...change }))),
    show: (change) => flushSync(() => setExtras((current) => ({ ...current, ...change }))),
  };

  const insertFiles = async (files: File[], selection: TextSelection) => {
    window.editors.files.push({ names: files.map((file) => file.name), selection });
    for (const file of files) {
      const { attachment, state } = await loadFile(file);
      const id = createId(attachment.kind);
      setExtras((current) => ({ ...current, mediaStates: { ...current.mediaStates, [id]: state } }));
      editor.current?.insertAttachment({ ...attachment, id, assetId: id });
    }
  };

  const [scrollTop, setScrollTop] = useState(0);
  const [drawingHeight, setDrawingHeight] = useState(0);
  const drawing = useDrawingLayer({
    drawings: note.drawings,
    layout: note.layout!,
    onChange: (change) => setNote((current) => ({ ...current, drawings: change(current.drawings) })),
    overrides: { getContentOffsetY: () => scrollTop, onContentHeightChange: setDrawingHeight },
  });
  const typography = noteTypography(CARD_WIDTH);
  const isDefault = (note.color ?? "default") === "default";
  const paper: CSSProperties & Record<`--${string}`, string> = {
    "--content-offset": `${scrollTop}px`,
    background: NOTE_COLORS[note.color ?? "default"],
    color: isDefault ? "#FFFFFF" : "#09090B",
  };
  return (
    <main className={styles.page}>
      <section className={styles.card} style={paper}>
        <RichTextEditor
          ref={editor}
          text={note.text}
          richText={note.richText}
          attachments={note.attachments}
          {...extras}
          editable={!drawing.toolbar}
          contentMinHeight={drawingHeight}
          onScroll={setScrollTop}
          className={styles.text}
          style={typography}
          onChange={(text, richText, attachments, selection, previousSelection) => {
            window.editors.changes.push({ text, selection, previousSelection });
            setNote((current) => ({ ...current, text, richText, attachments: attachments as Attachment[] }));
          }}
          onToolbarStateChange={setFormatting}
          onFilesInsert={(files, selection) => void insertFiles(files, selection)}
        />
        {drawing.canvas}
        <NoteTools note={note} onChange={(change) => setNote((current) => ({ ...current, ...change }))} />
      </section>
      <section className={styles.card} style={paper}>
        <RichTextPreview
          text={note.text}
          richText={note.richText}
          attachments={note.attachments}
          mediaStates={extras.mediaStates}
          surfaceWidth={CARD_WIDTH}
          className={styles.text}
          style={typography}
        />
      </section>
      <footer className={styles.tools}>
        <RichTextToolbar
          state={formatting}
          visible
          onClose={() => editor.current?.resetFormatting()}
          onToggleBullet={() => editor.current?.toggleBullet()}
          onToggleNumbered={() => editor.current?.toggleNumbered()}
          onToggleBold={() => editor.current?.toggleMark("bold")}
          onToggleItalic={() => editor.current?.toggleMark("italic")}
          onToggleUnderline={() => editor.current?.toggleMark("underline")}
          onToggleStrike={() => editor.current?.toggleMark("strike")}
          onAlignChange={(alignment) => editor.current?.setAlignment(alignment)}
          onScaleChange={(scale) => editor.current?.setScale(scale, false)}
          onScaleCommit={() => editor.current?.focus()}
          onColorChange={(color) => editor.current?.setColor(color)}
        />
      </footer>
      <footer className={styles.tray}>
        <IconButton
          label="Add media"
          onMouseDown={(event) => event.preventDefault()}
          onClick={async () => insertFiles([await samplePicture()], editor.current!.getSelection())}
        >
          <AttachmentIcon />
        </IconButton>
        <IconButton label="Draw on pin" onClick={drawing.startDrawing}>
          <PencilIcon />
        </IconButton>
      </footer>
      <footer className={styles.tray}>{drawing.toolbar}</footer>
    </main>
  );
}

interface NoteToolsProps {
  note: NuvrelNote;
  onChange: (change: Partial<NuvrelNote>) => void;
}

/** The pills on the paper: clearing and its countdown at the left, colour and saving at the right. */
function NoteTools({ note, onChange }: NoteToolsProps) {
  const [isPaletteOpen, setPaletteOpen] = useState(false);
  const [timer, setTimer] = useState<{ seconds: number; deadline: number | null }>({
    seconds: 0,
    deadline: null,
  });
  if (isPaletteOpen)
    return (
      <div className={styles.palette}>
        <PinColorPicker
          value={note.color ?? "default"}
          onChange={(color) => onChange({ color })}
          onClose={() => setPaletteOpen(false)}
          onPin={() => setPaletteOpen(false)}
        />
      </div>
    );
  return (
    <>
      <div className={`${styles.pill} ${styles.left}`}>
        {timer.seconds !== 0 && <AutoClearOutline {...timer} />}
        <IconButton
          label="Clear current pin"
          className={styles.tool}
          onClick={() => onChange({ text: "", attachments: [], richText: undefined })}
        >
          <ClearIcon color="#FFFFFF" />
        </IconButton>
        <AutoClearButton
          {...timer}
          onChange={(seconds) =>
            setTimer({ seconds, deadline: seconds === 0 ? null : Date.now() + 5000 + seconds * 1000 })
          }
        />
      </div>
      <div className={`${styles.pill} ${styles.right}`}>
        <IconButton label="Choose pin colour" className={styles.tool} onClick={() => setPaletteOpen(true)}>
          <i className={styles.dot} style={{ background: NOTE_COLORS[note.color ?? "default"] }} />
        </IconButton>
        <IconButton label="Save pin" className={styles.tool}>
          <PinIcon />
        </IconButton>
      </div>
    </>
  );
}
