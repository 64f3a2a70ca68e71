import {
  type AutoDeletedNote,
  createManualDeleteHistoryEntry,
  EMPTY_DOCUMENT,
  type LiveDocument,
  mergeAutoDeletedNotes,
  type NuvrelNote,
  restoreAutoDeletedHistory,
} from "@vantorel/protocol";
import { useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";
import { PinBoard } from "../../src/screens/board/PinBoard.js";
import { DesktopWindowFrame } from "../../src/screens/frame/DesktopWindowFrame.js";

/** What the tests do beside what a user can: everything that comes from elsewhere. */
export interface BoardPageControl {
  document: LiveDocument;
  history: readonly AutoDeletedNote[];
  /** Another device changes the document. */
  receive(change: (document: LiveDocument) => LiveDocument): void;
  show(pins: NuvrelNote[], history?: AutoDeletedNote[]): void;
}

declare global {
  interface Window {
    board: BoardPageControl;
  }
}

const MEDIA_AUTH = { clientId: "desk", assetToken: null };

/** The whole board over a document that nobody else has. */
export function BoardPage() {
  const [shared, setShared] = useState(() => ({
    document: EMPTY_DOCUMENT(),
    history: [] as readonly AutoDeletedNote[],
    key: 0,
  }));
  const [latest] = useState(() => ({ current: shared }));
  const change = (changed: Partial<typeof shared>) => {
    latest.current = { ...latest.current, ...changed };
    setShared(latest.current);
  };
  const setDocument = (next: (document: LiveDocument) => LiveDocument) => {
    change({ document: next(latest.current.document) });
    return latest.current.document;
  };
  useLayoutEffect(() => {
    window.board = {
      get document() {
        return latest.current.document;
      },
      get history() {
        return latest.current.history;
      },
      receive: (next) => flushSync(() => void setDocument(next)),
      show(pins, history = []) {
        const document = { ...EMPTY_DOCUMENT(), pins };
        flushSync(() => change({ document, history, key: latest.current.key + 1 }));
      },
    };
  });
  return (
    <DesktopWindowFrame title="Pin Board" pinBoard>
      <PinBoard
        key={shared.key}
        code="123456"
        mediaAuth={MEDIA_AUTH}
        spellCheck={false}
        document={shared.document}
        autoDeletedNotes={shared.history}
        isSynchronized
        primaryJournalArrivalRevision={0}
        setDocument={setDocument}
        archiveDeletedNote={(note) => {
          const entry = createManualDeleteHistoryEntry(note, "default");
          change({ history: mergeAutoDeletedNotes(latest.current.history, [entry]) });
          return entry;
        }}
        restoreAutoDeletedNote={(id) => {
          const restored = restoreAutoDeletedHistory(
            latest.current.document,
            latest.current.history,
            id,
            `restored-${id}`,
          );
          if (!restored) return null;
          change({ document: restored.document, history: restored.autoDeletedNotes });
          return restored.restoredNote;
        }}
        deleteAutoDeletedNote={(id) =>
          change({ history: latest.current.history.filter((entry) => entry.id !== id) })
        }
      />
    </DesktopWindowFrame>
  );
}
