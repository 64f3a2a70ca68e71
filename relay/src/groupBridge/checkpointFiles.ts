import { basename, dirname } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import {
  createFileOnce,
  type FileSystem,
  isInterruptedWrite,
  readIfPresent,
  realFileSystem,
  removeLeftovers,
  replaceFile,
} from "@vantorel/files";
import { SerialQueue } from "@vantorel/protocol";
import type { GroupLog } from "../model/group.js";
import { type GroupSyncCheckpoint, isGroupSyncCheckpoint } from "./checkpoint.js";
import { describeChange, takeInChanges } from "./checkpointChanges.js";

/** So long after the last change the checkpoint itself follows. */
const PAUSE_MS = 2000;
/** The room's log begins anew with all of them whenever the room is stored. */
const MAX_NOTED_CHARS = 256 * 1024;
/** Far more than a sync takes on a disk that works. */
const SLOW_DISK_MS = 3000;

/**
 * The checkpoint and what lies beside it. A file is named by its ending; the checkpoint itself has none. What only changes the
 * notes, as each letter does, is noted in the room's log, and the checkpoint follows in the next pause.
 */
export class CheckpointFiles {
  /** The checkpoint as the file and the room's log tell it together; undefined when the next one must be written whole. */
  #known: GroupSyncCheckpoint | undefined;
  readonly #writing = new SerialQueue();
  #timer: NodeJS.Timeout | undefined;
  #waitingCatchUp: Promise<void> | undefined;

  constructor(
    readonly path: string,
    readonly fileSystem: FileSystem = realFileSystem,
    readonly log?: GroupLog,
    /** The log tells changes that the checkpoint can't take in: the room may have what the group lacks. */
    readonly onGap = () => {},
  ) {}

  /** The parsed content; null when there is no file. */
  async read(ending = ""): Promise<unknown> {
    const text = await readIfPresent(this.path + ending, this.fileSystem);
    const value: unknown = text && JSON.parse(text.toString());
    if (ending !== "" || !isGroupSyncCheckpoint(value)) return value;
    const { checkpoint, isWhole } = takeInChanges(value, this.log?.changes ?? []);
    // What follows in the log would build upon what can't be read.
    this.#known = isWhole ? checkpoint : undefined;
    if (!isWhole) this.onGap();
    return checkpoint;
  }

  /** Resolves when the file holds exactly this value, power cut included. A failure leaves the old one. */
  async write(value: GroupSyncCheckpoint): Promise<void> {
    await this.#writing.run(async () => {
      try {
        await this.#writeWhole(value);
        this.#known = value;
      } catch (error) {
        // It may be there all the same. Beyond a gap, the next one must be written whole anyway.
        if (this.#known) {
          this.#known = undefined;
          await this.read();
        }
        throw error;
      }
    });
  }

  /**
   * Stores the next state of the checkpoint. Resolves when it outlives the process, and `whenSafe` tells when a power cut can't
   * take it back any more. `isFromRoom`: it holds what the room has changed.
   */
  async follow(next: GroupSyncCheckpoint, isFromRoom = false): Promise<void> {
    const { log } = this;
    const change = log && this.#known && describeChange(this.#known, next);
    if (!change) return this.write(next);
    log.add(change, isFromRoom);
    this.#known = next;
    clearTimeout(this.#timer);
    const length = log.changes.reduce((sum, { length }) => sum + length, 0);
    // Should it fail, the log still tells everything. A disk that takes no letter has no space for all of them.
    const catchUp = () =>
      void log
        .whenSafe()
        .then(() => this.catchUp())
        .catch(() => {});
    this.#timer = setTimeout(catchUp, length > MAX_NOTED_CHARS ? 0 : PAUSE_MS).unref();
  }

  /**
   * Resolves when a power cut can't take what is stored by now: on a disk that fails, when it works again. Undefined where the
   * checkpoint itself has all of it.
   */
  whenSafe(): Promise<void> | undefined {
    return this.log?.changes.length ? this.log.whenSafe() : undefined;
  }

  /** Waits until that, but not for a disk that takes nothing or doesn't answer. */
  async settle(): Promise<void> {
    await Promise.race([this.log?.settle(), wait(SLOW_DISK_MS, undefined, { ref: false })]);
  }

  /** Writes into the checkpoint itself what was only noted. */
  catchUp(): Promise<void> {
    // One that has not begun yet will take in everything up to now.
    this.#waitingCatchUp ??= this.#writing.run(async () => {
      this.#waitingCatchUp = undefined;
      if (this.#known && this.log?.changes.length) await this.#writeWhole(this.#known);
    });
    return this.#waitingCatchUp;
  }

  /** To be called when nothing more will be written: the checkpoint is whole then, unless the disk doesn't take it. */
  async close(): Promise<void> {
    clearTimeout(this.#timer);
    await this.catchUp().catch(() => {});
    this.#known = undefined;
  }

  async #writeWhole(value: GroupSyncCheckpoint): Promise<void> {
    const { fileSystem, log, path } = this;
    const count = log?.changes.length ?? 0;
    // After a power cut the group must not have what the room lacks: its client would send that again, as something new.
    await this.settle();
    const content = Buffer.from(JSON.stringify(value));
    await replaceFile(path, content, { fileSystem });
    if (!content.equals(await fileSystem.readFile(path)))
      throw new Error("The group checkpoint could not be verified.");
    log?.forget(count);
  }

  /** Leaves a file that is there as it is. */
  async writeOnce(value: unknown, ending: string): Promise<void> {
    await createFileOnce(this.path + ending, JSON.stringify(value), { fileSystem: this.fileSystem });
  }

  /** To be called first: makes the folder, and tidies up after a process that was killed. */
  async removeLeftovers(): Promise<void> {
    const { fileSystem, path } = this;
    await fileSystem.mkdir(dirname(path), { recursive: true, mode: 0o700 });
    const isOwn = (name: string) => name.startsWith(`${basename(path)}.`) && isInterruptedWrite(name);
    await removeLeftovers(dirname(path), isOwn, fileSystem);
  }
}
