/*
 * Carries the newest document into the unconfirmed change while keeping the base that change began
 * with.
 */
import { continueWay, type LiveDocument, shortenWay } from "@vantorel/protocol";
import type { PendingOutbox } from "../../storage/documentJournal.js";
import type { DocumentState } from "./documentState.js";

/** What waits once the window shows that document: its change goes on, or begins. */
export function continueOutbox(state: DocumentState, document: LiveDocument): PendingOutbox {
  const { outbox, answered } = state;
  // The state must still hold the document from before this change, which becomes the base.
  if (!outbox) return { baseDocument: state.document, document };
  const { waypoints: known = [], ...rest } = outbox;
  const { baseDocument: base } = outbox;
  if (!base) return { ...rest, document };
  const left = answered ? shortenWay(known, base, answered.document) : known;
  const waypoints = continueWay(left, base, state.document, document);
  // The old waypoints were taken out of `rest`, so an empty way leaves none behind.
  return { ...rest, document, ...(waypoints.length > 0 && { waypoints }) };
}
