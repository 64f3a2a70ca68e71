import type { PendingJournal } from "../../storage/documentJournal.js";
import type { WindowStorage } from "../../storage/windowStorage.js";
import { changeDocuments } from "./changes.js";
import { connect } from "./connecting.js";
import type { SessionContext } from "./context.js";
import { createContext } from "./createContext.js";
import { announceConnection } from "./journal.js";

/**
 * The pin board was closed before the relay answered. Only to the board itself can the relay tell whether it has the
 * board's last words already: so the main window connects once more, in the board's name, and sends them again. Returns
 * a function that ends this as soon as the relay has confirmed, and says whether it has ended.
 */
export function finishForBoard(context: SessionContext, { revision }: PendingJournal): () => boolean {
  const { environment } = context;
  const board = createContext(
    { roomCode: context.window.code, auxiliary: true },
    // The records are the board's own, should it be opened again meanwhile.
    { ...environment, storage: createReadOnlyStorage(environment.storage) },
  );
  const disconnect = connect(board);
  return () => {
    const isConfirmed = board.documents.isReady && board.documents.outbox === null;
    const isOver = isConfirmed || !context.documents.isReady || board.view.status === "disconnected";
    if (isOver) disconnect();
    if (isConfirmed && revision !== undefined)
      changeDocuments(context, { ...context.documents, accepted: { revision, document: null } });
    // Should the board have come back meanwhile, it has lost its connection to this one.
    if (isOver) announceConnection(context);
    return isOver;
  };
}

const createReadOnlyStorage = (storage: WindowStorage): WindowStorage => ({
  getItem: (key) => storage.getItem(key),
  key: (index) => storage.key(index),
  length: storage.length,
  setItem() {},
  removeItem() {},
});
