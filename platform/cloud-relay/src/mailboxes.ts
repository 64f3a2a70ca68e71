import type { Limits } from "./limits.js";
import type { Shelf } from "./shelf.js";

/** One sealed record for an absent device. */
export interface MailboxRecord {
  /** Names the mailbox: the room and the recipient. */
  readonly mailbox: string;
  /** SHA-256 of the data, in hexadecimal. */
  readonly id: string;
  readonly sender: string;
  readonly slot?: string;
  readonly generation?: number;
  /** The caller that sent it, as a digest. */
  readonly origin: string;
  readonly storedAt: number;
}

interface Stored extends MailboxRecord {
  readonly data: Buffer;
  readonly file: string;
}

/** What a record costs beside its data; many small ones must count as well. */
const RECORD_COST_BYTES = 1024;
const cost = (record: Stored) => record.data.length + RECORD_COST_BYTES;

/** A file is the record's description in one line of JSON, then its data. */
function readFile(content: Buffer, file: string): Stored | null {
  const end = content.indexOf("\n");
  try {
    return { ...JSON.parse(content.toString("utf8", 0, end)), data: content.subarray(end + 1), file };
  } catch {
    return null;
  }
}

/** Keeps the records of all mailboxes in memory, oldest first, and on the shelf. */
export class Mailboxes {
  readonly #mailboxes = new Map<string, Set<Stored>>();
  /** All records by the caller that sent them, so that a flood costs its own sender and nobody else. */
  readonly #origins = new Map<string, { bytes: number; records: Set<Stored> }>();
  #bytes = 0;

  constructor(
    readonly limits: Limits,
    readonly shelf: Shelf,
    readonly now: () => number,
  ) {}

  async load(): Promise<void> {
    const records: Stored[] = [];
    for await (const { name, content } of this.shelf.entries()) {
      const record = readFile(content, name);
      if (record) records.push(record);
    }
    for (const record of records.sort((a, b) => a.storedAt - b.storedAt)) this.#add(record);
  }

  /** Stores a record unless it is known or older than its slot; true when the mailbox changed. */
  async store(description: Omit<MailboxRecord, "storedAt">, data: Buffer): Promise<boolean> {
    const record = { ...description, storedAt: this.now() };
    if (this.#isOutdated(record)) return false;
    const file = await this.shelf.put(Buffer.concat([Buffer.from(`${JSON.stringify(record)}\n`), data]));
    return this.#add({ ...record, data, file });
  }

  /** The records of a mailbox, oldest first. */
  read(mailbox: string): { id: string; data: Buffer }[] {
    const records = [...(this.#mailboxes.get(mailbox) ?? [])];
    return records.filter((record) => !this.#isExpired(record));
  }

  /** Forgets what is too old. */
  sweep(): void {
    for (const { records } of [...this.#origins.values()])
      for (const record of records) {
        if (!this.#isExpired(record)) break;
        this.#drop(record);
      }
  }

  #isExpired(record: Stored): boolean {
    return this.now() - record.storedAt >= this.limits.recordLifeMs;
  }

  #inSlotOf({ mailbox, sender, slot }: MailboxRecord): Stored | undefined {
    if (slot === undefined) return undefined;
    return [...(this.#mailboxes.get(mailbox) ?? [])].find(
      (other) => other.slot === slot && other.sender === sender,
    );
  }

  #isOutdated(record: MailboxRecord): boolean {
    const holder = this.#inSlotOf(record);
    if (holder && record.generation! <= holder.generation!) return true;
    return [...(this.#mailboxes.get(record.mailbox) ?? [])].some((other) => other.id === record.id);
  }

  #add(record: Stored): boolean {
    // Asked again, since another record may have come while this one was written.
    if (this.#isOutdated(record)) {
      this.#removeFile(record);
      return false;
    }
    const replaced = this.#inSlotOf(record);
    if (replaced) this.#drop(replaced);
    const mailbox = this.#mailboxes.get(record.mailbox) ?? new Set();
    const origin = this.#origins.get(record.origin) ?? { bytes: 0, records: new Set() };
    this.#mailboxes.set(record.mailbox, mailbox.add(record));
    this.#origins.set(record.origin, origin);
    origin.records.add(record);
    origin.bytes += cost(record);
    this.#bytes += cost(record);
    if (mailbox.size > this.limits.recordsPerMailbox) this.#drop(first(mailbox));
    while (this.#bytes > this.limits.storedBytes) {
      const largest = [...this.#origins.values()].reduce((a, b) => (b.bytes > a.bytes ? b : a));
      this.#drop(first(largest.records));
    }
    return true;
  }

  #drop(record: Stored): void {
    const mailbox = this.#mailboxes.get(record.mailbox);
    mailbox?.delete(record);
    if (mailbox?.size === 0) this.#mailboxes.delete(record.mailbox);
    const origin = this.#origins.get(record.origin)!;
    origin.records.delete(record);
    origin.bytes -= cost(record);
    if (origin.records.size === 0) this.#origins.delete(record.origin);
    this.#bytes -= cost(record);
    this.#removeFile(record);
  }

  #removeFile(record: Stored): void {
    // A file that stays is sorted out by the same rules at the next start.
    this.shelf.remove(record.file).catch(() => {});
  }
}

const first = <T>(set: Set<T>): T => set.values().next().value as T;
