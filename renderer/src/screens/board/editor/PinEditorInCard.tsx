/*
 * Connects one open pin's note editor to the board. What the user does in the editor comes out
 * through callbacks, and those that change or remove a pin hand it to the board's pin actions.
 * When the editor goes away, media that is still being kept is finished first, and only then is
 * the pin left.
 */
import type { NuvrelNote } from "@vantorel/protocol";
import { useEffect } from "react";
import { windowMedia } from "../../../media/index.js";
import { useBoardScreen, useBoardZoom } from "../BoardContext.js";
import { recordPinContentHeight } from "../geometry/cardSize.js";
import {
  changeClosedPin,
  deletePins,
  duplicatePins,
  leaveNewPin,
  movePinInZOrder,
  writeInPin,
} from "../state/pinActions.js";
import { readNoteHistory } from "../state/undoSteps.js";
import { PinNoteEditor } from "./PinNoteEditor.js";

/** The open pin's editor, at work on the board. */
export function PinEditorInCard({ pin, width, height }: { pin: NuvrelNote; width: number; height: number }) {
  const { board, code, mediaAuth, spellCheck } = useBoardScreen();
  const zoom = useBoardZoom();
  // The cleanup below is made once, so it uses the id from the first render even when the pin has
  // been renamed since.
  const { id } = pin;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when it closes, whatever the pin is called by then
  useEffect(() => () => void windowMedia.finishKeeping().then(() => leaveNewPin(board, id)), []);
  // A different `key` would mount a fresh editor and lose its mode, popup and chosen tool.
  return (
    <PinNoteEditor
      key={board.keyOf(id)}
      code={code}
      mediaAuth={mediaAuth}
      spellCheck={spellCheck}
      note={pin}
      groupId={board.host.groupId}
      keptText={board.host.keptTexts?.get(id)}
      renamedNotes={board.renamedNotes}
      width={width}
      height={height}
      zoom={zoom}
      initialPlace={board.getState().initialPlace}
      onInitialPlaceConsumed={() => board.change({ initialPlace: null })}
      onChange={(note, previous, continuation) => writeInPin(board, note, previous, continuation)}
      readHistory={() => readNoteHistory(board.history, id)}
      deletedNotes={board.host}
      changeNote={(noteId, change) => changeClosedPin(board, noteId, change)}
      onDelete={() => deletePins(board, [id])}
      onDuplicate={() => duplicatePins(board, [id])}
      onBringToFront={() => movePinInZOrder(board, id, "front")}
      onSendToBack={() => movePinInZOrder(board, id, "back")}
      onContentHeightChange={(needed) => {
        // Read at the moment of the report, not during render, so the new height is added to the
        // latest sizes.
        const { sizes } = board.getState();
        board.change({ sizes: recordPinContentHeight(sizes, board.document.pins, id, needed) });
      }}
    />
  );
}
