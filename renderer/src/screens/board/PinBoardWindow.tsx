/*
 * Shows the pin board in a window of its own and joins it to the sync session. The room code comes
 * from the page's address, while spell check and the connection follow storage that the main
 * window changes. Session data and actions go down to PinBoard as props; on closing, the frame's
 * `finish` reaches back into the board through the `leaving` ref.
 */
import { isSixDigits } from "@vantorel/protocol";
import { useMemo, useRef, useState, useSyncExternalStore } from "react";
import { followWindowStorage, openWindowStorage } from "../../storage/keptStorage.js";
import { LOCAL_ONLY_VIEW_KEY } from "../../storage/storageKeys.js";
import { readStorageKey } from "../../storage/windowStorage.js";
import { useSyncSession } from "../../sync/session/useSyncSession.js";
import { DesktopWindowFrame } from "../frame/DesktopWindowFrame.js";
import { loadDesktopPreferences } from "../settings/preferences.js";
import { PinBoard } from "./PinBoard.js";

/** The user changes that in the other window. */
const readSpellCheck = (): boolean => loadDesktopPreferences(openWindowStorage()).spellCheck;

/** Without other devices, the main window has no connection, and the board goes by it. */
const readEnabled = (): boolean => readStorageKey(openWindowStorage(), LOCAL_ONLY_VIEW_KEY) !== "true";

/** The second window: the pin board of the room. */
export function PinBoardWindow() {
  const [roomCode] = useState(() => new URLSearchParams(location.search).get("code"));
  const spellCheck = useSyncExternalStore(followWindowStorage, readSpellCheck);
  const enabled = useSyncExternalStore(followWindowStorage, readEnabled);
  // Without a valid code the spread adds nothing, and the session gets no `roomCode` at all.
  const session = useSyncSession({ auxiliary: true, enabled, ...(isSixDigits(roomCode) && { roomCode }) });
  const { clientId, assetToken } = session;
  // Until the board has put its own function here, there is nothing to close and nothing more to
  // send.
  const leaving = useRef(() => false);
  const finish = async () => {
    await session.finishSending();
    // Closing the open pin may change the document after the first sending, for instance by a word
    // still being composed. Only then is a second round needed.
    if (leaving.current()) await session.finishSending();
  };
  // PinBoard compares this by identity; a new object in each render would renew its context each
  // time.
  const mediaAuth = useMemo(() => ({ clientId, assetToken }), [clientId, assetToken]);
  return (
    <DesktopWindowFrame
      title={session.isBehind ? "Sending..." : "Pin Board"}
      pinBoard
      notice={session.error}
      finish={finish}
    >
      <PinBoard
        code={session.code}
        groupId={session.group.groupId}
        mediaAuth={mediaAuth}
        spellCheck={spellCheck}
        leaving={leaving}
        document={session.document}
        renamedNotes={session.renamedNotes}
        keptTexts={session.keptTexts}
        autoDeletedNotes={session.autoDeletedNotes}
        isSynchronized={session.status === "connected"}
        primaryJournalArrivalRevision={session.primaryJournalArrivalRevision}
        setDocument={session.setDocument}
        archiveDeletedNotes={session.archiveDeletedNotes}
        returnToHistory={session.returnToHistory}
        restoreAutoDeletedNote={session.restoreAutoDeletedNote}
        deleteAutoDeletedNote={session.deleteAutoDeletedNote}
      />
    </DesktopWindowFrame>
  );
}
