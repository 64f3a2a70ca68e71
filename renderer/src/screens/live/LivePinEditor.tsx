import {
  computeAutoClearDeadline,
  createNoteLayout,
  getAutoClearSeconds,
  hasNuvrelNoteContent,
  type LiveDocument,
  mergeListByIdThreeWay,
  normalizeAutoClearSeconds,
} from "@vantorel/protocol";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useElementSize } from "../../controls/useElementSize.js";
import {
  DEFAULT_FORMATTING_STATE,
  type FormattingState,
  type RichTextEditorHandle,
} from "../../editors/index.js";
import type { ConnectedDevice } from "../../sync/session/desktopSyncSession.js";
import { LiveHeader } from "./LiveHeader.js";
import styles from "./LivePinEditor.module.css";
import { NotePaper } from "./NotePaper.js";
import { NoteTools } from "./NoteTools.js";
import { PinActions } from "./PinActions.js";
import { FIRST_DRAWING_SETTINGS } from "./toolbar/drawingSettings.js";
import { LiveTray } from "./toolbar/LiveTray.js";
import { useToolbarModes } from "./toolbar/useToolbarModes.js";
import { useAutoDelete } from "./useAutoDelete.js";
import { type ReportEditing, useEditingReports } from "./useEditingReports.js";
import { useEscape } from "./useEscape.js";
import { useNoteEditing } from "./useNoteEditing.js";
import { useNoteMedia } from "./useNoteMedia.js";
import { useSavePin } from "./useSavePin.js";
import { useUndoKeys } from "./useUndoKeys.js";

export interface LivePinEditorProps {
  code: string;
  clientId: string;
  deviceId: string;
  assetToken: string | null;
  document: LiveDocument;
  /** When the note will be cleared, by this computer's clock. */
  autoClearPresentationDeadline: number | null;
  devices: readonly ConnectedDevice[];
  /** A device is on its way. */
  peerConnecting: boolean;
  /** Returns the document after the change; the same one when it was refused. */
  onDocumentChange: (change: (document: LiveDocument) => LiveDocument) => LiveDocument;
  onEditingChange: ReportEditing;
  onAutoDelete: (deadline: number) => void;
}

/** Pixels of the note before it is laid out. */
const FIRST_SIZE = { width: 420, height: 354 };

/** The main window's screen: the live note with everything that can be done to it. */
export function LivePinEditor(props: LivePinEditorProps) {
  const { document, clientId, devices } = props;
  const note = document.active;
  const hasContent = hasNuvrelNoteContent(note);

  const editor = useRef<RichTextEditorHandle>(null);
  const paper = useRef<HTMLElement>(null);
  const boardButton = useRef<HTMLButtonElement>(null);
  const size = useElementSize(paper) ?? FIRST_SIZE;
  const layout = note.layout ?? createNoteLayout(size.width, size.height);

  const [isPaletteOpen, setPaletteOpen] = useState(false);
  if (isPaletteOpen && !hasContent) setPaletteOpen(false);
  const [formatting, setFormatting] = useState<FormattingState>(DEFAULT_FORMATTING_STATE);
  const [drawing, setDrawing] = useState(FIRST_DRAWING_SETTINGS);
  const [isDrawingSelected, setDrawingSelected] = useState(false);
  const [deselectSignal, setDeselectSignal] = useState(0);
  const [popup, setPopup] = useState({ isOpen: false, closeSignal: 0 });
  const closePopup = () => setPopup(({ closeSignal }) => ({ isOpen: false, closeSignal: closeSignal + 1 }));

  const reports = useEditingReports(props.onEditingChange);
  const modes = useToolbarModes({
    hold() {
      const { style, offsetHeight } = paper.current!;
      Object.assign(style, { height: `${offsetHeight}px`, flex: "none" });
    },
    release: () => Object.assign(paper.current?.style ?? {}, { height: "", flex: "" }),
    onDrawingChange(isNowDrawing) {
      editing.setDocument((current) => {
        const deadline = computeAutoClearDeadline(getAutoClearSeconds(current), current.active);
        return { ...current, autoClearDeadline: isNowDrawing ? null : deadline };
      });
      reports.stop();
    },
    focusEditor: () => editor.current?.focus(),
  });
  const { mode } = modes.state;
  const isDrawing = mode === "drawing";

  const editing = useNoteEditing(document, {
    clientId,
    isDrawing,
    layout,
    setDocument: props.onDocumentChange,
    showTextLimit: () => editor.current?.showTextLimit(),
  });
  const access = { clientId, assetToken: props.assetToken };
  const mediaStates = useNoteMedia({
    code: props.code,
    access,
    deviceId: props.deviceId,
    document,
    editing,
  });
  useAutoDelete({
    document,
    presentationDeadline: props.autoClearPresentationDeadline,
    isDrawing,
    onAutoDelete: props.onAutoDelete,
  });

  const savePin = useSavePin(editing, layout, boardButton);
  const save = (button: Element) => {
    if (!savePin(button)) return;
    setPaletteOpen(false);
    reports.stop(note.id);
    editor.current?.focusAtEnd();
  };

  const undo = () => {
    const selection = editing.undo(isDrawing ? "drawing" : undefined);
    if (selection && !isDrawing) requestAnimationFrame(() => editor.current?.setSelection(selection, true));
  };
  const redo = () => {
    const selection = editing.redo();
    if (selection && !isDrawing) requestAnimationFrame(() => editor.current?.setSelection(selection, true));
  };
  useUndoKeys(true, undo, redo);

  const closePalette = () => {
    // What is written next gets the colour that was chosen for this note.
    editing.setDocument((current) => {
      const color = current.active.color ?? current.defaultColor;
      return color === current.defaultColor ? current : { ...current, defaultColor: color };
    });
    setPaletteOpen(false);
  };
  const deselect = () => setDeselectSignal((signal) => signal + 1);
  useEscape([
    { isOpen: isPaletteOpen, close: closePalette },
    { isOpen: popup.isOpen, close: closePopup },
    { isOpen: isDrawingSelected, close: deselect },
    { isOpen: isDrawing, close: modes.exitDrawing },
    { isOpen: mode === "formatting", close: modes.exitFormatting },
  ]);

  // Another note begins plain, with the caret in it.
  const beginNote = useEffectEvent(() => {
    if (mode === "formatting") modes.reset();
    editor.current?.resetFormatting();
    editor.current?.setScrollTop(0);
    if (!isDrawing) editor.current?.focusAtEnd();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another note counts.
  useEffect(() => beginNote(), [note.id]);

  return (
    <main className={styles.screen}>
      <LiveHeader
        devices={devices}
        isConnecting={props.peerConnecting}
        boardButton={boardButton}
        onOpenPinBoard={openPinBoard}
        onOpenSettings={() => {}}
        onOpenDevices={undefined}
      />
      <NotePaper
        paper={paper}
        editor={editor}
        note={note}
        color={note.color ?? document.defaultColor}
        layout={layout}
        size={size}
        text={{
          mediaStates,
          onChange(text, richText, attachments, selectionAfter, selectionBefore) {
            reports.writing(selectionAfter, note.id);
            const change = { kind: "editing", selectionBefore, selectionAfter } as const;
            editing.changeNote(
              note.id,
              ({ richText: _, ...current }, { defaultColor }) => ({
                ...current,
                text,
                ...(richText && { richText }),
                attachments,
                color: current.color ?? defaultColor,
              }),
              change,
            );
          },
          onSelectionChange(selection) {
            if (editor.current?.isFocused()) reports.writing(selection, note.id);
          },
          onToolbarStateChange: setFormatting,
          onBlur: () => reports.stop(),
          remoteSelection: devices.find(
            (device) => device.isLive && device.isEditing && device.activeNoteId === note.id,
          )?.selection,
        }}
        drawing={{
          isDrawing,
          hasSelection: isDrawingSelected,
          tool: modes.state.tool,
          settings: drawing,
          deselectSignal,
          onSelectionChange: setDrawingSelected,
          onBeginChange: () => editing.beginDrawing(),
          onChange(drawings, previous) {
            reports.writing();
            editing.changeNote(
              note.id,
              (current, { defaultColor }) => ({
                ...current,
                drawings:
                  current.drawings === previous
                    ? drawings
                    : mergeListByIdThreeWay(drawings, previous, current.drawings),
                color: current.color ?? defaultColor,
              }),
              "continued",
            );
          },
          onTouch: () => popup.isOpen && closePopup(),
        }}
      >
        {hasContent && !isDrawing && (
          <NoteTools
            color={note.color ?? document.defaultColor}
            isPaletteOpen={isPaletteOpen}
            autoClearSeconds={getAutoClearSeconds(document)}
            autoClearDeadline={props.autoClearPresentationDeadline}
            onOpenPalette={() => {
              if (mode === "formatting") modes.exitFormatting();
              setPaletteOpen(true);
            }}
            onClosePalette={closePalette}
            onColorChange={(color) =>
              editing.changeNote(note.id, (current) => ({ ...current, color }), { kind: "editing" })
            }
            onSave={save}
            onClear={() =>
              editing.changeNote(
                note.id,
                ({ richText: _, ...current }) => ({ ...current, text: "", attachments: [], drawings: [] }),
                { kind: "editing" },
              )
            }
            onAutoClearChange={(seconds) =>
              editing.setDocument((current) => ({
                ...current,
                autoClearSeconds: normalizeAutoClearSeconds(seconds),
                autoClearDeadline: computeAutoClearDeadline(seconds, current.active),
              }))
            }
          />
        )}
      </NotePaper>
      <LiveTray
        note={note}
        modes={modes}
        editor={editor}
        formatting={formatting}
        drawing={drawing}
        onDrawingSettingsChange={setDrawing}
        closePopupsSignal={popup.closeSignal}
        onPopupOpenChange={(isOpen) => setPopup((before) => ({ ...before, isOpen }))}
        canUndoDrawing={editing.canUndoDrawing(note)}
        onUndoDrawing={undo}
        onClearDrawings={() =>
          editing.changeNote(note.id, (current) => ({ ...current, drawings: [] }), { kind: "drawing" })
        }
      >
        <PinActions
          onFormat={() => {
            setPaletteOpen(false);
            modes.enterFormatting();
          }}
          onUndo={undo}
          onDraw={() => {
            setPaletteOpen(false);
            modes.enterDrawing();
          }}
        />
      </LiveTray>
    </main>
  );
}

/** The application has a window for the board; a plain browser gets a page. */
function openPinBoard(): void {
  if (globalThis.nuvrelPinBoard) {
    globalThis.nuvrelPinBoard
      .open()
      .catch((error) => console.error("Could not open the Vantorel Pin Board.", error));
    return;
  }
  const address = new URL(location.href);
  address.searchParams.set("view", "pinboard");
  window.open(address, "_blank", "noopener,noreferrer");
}
