/*
 * Joins the parts of the live note's screen: header, paper, tools, tray and dialogs. The document
 * comes in through the props and goes back as change functions through onDocumentChange, while the
 * overlay, the error and the toolbar's mode are held here or in hooks. useLiveNote ties the text
 * editor, the canvas and the attachments to the active note, and most handlers work through what
 * it returns. Handlers that open something first put away what would compete with it, and many
 * stop the reports of editing too.
 */
import { getAutoClearSeconds, hasNuvrelNoteContent, MAX_SYNC_PINS } from "@vantorel/protocol";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useEscape } from "../../controls/useEscape.js";
import { followWindowStorage } from "../../storage/keptStorage.js";
import { FORMATTING_CONTEXT_RESET_KEY } from "../../storage/storageKeys.js";
import { isCopyableNoteFromOtherClient } from "../content/copyableContent.js";
import { setColor } from "../content/noteChanges.js";
import { takeResetError } from "../settings/resetError.js";
import { useToolPopup } from "../tools/useToolPopup.js";
import { usePinFlight } from "./flight/usePinFlight.js";
import { LiveHeader } from "./LiveHeader.js";
import { LivePinDialogs, type Overlay } from "./LivePinDialogs.js";
import styles from "./LivePinEditor.module.css";
import type { LivePinEditorProps } from "./LivePinEditorProps.js";
import { NotePaper } from "./NotePaper.js";
import { deleteSavedPin, returnToLivePin } from "./note/boardPins.js";
import * as changes from "./note/colourAndTimer.js";
import { ClearedNote } from "./noteTools/ClearedNote.js";
import { NoteTools } from "./noteTools/NoteTools.js";
import { openPinBoard } from "./openPinBoard.js";
import { PinActions } from "./PinActions.js";
import { SavedPinHeader } from "./savedPin/SavedPinHeader.js";
import { savePin } from "./savePin.js";
import { LiveTray } from "./toolbar/LiveTray.js";
import { useToolbarModes } from "./toolbar/useToolbarModes.js";
import { useAutoDelete } from "./useAutoDelete.js";
import { useLeftNote } from "./useLeftNote.js";
import { useLiveNote } from "./useLiveNote.js";
import { useNextNote } from "./useNextNote.js";
import { useSettings } from "./useSettings.js";
import { useStrayKeys } from "./useStrayKeys.js";
import { useUndoKeys } from "./useUndoKeys.js";

const FULL_BOARD = "The pin board is full. Delete a pin there, then try again.";

/** The main window's screen: the live note with everything that can be done to it. */
export function LivePinEditor(props: LivePinEditorProps) {
  const { document, devices, onDocumentChange: setDocument } = props;
  const note = document.active;
  // The active note is either the live one or a pin from the board. An id that is neither, as
  // after the pin has gone from the board, counts as not saved.
  const isSavedPin = note.id !== document.live.id && document.pins.some(({ id }) => id === note.id);
  const hasContent = hasNuvrelNoteContent(note);
  // Line breaks bring up the note's tools even when there is no content.
  const hasLines = note.text.includes("\n");
  const color = note.color ?? document.defaultColor;
  const autoClearSeconds = getAutoClearSeconds(document);

  const [overlay, setOverlay] = useState<Overlay | null>(null);
  const closeOverlay = () => setOverlay(null);
  // The palette belongs to tools that need something on the note. Setting state while rendering is
  // fine here because the next pass finds the overlay null and doesn't come by again.
  if (overlay === "palette" && !hasContent) closeOverlay();
  // Passed as a function, not called, so that the error is taken for the first state and not on
  // every render.
  const [error, setError] = useState(takeResetError);
  const popup = useToolPopup();

  // These callbacks use paper, editor and reports, which are declared further down. They must run
  // only after this render has got there; called during useToolbarModes itself they would throw.
  const modes = useToolbarModes({
    // Pins the paper to its present height in pixels, so that it doesn't flex with the space
    // around it. A paper 412 pixels high gets "412px" until release empties both styles and the
    // style sheet rules again.
    hold() {
      const { style, offsetHeight } = paper.current!;
      Object.assign(style, { height: `${offsetHeight}px`, flex: "none" });
    },
    release: () => Object.assign(paper.current?.style ?? {}, { height: "", flex: "" }),
    // Called with true on entering and false on leaving, so the automatic clearing is told of
    // both.
    onDrawingChange(isNowDrawing) {
      setDocument(changes.suspendAutoClear(isNowDrawing));
      reports.stop();
    },
    focusEditor: () => editor.current?.focus(),
  });
  const { mode } = modes.state;
  const isDrawing = mode === "drawing";

  // The tool is passed only in drawing mode; null means that the note is being written.
  const open = useLiveNote(props, isDrawing ? modes.state.tool : null, setError, closeOverlay);
  const { editor, paper, content, editing, reports } = open;
  const boardButton = useRef<HTMLButtonElement>(null);
  const settings = useSettings(() => editor.current?.focus());
  useAutoDelete({
    document,
    presentationDeadline: props.autoClearPresentationDeadline,
    isDrawing,
    onAutoDelete: props.onAutoDelete,
  });

  // A window that was killed while somebody drew in it never said that he had finished.
  const resumeAutoClear = useEffectEvent(() => void setDocument(changes.resumeAutoClear));
  // Runs once, when the screen is mounted, not with each change of the document.
  useEffect(() => resumeAutoClear(), []);

  const showFlight = usePinFlight(boardButton);
  // A pin that is already on the board is left as it is. When saving succeeds, the reports for
  // this note end; when it fails, only a full board gives a message, and other refusals stay
  // silent.
  const save = (button: Element) => {
    closeOverlay();
    if (isSavedPin) return;
    if (savePin(button, open.layout, setDocument, showFlight)) reports.stop(note.id);
    else if (document.pins.length >= MAX_SYNC_PINS) setError(FULL_BOARD);
  };

  useUndoKeys(!settings.isVisible, open.undo, open.redo);
  // Unlike the undo keys, stray keys are also ignored under an overlay. The palette is the
  // exception, as one can go on writing beside it.
  useStrayKeys(!settings.isVisible && (overlay === null || overlay === "palette"), open.tool, () => {
    if (isDrawing) modes.exitDrawingMode();
    else editor.current?.focus();
  });

  // On the live note the colour is kept by a change of its own before the palette closes. A saved
  // pin skips that step.
  const closeColourPalette = () => {
    if (!isSavedPin) setDocument(changes.keepColor);
    closeOverlay();
  };
  const putToolsAway = () => {
    if (mode === "formatting") modes.exitTextFormattingMode();
    content.selectAttachment(null);
  };
  // The tools go first, so that no formatting mode or selected attachment is left under the
  // overlay. The list of devices also ends the reports of editing.
  const openOverlay = (next: Overlay) => {
    putToolsAway();
    setOverlay(next);
    if (next === "devices") reports.stop();
  };
  const openDevices = props.renderDevices && (() => openOverlay("devices"));
  const setAutoDeleteSeconds = (seconds: number) => setDocument(changes.setAutoDeleteSeconds(seconds));
  const clearShownPin = () => editing.clear();

  // Runs from what lies on top down to the modes of the toolbar. An open palette matches two
  // entries, its own and the one for overlays in general; its own stands first because only that
  // one keeps the colour.
  useEscape([
    { isOpen: error !== null, close: () => setError(null) },
    { isOpen: overlay === "palette", close: closeColourPalette },
    { isOpen: overlay !== null, close: closeOverlay },
    { isOpen: settings.isVisible, close: settings.close },
    {
      isOpen: popup.isOpen,
      // The caret goes back into the text, except while drawing, when the text isn't being edited.
      close() {
        popup.close();
        if (!isDrawing) editor.current?.focus();
      },
    },
    { isOpen: content.selectedAttachmentId !== null, close: () => content.selectAttachment(null) },
    { isOpen: open.isDrawingSelected, close: open.dropDrawings },
    { isOpen: isDrawing, close: modes.exitDrawingMode },
    { isOpen: mode === "formatting", close: modes.exitTextFormattingMode },
  ]);

  // An effect event, because the listener below is set up once and would otherwise go on seeing
  // the mode of the first render.
  const resetFormatting = useEffectEvent(() => {
    if (mode === "formatting") modes.resetFormattingContext();
    editor.current?.resetFormatting();
  });
  useEffect(
    () => followWindowStorage((key) => key === FORMATTING_CONTEXT_RESET_KEY && resetFormatting()),
    [],
  );

  // Another note begins plain, with the caret in it. The last one may be on the board, also when others have saved it.
  const goBack = useLeftNote(props.left, open, props.renamedNotes, props.group.groupId);
  // Looks for the note that was open before: by the former id or, without one, by what the last
  // screen left behind. Ids can change in between, so with "a" renamed to "b" the pin "b" is the
  // one found.
  useNextNote(note.id, props.renamedNotes, (formerId) => {
    const lastId = formerId || (props.left.current?.noteId ?? "");
    const saved = document.pins.find(({ id }) => id === (props.renamedNotes?.get(lastId) ?? lastId));
    // The pin flies from the paper to the board's button, which exists only while the live note's
    // header is shown.
    if (saved && !isSavedPin) {
      showFlight(saved, paper.current!.getBoundingClientRect());
      // Whoever has added a device may still be looking at that one.
      if (formerId === "") props.onLeftNoteSaved();
    }
    // Going back to where the user was wins over starting plain: the formatting, scroll position
    // and caret below are then left alone.
    if (goBack()) return;
    resetFormatting();
    editor.current?.setScrollTop(0);
    // Taking the focus would disturb drawing or an open overlay.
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
              if (!props.deletedNotes.archiveDeletedNotes([note])) return;
              // The id is looked up when the change is applied, as the note may have been renamed
              // since this render.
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
              // The settings cover the screen and make it inert, so tools, overlay and reports are
              // ended before they open.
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
          isLeavingDrawing={modes.state.isLeavingDrawing}
          text={{
            spellCheck: props.preferences.spellCheck,
            ariaLabel: isSavedPin ? "Edit pin" : "Live pin",
            onFilesInsert(files, selection) {
              // Inserting goes on by itself; the editor doesn't wait for it.
              closeOverlay();
              void content.insertAttachmentFiles(files, selection);
            },
          }}
          onCanvasTouch={() => popup.isOpen && popup.close()}
        >
          {(hasContent || hasLines) && !isDrawing && (
            <NoteTools
              hasContent={hasContent}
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
          {!isSavedPin && <ClearedNote live={document.live} history={props.deletedNotes.autoDeletedNotes} />}
          {content.layer}
        </NotePaper>
        <LiveTray open={open} modes={modes} popup={popup.props}>
          <PinActions
            content={content}
            isCopyable={!editing.isWrittenHere(note) && isCopyableNoteFromOtherClient(note, props.clientId)}
            onFormat={() => {
              closeOverlay();
              modes.enterTextFormattingMode();
            }}
            onUndo={open.undo}
            onDraw={() => {
              // Closes the palette or another overlay first, since entering a mode doesn't do so.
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
