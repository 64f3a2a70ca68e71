import { basename, dirname } from "node:path";
import {
  createFileOnce,
  type FileSystem,
  isInterruptedWrite,
  readIfPresent,
  realFileSystem,
  removeLeftovers,
  replaceFile,
  syncFolderOf,
} from "@vantorel/files";
import { SerialQueue } from "@vantorel/protocol";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import {
  CheckpointLog,
  describeDocumentChange,
  readNotedCheckpoint,
  removeOutdatedLogs,
} from "./checkpointLog.js";
import { describeForRoom, takeInChanges } from "./unsettledChanges.js";

/** So long after the last change the checkpoint itself follows. */
const PAUSE_MS = 2000;
/** An endless burst is summed up before it takes long to read. */
const MAX_NOTED_BYTES = 8 * 1024 * 1024;

/** Only a disk that settles nothing any more has so many left. */
const MAX_UNSETTLED = 1000;

/** Changes that a power cut may still take from the checkpoint's log: the room's own log tells them as well. */
export interface RoomNotes {
  /** As the room's log tells them; replaced, never changed. */
  readonly unsettled: readonly string[];
  onUnsettled(changes: readonly string[]): void;
  /** The power may have failed since the group was open last. */
  onPowerCut(): void;
}

/** The checkpoint and what lies beside it. A file is named by its ending; the checkpoint itself has none. */
export class CheckpointFiles {
  readonly #log: CheckpointLog;
  /** The checkpoint as the file and its log tell it together; undefined when the next one must be written whole. */
  #known: GroupSyncCheckpoint | undefined;
  #unsettled: readonly string[];
  readonly #writing = new SerialQueue();
  #timer: NodeJS.Timeout | undefined;

  constructor(
    readonly path: string,
    readonly fileSystem: FileSystem = realFileSystem,
    readonly room?: RoomNotes,
  ) {
    this.#unsettled = room?.unsettled ?? [];
    this.#log = new CheckpointLog(path, fileSystem);
  }

  /** The parsed content; null when there is no file. */
  async read(ending = ""): Promise<unknown> {
    const text = await readIfPresent(this.path + ending, this.fileSystem);
    if (!text || ending !== "") return text && JSON.parse(text.toString());
    const { value } = await readNotedCheckpoint(this.path, text, this.fileSystem);
    return isGroupSyncCheckpoint(value) && this.#unsettled.length > 0
      ? takeInChanges(value, this.#unsettled)
      : value;
  }

  async has(ending: string): Promise<boolean> {
    return (await readIfPresent(this.path + ending, this.fileSystem)) !== null;
  }

  /** Resolves when the file holds exactly this value, power cut included. A failure leaves the old one. */
  async write(value: unknown, ending = ""): Promise<void> {
    await this.#createFolder();
    if (ending !== "") return this.#replace(this.path + ending, Buffer.from(JSON.stringify(value)));
    this.#known = undefined;
    const last = this.#unsettled.at(-1);
    await this.#writing.run(() => this.#writeWhole(value));
    this.#known = value as GroupSyncCheckpoint;
    this.#settle(last);
  }

  /**
   * Stores the next state of the checkpoint. Resolves when it outlives the process. Where only the document has changed,
   * that is noted: then a power cut may still take it back until `settled`, and the file follows in the next pause.
   */
  async follow(next: GroupSyncCheckpoint): Promise<void> {
    const change = this.#known && describeDocumentChange(this.#known, next);
    if (!change) return this.write(next);
    const text = JSON.stringify(change);
    const noted = describeForRoom(this.#known!, text);
    // At once: should the file be written meanwhile, then with this change.
    this.#known = next;
    try {
      this.#log.append(text);
    } catch {
      return this.write(next);
    }
    this.#tellRoom([...this.#unsettled.slice(1 - MAX_UNSETTLED), noted]);
    // Nobody waits for it here, and whoever does learns of a failure.
    this.settled().then(
      () => this.#settle(noted),
      () => {},
    );
    clearTimeout(this.#timer);
    const pause = this.#log.bytes > MAX_NOTED_BYTES ? 0 : PAUSE_MS;
    // Should it fail, the log still tells everything.
    this.#timer = setTimeout(() => this.catchUp().catch(() => {}), pause).unref();
  }

  #tellRoom(unsettled: readonly string[]): void {
    this.#unsettled = unsettled;
    this.room?.onUnsettled(unsettled);
  }

  /** All up to that change survives a power cut by now. */
  #settle(noted: string | undefined): void {
    const at = noted === undefined ? -1 : this.#unsettled.lastIndexOf(noted);
    if (at >= 0) this.#tellRoom(this.#unsettled.slice(at + 1));
  }

  /** Resolves when all that was stored until now survives a power cut. */
  settled(): Promise<void> {
    // Where the log can't be kept, the checkpoint itself has to tell everything.
    return this.#log.settled().catch(() => this.catchUp());
  }

  /** Writes into the checkpoint itself what was only noted. */
  catchUp(): Promise<void> {
    return this.#writing.run(async () => {
      if (this.#known && this.#log.bytes > 0) await this.#writeWhole(this.#known);
    });
  }

  /** To be called when nothing more will be written: the checkpoint is whole then, unless the disk doesn't take it. */
  async close(): Promise<void> {
    clearTimeout(this.#timer);
    await this.catchUp().catch(() => {});
    this.#known = undefined;
    await this.#log.close();
  }

  async #writeWhole(value: unknown): Promise<void> {
    const text = Buffer.from(JSON.stringify(value));
    try {
      await this.#log.begin(text);
      await this.#replace(this.path, text);
    } finally {
      // A failure doesn't tell which content the file has now.
      const present = await readIfPresent(this.path, this.fileSystem).catch(() => undefined);
      if (present !== undefined) await this.#log.keep(present);
    }
  }

  async #replace(path: string, text: Buffer): Promise<void> {
    const { fileSystem } = this;
    await replaceFile(path, text, { fileSystem });
    if (!text.equals(await fileSystem.readFile(path)))
      throw new Error("The group checkpoint could not be verified.");
  }

  /** Leaves a file that is there as it is. */
  async writeOnce(value: unknown, ending: string): Promise<void> {
    await this.#createFolder();
    await createFileOnce(this.path + ending, JSON.stringify(value), { fileSystem: this.fileSystem });
  }

  /** Puts the checkpoint aside, under its own name with this ending. */
  async retire(ending: string): Promise<void> {
    await this.fileSystem.rename(this.path, this.path + ending);
    await syncFolderOf(this.path, this.fileSystem);
  }

  async remove(ending: string): Promise<void> {
    await this.fileSystem.rm(this.path + ending, { force: true });
  }

  /** Tidies up after a process that was killed. Only while nothing is being written. */
  async removeLeftovers(): Promise<void> {
    const { fileSystem, path } = this;
    const isOwn = (name: string) => name.startsWith(`${basename(path)}.`) && isInterruptedWrite(name);
    await removeLeftovers(dirname(path), isOwn, fileSystem);
    await removeOutdatedLogs(path, await this.#takeInLog(), fileSystem);
  }

  /** The checkpoint's text, with all that the last process has only noted. */
  async #takeInLog(): Promise<Buffer | null> {
    const { fileSystem, path } = this;
    const text = await readIfPresent(path, fileSystem);
    if (!text) return null;
    const { value, hasLog, hasLostPower } = await readNotedCheckpoint(path, text, fileSystem);
    if (hasLostPower) this.room?.onPowerCut();
    if (!(hasLog || this.#unsettled.length > 0) || !isGroupSyncCheckpoint(value)) return text;
    // On a full disk the logs stay.
    await this.write(takeInChanges(value, this.#unsettled)).catch(() => {});
    await this.close();
    return fileSystem.readFile(path);
  }

  async #createFolder(): Promise<void> {
    await this.fileSystem.mkdir(dirname(this.path), { recursive: true, mode: 0o700 });
  }
}
