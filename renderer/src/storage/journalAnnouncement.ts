import { isRecord } from "@vantorel/protocol";

/** What the windows tell each other when a journal changes, so that the other one needn't wait for its next look. */
export type JournalAnnouncement =
  | {
      /** From the main window, after it has stored its journal, and as an answer. */
      type: "primary-document-journal";
      key: string;
      /** The text that lies under the key now. */
      serializedJournal: string | null;
    }
  /** From the pin board, when it begins to follow that journal. */
  | { type: "request-primary-document-journal"; key: string }
  /** From the main window, when the relay has let it in: from then on it lets in the pin board as well. */
  | { type: "primary-connected"; key: string };

/** The announcement that a message is for whoever follows that key; null for any other message. */
export function readJournalAnnouncement(message: unknown, followedKey: string): JournalAnnouncement | null {
  if (!isRecord(message) || message.key !== followedKey) return null;
  const { type, key, serializedJournal } = message;
  if (type === "request-primary-document-journal" || type === "primary-connected")
    return { type, key: followedKey };
  const isText = serializedJournal === null || typeof serializedJournal === "string";
  return type === "primary-document-journal" && isText
    ? { type, key: key as string, serializedJournal }
    : null;
}
