import { deepEqual, type RoomSnapshot } from "@vantorel/protocol";
import { isGroupDocumentImportMapping } from "@vantorel/protocol/group";
import { remapJournal } from "../../relocation/importedRoomView.js";
import { stageSandboxDocumentImport } from "../../relocation/sandboxImport.js";
import { createJournal, openDocument } from "../document/documentState.js";
import { readHistoryCommands } from "../history/historyCommands.js";
import { openHistory } from "../history/historyState.js";
import type { SessionContext } from "./context.js";
import { stayAway } from "./moving.js";

const NOT_STORED =
  "Local data could not finish preparing. Existing data was kept. Reopen Vantorel and try again.";
const NOT_CONNECTED = "Connect could not finish. Existing data was kept. Reopen Vantorel and try again.";

/**
 * In a sandbox that has left the group of the real users, the main window goes on with the notes' new ids. What it had
 * not sent yet would come a second time under the old ones. False: they couldn't be stored, and the connection ends.
 */
export function followSandboxImport(context: SessionContext, snapshot: RoomSnapshot): boolean {
  const { documents, environment, window } = context;
  const { sandboxDocumentImport: mapping, sandboxPairingRequired } = snapshot;
  const { clock, sandbox, storage } = environment;
  if (!sandbox || window.isBoard || sandboxPairingRequired || !isGroupDocumentImportMapping(mapping))
    return true;
  if (deepEqual(mapping, documents.sandboxDocumentImport)) return true;
  const { clientId, code } = window;
  if (context.isClosing) {
    // Nothing may leave under the old ids. The next start changes them.
    context.connection?.drop(true);
    return false;
  }
  const ids = stageSandboxDocumentImport(storage, { code, clientId, owner: "main" }, mapping, snapshot);
  if (!ids) {
    context.connection?.drop(true);
    stayAway(context, NOT_STORED);
    context.show({ pairingError: NOT_CONNECTED });
    return false;
  }
  // The memory may be newer than what the storage had space for.
  const journal = { ...remapJournal(createJournal(documents)!, ids), sandboxDocumentImport: mapping };
  context.documents = openDocument({ role: "primary", journal }, clock.now());
  context.history = openHistory(
    readHistoryCommands(storage, code, "main"),
    readHistoryCommands(storage, code, "board"),
  );
  return true;
}
