import type { LiveDocument } from "../document/types.js";
import type { NuvrelNote } from "../note/types.js";
import { isRecord } from "../values/primitives.js";
import { rememberEach } from "../values/rememberEach.js";
import { applyDifference, type Difference, findDifference, NO_DIFFERENCE } from "./difference.js";

interface SharedContent {
  readonly document: LiveDocument;
  readonly deletedPinIds: readonly string[] | undefined;
}

interface DocumentMessage {
  readonly type?: string;
  readonly document?: LiveDocument;
  readonly baseDocument?: LiveDocument;
  readonly deletedPinIds?: readonly string[];
}

/**
 * The relay keeps so many for a window. What comes then has to wait, and of documents only the newest does: a window that is
 * behind needn't show each letter. It says in time how far it has read.
 */
const MAX_UNREAD_DOCUMENTS = 64;
const UNANSWERED_DOCUMENTS = MAX_UNREAD_DOCUMENTS / 4;

/**
 * The documents that the relay has sent on a connection, which both ends have therefore. A message between them names one by
 * its number (`since`) and tells of its own document only what is different, of the room's deletions as well. What the
 * document was made from is told in the same way by the document. Whoever reads it gets the whole message, and for all that
 * is the same the very same objects.
 *
 * The relay goes on from what it has sent last, a window from what it has read last: whoever names a document needs no
 * earlier one any more.
 */
export class SharedDocuments {
  #contents: readonly SharedContent[] = [];
  /** Number of the first of them. */
  #first = 0;
  /** Added since this end has written last. */
  #unanswered = 0;

  /** In the relay: the window has to read first. */
  get isFull(): boolean {
    return this.#contents.length >= MAX_UNREAD_DOCUMENTS;
  }

  /** In the window: any message will do to tell the relay how far it has read. */
  get needsAnswer(): boolean {
    return this.#unanswered >= UNANSWERED_DOCUMENTS;
  }

  get newest(): LiveDocument | undefined {
    return this.#contents.at(-1)?.document;
  }

  /** To be called with each message of the relay: there once it is written, in the window once it is read. */
  add({ document, deletedPinIds = this.#contents.at(-1)?.deletedPinIds }: DocumentMessage): void {
    if (!document) return;
    this.#contents = [...this.#contents, { document, deletedPinIds }];
    this.#unanswered++;
  }

  /** The message as the other end can read it. A snapshot is whole: with it, everything begins. */
  write(message: object): object {
    this.#unanswered = 0;
    const known = this.#contents.at(-1);
    const { type, document, baseDocument, deletedPinIds } = message as DocumentMessage;
    if (!known || type === "snapshot") return message;
    return {
      ...message,
      since: this.#first + this.#contents.length - 1,
      ...(document && { document: tellDocument(known.document, document) }),
      ...(document && baseDocument && { baseDocument: tellDocument(document, baseDocument) }),
      ...(deletedPinIds && {
        deletedPinIds: findDifference(known.deletedPinIds, deletedPinIds) ?? NO_DIFFERENCE,
      }),
    };
  }

  /** The whole message. Throws where it builds on something that isn't here. */
  read(value: unknown): unknown {
    if (!isRecord(value) || value.since === undefined) return value;
    const { since, ...message } = value;
    const place = Number(since) - this.#first;
    const known = this.#contents[place];
    if (!known) throw new Error("This builds on a document that isn't here.");
    this.#contents = this.#contents.slice(place);
    this.#first += place;
    if (message.document !== undefined) message.document = readDocument(known.document, message.document);
    if (message.baseDocument !== undefined)
      message.baseDocument = readDocument(message.document as LiveDocument, message.baseDocument);
    if (message.deletedPinIds !== undefined)
      message.deletedPinIds = applyDifference(known.deletedPinIds, message.deletedPinIds);
    return message;
  }
}

/** The open note is nearly always one of the others: it is told by its place among them, the live one being the first. */
type ToldDocument = readonly [open: number | NuvrelNote, difference: Difference];

const withoutOpenNote = rememberEach(({ active: _, ...rest }: LiveDocument) => rest);

function tellDocument(known: LiveDocument, document: LiveDocument): ToldDocument {
  const { active, live, pins } = document;
  const open = active === live ? 0 : pins.indexOf(active) + 1 || active;
  return [open, findDifference(withoutOpenNote(known), withoutOpenNote(document)) ?? NO_DIFFERENCE];
}

function readDocument(known: LiveDocument, told: unknown): unknown {
  if (!Array.isArray(told)) throw new Error("This is no document.");
  const [open, difference] = told as unknown as ToldDocument;
  const rest = applyDifference(withoutOpenNote(known), difference) as Omit<LiveDocument, "active">;
  const active = open === 0 ? rest.live : typeof open === "number" ? rest.pins[open - 1] : open;
  return { active, ...rest };
}
