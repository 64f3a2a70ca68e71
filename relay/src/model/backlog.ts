import type { LiveDocument, RelayMessage } from "@vantorel/protocol";

/** A message for one or several clients. */
export interface Outgoing {
  readonly message: RelayMessage;
  /** The JSON text of such a message, in UTF-8. */
  write(message: RelayMessage): Buffer;
  /** The message for a window that shows the last document it was sent; without that, one whose change this confirms. */
  addKeptTexts?(message: RelayMessage, shown: LiveDocument | undefined): RelayMessage;
}

/** Of a change only what it was and who made it: what came of it is told as it is by then. */
export interface Notice {
  readonly topic: "document" | "history";
  readonly isOwn: boolean;
  readonly cause: Readonly<Record<"type" | "updatedBy" | "transient" | "historyId", unknown>>;
}

/** What waits for a client that is far behind. */
export interface Backlog {
  waiting: (Outgoing | Notice)[];
  waitingBytes: number;
  readonly newest: Partial<Record<Notice["topic"], Outgoing>>;
}
