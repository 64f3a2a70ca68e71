import type { PendingJournal } from "../../storage/documentJournal.js";
import type { WindowStorage } from "../../storage/windowStorage.js";
import { changeDocuments } from "./changes.js";
import { connect } from "./connecting.js";
import type { SessionContext } from "./context.js";
import { createContext } from "./createContext.js";

/** All that a page has stored is known to the others by then. */
const STORED_WITHIN_MS = 1000;

/** Then the lock is free for a board that has been opened meanwhile. */
const MAX_ATTEMPT_MS = 10_000;

/** Sends for a pin board that is gone what it couldn't send any more. */
export interface BoardHeir {
  /** Called again and again, with what the board has left if there is anything. */
  look(journal: PendingJournal | null): void;
  stop(): void;
}

/**
 * The pin board was closed before the relay answered. Only to the board itself can the relay tell whether it has the
 * board's last words already: so the main window connects once more, in the board's name, and sends them again.
 */
export function createBoardHeir(context: SessionContext): BoardHeir {
  const { environment } = context;
  const { clock } = environment;
  let release: (() => void) | null = null;
  let grantedAt: number | null = null;
  let isFinished: (() => boolean) | null = null;

  function stop(): void {
    release?.();
    release = null;
    grantedAt = null;
    isFinished = null;
  }

  return {
    look(journal) {
      if (isFinished) {
        if (isFinished() || clock.now() - grantedAt! > MAX_ATTEMPT_MS) stop();
        return;
      }
      // Where the board lives, nobody else may speak for it. It may have been closed meanwhile: hence another try.
      if (release && grantedAt === null) stop();
      if (!journal) stop();
      else if (!release)
        release = environment.speakAsBoard(false, () => {
          grantedAt = clock.now();
        });
      else if (clock.now() - grantedAt! >= STORED_WITHIN_MS) {
        const finishing = finishForBoard(context, journal);
        isFinished = finishing.isFinished;
        const releaseBoard = release;
        release = () => {
          finishing.disconnect();
          releaseBoard();
        };
      }
    },
    stop,
  };
}

function finishForBoard(context: SessionContext, { revision }: PendingJournal) {
  const { environment, window } = context;
  const board = createContext(
    { roomCode: window.code, auxiliary: true },
    {
      ...environment,
      // The records are the board's own, should it be opened again meanwhile.
      storage: createReadOnlyStorage(environment.storage),
      // Transfers stay on this window's own connection.
      attachments: {
        registerSecureAttachmentConnection: () => () => {},
        routeSecureAssetMessage: () => false,
        ensureAttachmentsReplicated() {},
        finishKeeping: async () => {},
      },
      speakAsBoard(_mayWait, granted) {
        granted();
        return () => {};
      },
    },
  );
  const disconnect = connect(board);
  return {
    disconnect,
    isFinished(): boolean {
      const isConfirmed = board.documents.isReady && board.documents.outbox === null;
      if (isConfirmed && revision !== undefined)
        changeDocuments(context, { ...context.documents, accepted: { revision, document: null } });
      return isConfirmed || !context.documents.isReady || board.view.status === "disconnected";
    },
  };
}

const createReadOnlyStorage = (storage: WindowStorage): WindowStorage => ({
  getItem: (key) => storage.getItem(key),
  key: (index) => storage.key(index),
  length: storage.length,
  setItem() {},
  removeItem() {},
});
