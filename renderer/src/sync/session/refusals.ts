import { isClientMessage, type RelayError } from "@vantorel/protocol";
import type { InFlightUpdate } from "../document/documentState.js";
import { awaitPrimary } from "../document/otherWindow.js";
import { dropRefused, giveUpDocument } from "../document/receiveDocument.js";
import { submitDocument } from "../document/submitDocument.js";
import { archiveEntries } from "../history/historyState.js";
import { archive, changeDocuments, submitDocuments } from "./changes.js";
import type { SessionContext } from "./context.js";
import { leaveGroup } from "./moving.js";
import { showTrouble } from "./troubles.js";

/** Most refusals pass, as when the group had no time for a change. Each one in a row doubles the time. */
export const RETRY_DELAY_MS = 5000;
const MAX_RETRY_DELAY_MS = 10 * 60_000;

/**
 * The relay has refused a message of this connection and doesn't say which one. Once it has answered everything up to
 * the newest document, what has no confirmation was refused.
 */
export function findRefusedDocument(context: SessionContext, reason: string): void {
  const last = context.documents.inFlight.at(-1);
  if (last) context.connection?.whenAnswered(() => treatRefusal(context, last, reason));
}

function treatRefusal(context: SessionContext, last: InFlightUpdate, reason: string): void {
  const state = dropRefused(context.documents, last);
  if (state === context.documents) return;
  showTrouble(context, "refusal", reason);
  context.documents = state;
  const next = submitDocument(state);
  if (!next) return;
  const { code, clientId } = context.window;
  const isValid = next.submissions.every((submission) =>
    isClientMessage({ type: "document:update", code, clientId, ...submission }),
  );
  if (!isValid) {
    giveUp(context);
    return;
  }
  context.environment.clock.after(context.retryDelayMs, () => submitDocuments(context));
  context.retryDelayMs = Math.min(2 * context.retryDelayMs, MAX_RETRY_DELAY_MS);
}

/** The relay has taken what this window wrote. */
export function endRefusal(context: SessionContext): void {
  context.retryDelayMs = RETRY_DELAY_MS;
  if (context.troubles.refusal) showTrouble(context, "refusal", null);
}

/** No relay will ever take this document. What was written in it goes to the history. */
function giveUp(context: SessionContext): void {
  const given = giveUpDocument(context.documents, context.environment.clock.now());
  if (!given || !archive(context, archiveEntries(context.history, given.entries))) return;
  changeDocuments(context, given.state);
  endRefusal(context);
}

/** The relay doesn't let this window in. */
export function treatRefusedHello(context: SessionContext, { code, message }: RelayError): void {
  const { connection, window, documents } = context;
  if (code === "device_removed") {
    leaveGroup(context);
    return;
  }
  // The pin board goes by the main window meanwhile, and comes back when that tells that it is connected.
  context.show({ status: "error" });
  if (!window.isBoard) showTrouble(context, "connection", message);
  connection?.drop(window.isBoard || code === "room_full" || code === "invalid_message");
  changeDocuments(context, awaitPrimary(documents));
}
