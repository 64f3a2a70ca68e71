import {
  createNoteLayout,
  getAutoClearSeconds,
  hasNuvrelNoteContent,
  MAX_SYNC_PINS,
  type TextSelection,
} from "@vantorel/protocol";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useElementSize } from "../../controls/useElementSize.js";
import { useEscape } from "../../controls/useEscape.js";
import {
  DEFAULT_FORMATTING_STATE,
  type FormattingState,
  type RichTextEditorHandle,
} from "../../editors/index.js";
import { followWindowStorage } from "../../storage/keptStorage.js";
import { FORMATTING_CONTEXT_RESET_KEY } from "../../storage/storageKeys.js";
import { CHANGE_TOO_LARGE } from "../../sync/session/desktopSyncSession.js";
import { isCopyableNoteFromOtherClient } from "../content/copyableContent.js";
import { clearDrawings, clearNote, setDrawings, setImageWidth, setText } from "../content/noteChanges.js";
import { usePinContent } from "../content/usePinContent.js";
import { useRefusals } from "../content/useRefusals.js";
import { FIRST_DRAWING_SETTINGS } from "../tools/drawingSettings.js";
import { LiveHeader } from "./LiveHeader.js";
import { LivePinDialogs, type Overlay } from "./LivePinDialogs.js";
import styles from "./LivePinEditor.module.css";
import type { LivePinEditorProps } from "./LivePinEditorProps.js";
import { NotePaper } from "./NotePaper.js";
import { deleteSavedPin, returnToLivePin } from "./note/boardPins.js";
import * as changes from "./note/colourAndTimer.js";
import { NoteTools } from "./noteTools/NoteTools.js";
import { openPinBoard } from "./openPinBoard.js";
import { PinActions } from "./PinActions.js";
import { SavedPinHeader } from "./savedPin/SavedPinHeader.js";
import { LiveTray } from "./toolbar/LiveTray.js";
import { useToolbarModes } from "./toolbar/useToolbarModes.js";
import { useAutoDelete } from "./useAutoDelete.js";
import { useEditingReports } from "./useEditingReports.js";
import { useNextNote } from "./useNextNote.js";
import { useNoteEditing } from "./useNoteEditing.js";
import { endUploads, useNoteMedia } from "./useNoteMedia.js";
import { useRemoteCaret } from "./useRemoteCaret.js";
import { useSavePin } from "./useSavePin.js";
import { useSettings } from "./useSettings.js";
import { useStrayLetters } from "./useStrayLetters.js";
import { useUndoKeys } from "./useUndoKeys.js";
import { useWaitingCaret } from "./useWaitingCaret.js";

/** Pixels of the note before it is laid out. */
const FIRST_SIZE = { width: 420, height: 354 };

const FULL_BOARD = "The pin board is full. Delete a pin there, then try again.";

/** The main window's screen: the live note with everything that can be done to it. */
export function LivePinEditor(props: LivePinEditorProps) {
  const { code, clientId, deviceId, document, devices } = props;
  const note = document.active;
  const isSavedPin = note.id !== document.live.id && document.pins.some(({ id }) => id === note.id);
  const hasContent = hasNuvrelNoteContent(note);
  const color = note.color ?? document.defaultColor;
  const autoClearSeconds = getAutoClearSeconds(document);

  const editor = useRef<RichTextEditorHandle>(null);
  const paper = useRef<HTMLElement>(null);
  const boardButton = useRef<HTMLButtonElement>(null);
  const size = useElementSize(paper) ?? FIRST_SIZE;
  const layout = note.layout ?? createNoteLayout(size.width, size.height);

  const [overlay, setOverlay] = useState<Overlay | null>(null);
  const closeOverlay = () => setOverlay(null);
  if (overlay === "palette" && !hasContent) closeOverlay();
  const [error, setError] = useState<string | null>(null);
  const [refusals, dropRefused] = useRefusals(editor);
  const settings = useSettings(() => editor.current?.focus());
  const [formatting, setFormatting] = useState<FormattingState>(DEFAULT_FORMATTING_STATE);
  const [drawing, setDrawing] = useState(FIRST_DRAWING_SETTINGS);
  const [isDrawingSelected, setDrawingSelected] = useState(false);
  const [deselectSignal, setDeselectSignal] = useState(0);
  const [popup, setPopup] = useState({ isOpen: false, closeSignal: 0 });
  const closePopup = () => setPopup(({ closeSignal }) => ({ isOpen: false, closeSignal: closeSignal + 1 }));

  const remoteCaret = useRemoteCaret(devices, note);
  const reports = useEditingReports(props.onEditingChange);
  const keptText = props.keptTexts?.get(note.id)?.runs;
  const endWaiting = useWaitingCaret(editor, note, keptText);
  const modes = useToolbarModes({
    hold() {
      const { style, offsetHeight } = paper.current!;
      Object.assign(style, { height: `${offsetHeight}px`, flex: "none" });
    },
    release: () => Object.assign(paper.current?.style ?? {}, { height: "", flex: "" }),
    onDrawingChange(isNowDrawing) {
      editing.setDocument(changes.suspendAutoClear(isNowDrawing));
      reports.stop();
    },
    focusEditor: () => editor.current?.focus(),
  });
  const { mode } = modes.state;
  const isDrawing = mode === "drawing";

  const editing = useNoteEditing(document, props.renamedNotes, props.keptTexts, {
    clientId,
    isDrawing,
    layout,
    setDocument: props.onDocumentChange,
    showTextLimit: () => editor.current?.showTextLimit(),
    showRefusal() {
      setError(CHANGE_TOO_LARGE);
      dropRefused();
    },
  });
  const access = { clientId, assetToken: props.assetToken };
  const mediaStates = useNoteMedia({ code, access, deviceId, devices, document, editing });
  const content = usePinContent({
    kind: "livePin",
    code,
    access,
    note,
    editor,
    paper,
    isHidden: isDrawing || isDrawingSelected,
    uploadingDeviceId: deviceId,
    changeNote(formerId, change) {
      const noteId = props.renamedNotes?.get(formerId) ?? formerId;
      if (!editing.changeNote(noteId, change)) props.onChangeDeletedNote(noteId, change);
    },
    onUploadEnd: (attachment) =>
      editing.setDocument((current) => endUploads(current, deviceId, [attachment])),
    onResize: (id, width) => editing.applyNoteChange(note.id, setImageWidth(id, width), { kind: "editing" }),
    showError: setError,
  });
  useAutoDelete({
    document,
    presentationDeadline: props.autoClearPresentationDeadline,
    isDrawing,
    onAutoDelete: props.onAutoDelete,
  });

  // A window that was killed while somebody drew in it never said that he had finished.
  useEffect(() => void editing.setDocument(changes.resumeAutoClear), [editing]);

  const savePin = useSavePin(editing, layout, boardButton);
  const save = (button: Element) => {
    closeOverlay();
    if (isSavedPin) return;
    if (savePin(button)) reports.stop(note.id);
    else if (document.pins.length >= MAX_SYNC_PINS) setError(FULL_BOARD);
  };

  const goOnAt = (selection: TextSelection | null) => {
    // The note hasn't changed on the screen yet.
    const scrollTop = editor.current?.getScrollTop() ?? 0;
    if (selection && !isDrawing) requestAnimationFrame(() => editor.current?.goOnAt(selection, scrollTop));
  };
  const undo = () => {
    if (isDrawing) editing.undoDrawingChange();
    else goOnAt(editing.undoLastChange());
  };
  useUndoKeys(!settings.isVisible, undo, () => goOnAt(editing.redoLastChange()));
  const isNoteInReach = !settings.isVisible && !isDrawing && error === null;
  useStrayLetters(isNoteInReach && (overlay === null || overlay === "palette"), () =>
    editor.current?.focus(),
  );

  const closeColourPalette = () => {
    if (!isSavedPin) editing.setDocument(changes.keepColor);
    closeOverlay();
  };
  const putToolsAway = () => {
    if (mode === "formatting") modes.exitTextFormattingMode();
    content.selectAttachment(null);
  };
  const openOverlay = (next: Overlay) => {
    putToolsAway();
    setOverlay(next);
    if (next === "devices") reports.stop();
  };
  const openDevices = props.renderDevices && (() => openOverlay("devices"));
  const setAutoDeleteSeconds = (seconds: number) =>
    editing.setDocument(changes.setAutoDeleteSeconds(seconds));
  const clearShownPin = () => editing.applyNoteChange(note.id, clearNote, { kind: "editing" });
  const clearAllDrawings = () => editing.applyNoteChange(note.id, clearDrawings, { kind: "drawing" });

  useEscape([
    { isOpen: error !== null, close: () => setError(null) },
    { isOpen: overlay === "palette", close: closeColourPalette },
    { isOpen: overlay !== null, close: closeOverlay },
    { isOpen: settings.isVisible, close: settings.close },
    {
      isOpen: popup.isOpen,
      close() {
        closePopup();
        if (!isDrawing) editor.current?.focus();
      },
    },
    { isOpen: content.selectedAttachmentId !== null, close: () => content.selectAttachment(null) },
    { isOpen: isDrawingSelected, close: () => setDeselectSignal((signal) => signal + 1) },
    { isOpen: isDrawing, close: modes.exitDrawingMode },
    { isOpen: mode === "formatting", close: modes.exitTextFormattingMode },
  ]);

  const resetFormatting = useEffectEvent(() => {
    if (mode === "formatting") modes.resetFormattingContext();
    editor.current?.resetFormatting();
  });
  useEffect(
    () => followWindowStorage((key) => key === FORMATTING_CONTEXT_RESET_KEY && resetFormatting()),
    [],
  );

  // Another note begins plain, with the caret in it.
  useNextNote(note.id, props.renamedNotes, () => {
    resetFormatting();
    editor.current?.setScrollTop(0);
    if (!isDrawing && overlay === null) editor.current?.focusAtEnd();
  });

  return (
    <>
      <main className={styles.screen} inert={settings.isVisible}>
        {isSavedPin ? (
          <SavedPinHeader
            note={note}
            isMenuOpen={overlay === "pinOptions"}
            onMenuChange={(isOpen) => setOverlay(isOpen ? "pinOptions" : null)}
            onReturnHome={() => editing.setDocument((current) => returnToLivePin(current))}
            onShowInfo={() => openOverlay("pinInfo")}
            onClear={clearShownPin}
            onDelete={() => {
              // What can't be kept in the history isn't deleted.
              if (!props.onArchiveDeletedNote(note)) return;
              editing.forget(note.id);
              editing.setDocument((current, renamed) =>
                deleteSavedPin(current, renamed.get(note.id) ?? note.id),
              );
            }}
          />
        ) : (
          <LiveHeader
            devices={devices}
            isConnecting={props.peerConnecting}
            isBehind={props.isBehind === true}
            boardButton={boardButton}
            onOpenPinBoard={openPinBoard}
            onOpenSettings={() => {
              putToolsAway();
              closeOverlay();
              reports.stop();
              settings.open();
            }}
            onOpenDevices={openDevices}
          />
        )}
        <NotePaper
          paper={paper}
          editor={editor}
          note={note}
          refusals={refusals}
          color={color}
          layout={layout}
          size={size}
          text={{
            keptText,
            mediaStates,
            spellCheck: props.preferences.spellCheck,
            ariaLabel: isSavedPin ? "Edit pin" : "Live pin",
            remoteSelection: remoteCaret.selection,
            onChange(text, richText, attachments, selectionAfter, selectionBefore) {
              endWaiting();
              reports.writing(selectionAfter, note.id);
              remoteCaret.noteOwnText(text);
              editing.applyNoteChange(note.id, changes.settleColor(setText(text, richText, attachments)), {
                kind: "editing",
                selectionBefore,
                selectionAfter,
              });
            },
            onSelectionChange(selection, isCarried) {
              // Who only reads would seem to write behind everybody else.
              if (!isCarried && editor.current?.isFocused()) reports.caretMoved(selection, note.id);
            },
            onBlur: () => reports.stop(),
            onToolbarStateChange: setFormatting,
            onAttachmentActivate(id) {
              closeOverlay();
              content.selectAttachment(id);
            },
            onAttachmentDragChange: content.setAttachmentDragging,
            onFilesInsert(files, selection) {
              closeOverlay();
              void content.insertAttachmentFiles(files, selection);
            },
          }}
          drawing={{
            isDrawing,
            isLeaving: modes.state.isLeavingDrawing,
            hasSelection: isDrawingSelected,
            tool: modes.state.tool,
            settings: drawing,
            deselectSignal,
            onSelectionChange: setDrawingSelected,
            onBeginChange: () => editing.beginDrawingChange(),
            onChange(drawings, previous) {
              reports.writing();
              editing.applyNoteChange(
                note.id,
                changes.settleColor(setDrawings(drawings, previous)),
                "continued",
              );
            },
            onTouch: () => popup.isOpen && closePopup(),
          }}
        >
          {hasContent && !isDrawing && (
            <NoteTools
              color={color}
              isSavedPin={isSavedPin}
              isPaletteOpen={overlay === "palette"}
              autoClearSeconds={autoClearSeconds}
              autoClearDeadline={props.autoClearPresentationDeadline}
              onOpenPalette={() => openOverlay("palette")}
              onClosePalette={closeColourPalette}
              onColorChange={(next) =>
                editing.applyNoteChange(note.id, changes.setShownPinColour(next), { kind: "editing" })
              }
              onSave={save}
              onClear={clearShownPin}
              onAutoClearChange={setAutoDeleteSeconds}
            />
          )}
          {content.layer}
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
          onClearDrawings={clearAllDrawings}
        >
          <PinActions
            content={content}
            isCopyable={isCopyableNoteFromOtherClient(note, clientId)}
            onFormat={() => {
              closeOverlay();
              modes.enterTextFormattingMode();
            }}
            onUndo={undo}
            onDraw={() => {
              closeOverlay();
              modes.enterDrawingMode();
            }}
            onAddMedia={() => {
              closeOverlay();
              content.openMediaPicker();
            }}
          />
        </LiveTray>
      </main>
      <LivePinDialogs
        editor={props}
        overlay={overlay}
        settings={settings}
        error={error}
        autoClearSeconds={autoClearSeconds}
        onAutoClearChange={setAutoDeleteSeconds}
        onOverlayChange={setOverlay}
        onErrorRead={() => setError(null)}
      />
    </>
  );
}
