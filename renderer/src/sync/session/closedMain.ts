import { readDocumentJournal } from "../../storage/journalRecord.js";
import { leavePrimary } from "../document/otherWindow.js";
import { changeDocuments } from "./changes.js";
import type { SessionContext } from "./context.js";
import { connectAsOther, type Inheritance } from "./heir.js";
import { otherJournalKey } from "./journal.js";

/**
 * The main window was closed while the pin board went by it. What it had taken over has to arrive first, and the relay lets
 * the board in only beside it: so the board connects once more, in the main window's name, and then goes its own way.
 */
export function finishForMain(context: SessionContext): Inheritance {
  const journal = readDocumentJournal(context.environment.storage, otherJournalKey(context));
  const { other: main, disconnect } = connectAsOther(context);
  return {
    disconnect,
    isFinished(): boolean {
      const { documents, connection } = context;
      if (!main.documents.isReady || main.documents.outbox) return main.view.status === "disconnected";
      if (!documents.followsPrimary) return documents.isReady;
      // The next connection begins with all that the relay has by now.
      if (documents.isReady) connection?.drop(false);
      else {
        changeDocuments(context, leavePrimary(documents, journal));
        connection?.resume();
      }
      return false;
    },
  };
}
