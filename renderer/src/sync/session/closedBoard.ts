import type { PendingJournal } from "../../storage/documentJournal.js";
import { changeDocuments } from "./changes.js";
import type { SessionContext } from "./context.js";
import { connectAsOther, type Inheritance } from "./heir.js";

/**
 * The pin board was closed before the relay answered. Only to the board itself can the relay tell whether it has the
 * board's last words already: so the main window connects once more, in the board's name, and sends them again.
 */
export function finishForBoard(context: SessionContext, { revision }: PendingJournal): Inheritance {
  const { other: board, disconnect } = connectAsOther(context);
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
