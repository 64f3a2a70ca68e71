/*
 * Shows one note twice, in an editable card and in a preview, with both fed from the same state.
 * Edits, drawings, received changes and the tools on the paper all patch that state, and the next
 * render carries it to both cards. Files take a longer way: they are loaded in the page, their
 * media state is stored, and only then the editor is told to insert the attachment, which comes
 * back as an ordinary change. The controls on window are made once per mount and reach the current
 * note through a ref.
 */
import {
  createId,
  createNoteLayout,
  EMPTY_NOTE,
  NOTE_COLORS,
  NOTE_TEXT_METRICS,
  type NuvrelNote,
  type TextSelection,
} from "@vantorel/protocol";
import { useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import bars from "../../src/controls/bars.module.css";
import { IconButton, KEEPS_FOCUS } from "../../src/controls/IconButton.js";
import { AttachmentIcon, ClearIcon, PencilIcon, PinIcon } from "../../src/editors/icons/icons.js";
import {
  DEFAULT_FORMATTING_STATE,
  type FormattingState,
  type MediaStates,
  notePaper,
  noteTypography,
  RichTextEditor,
  type RichTextEditorHandle,
  RichTextPreview,
} from "../../src/editors/index.js";
import { AutoClearButton } from "../../src/screens/live/noteTools/AutoClearButton.js";
import { AutoClearOutline } from "../../src/screens/live/noteTools/AutoClearOutline.js";
import { PinColorPicker } from "../../src/screens/live/noteTools/PinColorPicker.js";
import { FormattingTools } from "../../src/screens/tools/FormattingTools.js";
import styles from "./EditorsPage.module.css";
import { loadFile, samplePicture } from "./localMedia.js";
import { useDrawingLayer } from "./useDrawingLayer.js";

/**
 * Inputs of the editor that are not part of the note. They are spread onto it before the resolved
 * media states, so the raw mediaStates from here never reach the editor directly.
 */
interface Extras {
  mediaStates: MediaStates;
  remoteSelection?: TextSelection | undefined;
  onSelectionChange?: (selection: TextSelection, isCarried: boolean) => void;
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
  /**
   * Patches the extras; a key that is left out keeps its value, but a given mediaStates replaces
   * the whole record, including the states of files inserted earlier.
   */
  show(change: Partial<Extras>): void;
}

declare global {
  interface Window {
    editors: EditorsPageControl;
  }
}

/**
 * One width serves the layout, the typography and the preview's surface, so that text is measured
 * alike in both cards.
 */
const CARD_WIDTH = 424;
const CARD_HEIGHT = 425;

/** A live note with its tools below it, and beside it the same note as a read-only preview. */
export function EditorsPage() {
  const editor = useRef<RichTextEditorHandle>(null);
  const [note, setNote] = useState<NuvrelNote>(() => ({
    ...EMPTY_NOTE(),
    layout: createNoteLayout(CARD_WIDTH, CARD_HEIGHT),
  }));
  // Patches whatever note is current when React applies the update, so two patches in one batch do
  // not undo each other.
  const change = (changed: Partial<NuvrelNote>) => setNote((current) => ({ ...current, ...changed }));
  const [extras, setExtras] = useState<Extras>({ mediaStates: {} });
  const [formatting, setFormatting] = useState<FormattingState>(DEFAULT_FORMATTING_STATE);
  const latest = useRef(note);
  // Written on each render because the note() control is created only once; closing over the note
  // itself would return the first one forever.
  latest.current = note;

  // Runs once per mount, which keeps the lists of changes and files growing instead of being
  // emptied by a render. As a layout effect it runs after the ref is attached, so the editor
  // handle is already there.
  useLayoutEffect(() => {
    window.editors = {
      editor: editor.current!,
      note: () => latest.current,
      changes: [],
      files: [],
      // Flushed, so the DOM shows the change by the time the call returns and a test can look at
      // it at once.
      receive: (received) => flushSync(() => setNote((current) => ({ ...current, ...received }))),
      show: (shown) => flushSync(() => setExtras((current) => ({ ...current, ...shown }))),
    };
  }, []);

  // Takes the files one after another, so they are inserted in the given order even when a later
  // one would load faster. The selection is only recorded for the tests and is not handed to the
  // insertion.
  const insertFiles = async (files: File[], selection: TextSelection) => {
    window.editors.files.push({ names: files.map((file) => file.name), selection });
    for (const file of files) {
      const { attachment, state } = await loadFile(file);
      const id = createId(attachment.kind);
      // Stored before the insertion, so the content can be found as soon as the attachment appears
      // in the note.
      setExtras((current) => ({ ...current, mediaStates: { ...current.mediaStates, [id]: state } }));
      // The id doubles as the asset id, which gives a copy with an id of its own a way back to the
      // state stored here.
      editor.current?.insertAttachment({ ...attachment, id, assetId: id });
    }
  };

  // A pasted copy shows the content of its original.
  const mediaStates = Object.fromEntries(
    note.attachments.flatMap(({ id, assetId = "" }) => {
      // With a state stored under "a", a copy with id "b" and assetId "a" misses on "b", finds "a"
      // and is listed under "b". An attachment without a state is left out of the result.
      const state = extras.mediaStates[id] ?? extras.mediaStates[assetId];
      return state ? [[id, state]] : [];
    }),
  );

  // Scrolling and height cross over: the editor reports its scroll position for the canvas to
  // follow, and the canvas reports the height of its content, which becomes the least height of
  // the editor's.
  const [scrollTop, setScrollTop] = useState(0);
  const [drawingHeight, setDrawingHeight] = useState(0);
  // While this layer has its toolbar out, the editor is not editable and the toolbar takes the
  // place of the formatting tools.
  const drawing = useDrawingLayer({
    drawings: note.drawings,
    layout: note.layout!,
    // Applies the change to the drawings of the current note, so one that was received in the
    // meantime is taken into account.
    onChange: (draw) => setNote((current) => ({ ...current, drawings: draw(current.drawings) })),
    overrides: { getContentOffsetY: () => scrollTop, onContentHeightChange: setDrawingHeight },
  });
  const typography = noteTypography(CARD_WIDTH, NOTE_TEXT_METRICS.protectedBottom);
  const paper = notePaper(note.color);
  return (
    <main className={styles.page}>
      <section className={styles.card} style={paper}>
        <RichTextEditor
          ref={editor}
          text={note.text}
          richText={note.richText}
          attachments={note.attachments}
          {...extras}
          mediaStates={mediaStates}
          editable={!drawing.toolbar}
          contentMinHeight={drawingHeight}
          onScroll={setScrollTop}
          className={styles.text}
          style={typography}
          onChange={(text, richText, attachments, selection, previousSelection) => {
            window.editors.changes.push({ text, selection, previousSelection });
            change({ text, richText, attachments });
          }}
          onToolbarStateChange={setFormatting}
          onFilesInsert={(files, selection) => void insertFiles(files, selection)}
        />
        {drawing.canvas}
        <NoteTools note={note} onChange={change} />
      </section>
      <footer className={`${bars.tray} ${styles.tools}`}>
        {drawing.toolbar ?? (
          <FormattingTools
            editor={editor}
            state={formatting}
            visible
            onClose={() => editor.current?.resetFormatting()}
          />
        )}
      </footer>
      <footer className={`${bars.tray} ${styles.actions}`}>
        <IconButton
          label="Add media"
          {...KEEPS_FOCUS}
          onClick={async () => insertFiles([await samplePicture()], editor.current!.getSelection())}
        >
          <AttachmentIcon />
        </IconButton>
        <IconButton label="Draw on pin" onClick={drawing.startDrawing}>
          <PencilIcon />
        </IconButton>
      </footer>
      <section className={styles.card} style={paper}>
        <RichTextPreview
          text={note.text}
          richText={note.richText}
          attachments={note.attachments}
          mediaStates={mediaStates}
          surfaceWidth={CARD_WIDTH}
          className={styles.text}
          style={typography}
        />
      </section>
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
  // The deadline is a point in time in milliseconds, null when the timer is off. Choosing 30
  // seconds sets it 5000 + 30 × 1000 = 35000 ms from now; choosing 0 sets null and removes the
  // outline.
  const [timer, setTimer] = useState<{ seconds: number; deadline: number | null }>({
    seconds: 0,
    deadline: null,
  });
  // The palette replaces both pills. The timer is state of this component, which stays mounted
  // meanwhile, so a running countdown is still there when the pills return.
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
  // Clearing empties text, formatting and attachments only; drawings, colour and layout are not in
  // the patch and stay.
  return (
    <>
      <div className={`${bars.pill} ${styles.pill} ${styles.left}`}>
        {timer.seconds !== 0 && <AutoClearOutline {...timer} />}
        <IconButton
          label="Clear current pin"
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
      <div className={`${bars.pill} ${styles.pill} ${styles.right}`}>
        <IconButton label="Choose pin colour" onClick={() => setPaletteOpen(true)}>
          <i className={styles.dot} style={{ background: NOTE_COLORS[note.color ?? "default"] }} />
        </IconButton>
        <IconButton label="Save pin">
          <PinIcon />
        </IconButton>
      </div>
    </>
  );
}
