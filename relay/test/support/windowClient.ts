/*
 * Runs the renderer's own document functions over one private state, so that relay tests can talk
 * to a window without a screen. Edits, snapshots and updates each compute a next state and pass it
 * to #take, which keeps it and sends what is ready for submission. Without a connection only the
 * state changes.
 */
import type { KeptTexts, LiveDocument, RelayMessage, RoomSnapshot } from "@vantorel/protocol";
import { type DocumentState, openDocument } from "@vantorel/renderer/sync/document/documentState";
import { editDocument } from "@vantorel/renderer/sync/document/editDocument";
import {
  loseConnection,
  receiveDocument,
  receiveSnapshot,
} from "@vantorel/renderer/sync/document/receiveDocument";
import { submitDocument } from "@vantorel/renderer/sync/document/submitDocument";
import type { RoomClient } from "./line.js";

/** A window as the relay meets it: what it does with documents is what the real one does. */
export class WindowClient implements RoomClient {
  #state: DocumentState = openDocument({ role: "primary", journal: null }, 1);
  #code = "";
  send: ((message: object) => void) | undefined;
  readonly sharesDocuments = true;

  constructor(
    readonly clientId: string,
    readonly now: () => number,
  ) {}

  get document(): LiveDocument {
    return this.#state.document;
  }

  /** What the document has of the texts that were shown before it. */
  get keptTexts(): KeptTexts {
    return this.#state.keptTexts;
  }

  edit(change: (document: LiveDocument) => LiveDocument): void {
    const next = editDocument(this.#state, change(this.document), this.now());
    if (!next) throw new Error("The window can't keep that.");
    this.#take(next);
  }

  connect(send: (message: object) => void, snapshot: RoomSnapshot): void {
    this.send = send;
    this.#code = snapshot.code;
    this.#take(receiveSnapshot(this.#state, snapshot, this.now()));
  }

  disconnect(): void {
    this.send = undefined;
    this.#state = loseConnection(this.#state);
  }

  /**
   * An error throws instead of being passed over; types other than document:updated change
   * nothing. The comparison tells this window's own update, come back, from somebody else's.
   */
  receive(message: RelayMessage): void {
    if (message.type === "error") throw new Error(message.message);
    if (message.type === "document:updated")
      this.#take(receiveDocument(this.#state, message, message.updatedBy === this.clientId));
  }

  /**
   * Without a connection the submitted state is dropped and next stays, so nothing counts as sent
   * that wasn't; connect sets send before it comes here. The submitted state is stored before the
   * loop, so an answer that arrives during a send meets the newer state.
   */
  #take(next: DocumentState): void {
    this.#state = next;
    const submitted = submitDocument(next);
    if (!submitted || !this.send) return;
    this.#state = submitted.state;
    for (const submission of submitted.submissions)
      this.send({ type: "document:update", code: this.#code, clientId: this.clientId, ...submission });
  }
}
