import {
  createNoteLayout,
  getAutoClearSeconds,
  hasNuvrelNoteContent,
  MAX_SYNC_PINS,
} from "@vantorel/protocol";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useElementSize } from "../../controls/useElementSize.js";
import { useEscape } from "../../controls/useEscape.js";
import { followWindowStorage } from "../../storage/keptStorage.js";
import { FORMATTING_CONTEXT_RESET_KEY } from "../../storage/storageKeys.js";
import { CHANGE_TOO_LARGE } from "../../sync/session/desktopSyncSession.js";
import { isCopyableNoteFromOtherClient } from "../content/copyableContent.js";
import { clearNote, setColor } from "../content/noteChanges.js";
import { useOpenNote } from "../note/useOpenNote.js";
import { LiveHeader } from "./LiveHeader.js";
import { LivePinDialogs, type Overlay } from "./LivePinDialogs.js";
import styles from "./LivePinEditor.module.css";
import type { LivePinEditorProps } from "./LivePinEditorProps.js";
import { NotePaper } from "./NotePaper.js";
import { deleteSavedPin, returnToLivePin } from "./note/boardPins.js";
import * as changes from "./note/colourAndTimer.js";
import { createDocumentEdits } from "./note/createDocumentEdits.js";
import { NoteTools } from "./noteTools/NoteTools.js";
import { openPinBoard } from "./openPinBoard.js";
import { PinActions } from "./PinActions.js";
import { SavedPinHeader } from "./savedPin/SavedPinHeader.js";
import { LiveTray } from "./toolbar/LiveTray.js";
import { useToolbarModes } from "./toolbar/useToolbarModes.js";
import { useAutoDelete } from "./useAutoDelete.js";
import { useEditingReports } from "./useEditingReports.js";
import { useNextNote } from "./useNextNote.js";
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
  const { code, clientId, deviceId, document, devices, renamedNotes, onDocumentChange: setDocument } = props;
  const note = document.active;
  const isSavedPin = note.id !== document.live.id && document.pins.some(({ id }) => id === note.id);
  const hasContent = hasNuvrelNoteContent(note);
  const color = note.color ?? document.defaultColor;
  const autoClearSeconds = getAutoClearSeconds(document);

  const [overlay, setOverlay] = useState<Overlay | null>(null);
  const closeOverlay = () => setOverlay(null);
  if (overlay === "palette" && !hasContent) closeOverlay();
  const [error, setError] = useState<string | null>(null);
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
      setDocument(changes.suspendAutoClear(isNowDrawing));
      reports.stop();
    },
    focusEditor: () => editor.current?.focus(),
  });
  const { mode } = modes.state;
  const isDrawing = mode === "drawing";

  const edits = createDocumentEdits(setDocument, () => setError(CHANGE_TOO_LARGE));
  const access = { clientId, assetToken: props.assetToken };
  const keptText = props.keptTexts?.get(note.id)?.runs;
  const open = useOpenNote({
    note,
    keptText,
    renamedNotes,
    tool: isDrawing ? modes.state.tool : null,
    undoes: isDrawing ? "drawing" : undefined,
    write: (next, previous) => edits.write(next, previous, { clientId, isSuspended: isDrawing, layout }),
    content: {
      kind: "livePin",
      code,
      access,
      uploadingDeviceId: deviceId,
      changeNote(formerId, change) {
        const noteId = renamedNotes?.get(formerId) ?? formerId;
        if (!edits.changeNote(noteId, change)) props.onChangeDeletedNote(noteId, change);
      },
      onUploadEnd: (attachment) => setDocument((current) => endUploads(current, deviceId, [attachment])),
      showError: setError,
    },
  });
  const { editor, paper, content, editing } = open;
  const size = useElementSize(paper) ?? FIRST_SIZE;
  const layout = note.layout ?? createNoteLayout(size.width, size.height);
  const boardButton = useRef<HTMLButtonElement>(null);
  const settings = useSettings(() => editor.current?.focus());
  const remoteCaret = useRemoteCaret(devices, note);
  const endWaiting = useWaitingCaret(editor, note, keptText);
  const mediaStates = useNoteMedia({ code, access, deviceId, devices, document, setDocument });
  useAutoDelete({
    document,
    presentationDeadline: props.autoClearPresentationDeadline,
    isDrawing,
    onAutoDelete: props.onAutoDelete,
  });

  // A window that was killed while somebody drew in it never said that he had finished.
  const resumeAutoClear = useEffectEvent(() => void setDocument(changes.resumeAutoClear));
  useEffect(() => resumeAutoClear(), []);

  const savePin = useSavePin(setDocument, layout, boardButton);
  const save = (button: Element) => {
    closeOverlay();
    if (isSavedPin) return;
    if (savePin(button)) reports.stop(note.id);
    else if (document.pins.length >= MAX_SYNC_PINS) setError(FULL_BOARD);
  };

  useUndoKeys(!settings.isVisible, open.undo, open.redo);
  const isNoteInReach = !settings.isVisible && !isDrawing && error === null;
  useStrayLetters(isNoteInReach && (overlay === null || overlay === "palette"), () =>
    editor.current?.focus(),
  );

  const closeColourPalette = () => {
    if (!isSavedPin) setDocument(changes.keepColor);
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
  const setAutoDeleteSeconds = (seconds: number) => setDocument(changes.setAutoDeleteSeconds(seconds));
  const clearShownPin = () => editing.change(clearNote);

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
    { isOpen: open.isDrawingSelected, close: open.dropDrawings },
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
            onReturnHome={() => setDocument((current) => returnToLivePin(current))}
            onShowInfo={() => openOverlay("pinInfo")}
            onClear={clearShownPin}
            onDelete={() => {
              // What can't be kept in the history isn't deleted.
              if (!props.onArchiveDeletedNote(note)) return;
              setDocument((current, renamed) => deleteSavedPin(current, renamed.get(note.id) ?? note.id));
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
          open={open}
          color={color}
          layout={layout}
          size={size}
          isLeavingDrawing={modes.state.isLeavingDrawing}
          text={{
            mediaStates,
            spellCheck: props.preferences.spellCheck,
            ariaLabel: isSavedPin ? "Edit pin" : "Live pin",
            remoteSelection: remoteCaret.selection,
            onChange(text, richText, attachments, selectionAfter, selectionBefore) {
              endWaiting();
              reports.writing(selectionAfter, note.id);
              remoteCaret.noteOwnText(text);
              open.text.onChange(text, richText, attachments, selectionAfter, selectionBefore);
            },
            onSelectionChange(selection, isCarried) {
              // Who only reads would seem to write behind everybody else.
              if (!isCarried && editor.current?.isFocused()) reports.caretMoved(selection, note.id);
            },
            onBlur: () => reports.stop(),
            onAttachmentActivate(id) {
              closeOverlay();
              open.text.onAttachmentActivate(id);
            },
            onFilesInsert(files, selection) {
              closeOverlay();
              void content.insertAttachmentFiles(files, selection);
            },
          }}
          canvas={{
            onChange(drawings, previous) {
              reports.writing();
              open.canvas.onChange(drawings, previous);
            },
            onCanvasTouch: () => popup.isOpen && closePopup(),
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
              onColorChange={(next) => editing.change(setColor(next))}
              onSave={save}
              onClear={clearShownPin}
              onAutoClearChange={setAutoDeleteSeconds}
            />
          )}
          {content.layer}
        </NotePaper>
        <LiveTray
          open={open}
          modes={modes}
          closePopupsSignal={popup.closeSignal}
          onPopupOpenChange={(isOpen) => setPopup((before) => ({ ...before, isOpen }))}
        >
          <PinActions
            content={content}
            isCopyable={isCopyableNoteFromOtherClient(note, clientId)}
            onFormat={() => {
              closeOverlay();
              modes.enterTextFormattingMode();
            }}
            onUndo={open.undo}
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
