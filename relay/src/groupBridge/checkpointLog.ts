import type { FileHandle } from "node:fs/promises";
import { uptime } from "node:os";
import { basename, dirname } from "node:path";
import { setImmediate } from "node:timers/promises";
import {
  changeLogPath,
  type FileSystem,
  isChangeLog,
  PRIVATE_FILE_MODE,
  readIfPresent,
  removeLeftovers,
  syncFolderOf,
} from "@vantorel/files";
import { isRecord, isWholeNumber } from "@vantorel/protocol";
import { createOperations, type GroupStateDeltaOperation } from "@vantorel/protocol/group";
import type { GroupSyncCheckpoint } from "./checkpoint.js";

interface Log {
  readonly path: string;
  /** Absent while it is being made. */
  file?: FileHandle;
  /** What was noted meanwhile. */
  readonly early: Buffer[];
  bytes: number;
}

/**
 * What has changed in the document since the checkpoint was written. To write that anew at each letter takes as long as
 * all notes together are large. Nobody waits for the disk here either: a change outlives the process as soon as it is
 * noted, and a power cut a moment later. So a computer may have told others of a change that it doesn't know any more.
 * While it may, there is a log beside the checkpoint, which begins with the machine's start: by that the next one knows.
 */
export class CheckpointLog {
  /** Two while the checkpoint is being written: only the outcome shows which of them counts. */
  #logs: readonly Log[] = [];
  #hasNews = false;
  #lastSync: Promise<void> = Promise.resolve();
  /** Waits for the last one, and covers all that is noted meanwhile. */
  #nextSync: Promise<void> | undefined;

  constructor(
    readonly checkpointPath: string,
    readonly fileSystem: FileSystem,
  ) {}

  /** Of the changes since the checkpoint was written last. */
  get bytes(): number {
    return this.#logs.reduce((sum, log) => sum + log.bytes, 0);
  }

  /** From now on the changes are also noted for this text, which the checkpoint is about to get. */
  async begin(text: Buffer): Promise<void> {
    const { fileSystem } = this;
    const path = changeLogPath(this.checkpointPath, text);
    const former = this.#logs.find((log) => log.path === path);
    const log: Log = { path, early: [], bytes: 0 };
    this.#logs = [...this.#logs.filter((other) => other !== former), log];
    if (former) await close(former);
    await fileSystem.rm(path, { force: true });
    const file = await fileSystem.open(path, "a", PRIVATE_FILE_MODE);
    const { early } = log;
    try {
      await file.writeFile(`${JSON.stringify(await findSystemStart(fileSystem))}\n`);
      for (const line of early) fileSystem.append(file, line);
      log.file = file;
    } catch (error) {
      await file.close().catch(() => {});
      throw error;
    }
    // These may count as settled already, by the log that this one replaces.
    if (early.length > 0) await file.sync();
    await syncFolderOf(path, fileSystem);
  }

  /**
   * Notes a change as JSON. After a failure nothing may be appended until the checkpoint was written: the line may be there
   * in part.
   */
  append(change: string): void {
    if (!this.#logs.some(({ file }) => file)) throw new Error("The group checkpoint has no log.");
    const line = Buffer.from(`${change}\n`);
    this.#hasNews = true;
    for (const log of this.#logs) {
      log.bytes += line.length;
      if (log.file) this.fileSystem.append(log.file, line);
      else log.early.push(line);
    }
  }

  /** Resolves when all that was noted until now outlives a power cut. */
  settled(): Promise<void> {
    if (this.#hasNews)
      this.#nextSync ??= this.#lastSync
        .catch(() => {})
        // Others get the change first: to begin a sync keeps this thread busy for longer than to note a letter.
        .then(() => setImmediate())
        .then(() => {
          this.#nextSync = undefined;
          this.#lastSync = this.#sync();
          return this.#lastSync;
        });
    return this.#nextSync ?? this.#lastSync;
  }

  async #sync(): Promise<void> {
    this.#hasNews = false;
    try {
      await Promise.all(this.#logs.map(({ file }) => file?.sync()));
    } catch (error) {
      this.#hasNews = true;
      throw error;
    }
  }

  /** Gives up all logs but that of the text which the checkpoint was found to hold; null when there is none. */
  async keep(text: Buffer | null): Promise<void> {
    const path = text && changeLogPath(this.checkpointPath, text);
    const outdated = this.#logs.filter((log) => log.path !== path);
    this.#logs = this.#logs.filter((log) => log.path === path);
    await Promise.all(outdated.map((log) => this.#remove(log)));
  }

  /** Ends the log. What it tells stays when the checkpoint lacks it. */
  async close(): Promise<void> {
    const [logs, isNeeded] = [this.#logs, this.bytes > 0];
    if (isNeeded) await this.settled().catch(() => {});
    this.#logs = [];
    await Promise.all(logs.map((log) => (isNeeded ? close(log) : this.#remove(log))));
  }

  /** One that can't be removed now means nothing any more, and goes at the next start. */
  async #remove(log: Log): Promise<void> {
    await close(log);
    await this.fileSystem.rm(log.path, { force: true }).catch(() => {});
  }
}

const close = async ({ file }: Log): Promise<void> => file?.close().catch(() => {});

/** The steps from one checkpoint to the next, or null when more than the notes are different. */
export function describeDocumentChange(
  before: GroupSyncCheckpoint,
  after: GroupSyncCheckpoint,
): GroupStateDeltaOperation[] | null {
  const steps = createOperations(before, after);
  const isInDocument = ({ path }: GroupStateDeltaOperation) =>
    path[0] === "clearedTexts" || (path[0] === "state" && path[1] === "document" && path.length > 2);
  return steps?.every(isInDocument) ? steps : null;
}

/** Linux has another one after each start. */
const START_ID_PATH = "/proc/sys/kernel/random/boot_id";

/** The clock may be put right by so much while a log lasts. After more than that it counts as another start. */
const SAME_START_MS = 1000;

/**
 * What tells this start of the machine from others: an id, or else the time. Only the id is sure, as a clock without a
 * battery begins with the same time after each power cut.
 */
async function findSystemStart(fileSystem: FileSystem): Promise<string | number> {
  const id = await readIfPresent(START_ID_PATH, fileSystem).catch(() => null);
  return id?.toString().trim() || Math.round(Date.now() - uptime() * 1000);
}

const isSameStart = (noted: unknown, present: string | number): boolean =>
  typeof noted === "number" && typeof present === "number"
    ? Math.abs(noted - present) < SAME_START_MS
    : noted === present;

/**
 * The checkpoint with all that was noted since it got this text, and whether there is a log at all. When the machine has
 * been started anew since, it may have told others more than is left: from now on it writes under another name. Under the
 * former one it would use numbers again that others know, and what they know by them would count as deleted.
 */
export async function readNotedCheckpoint(
  path: string,
  text: Buffer,
  fileSystem: FileSystem,
): Promise<{ value: unknown; hasLog: boolean; hasLostPower: boolean }> {
  const value: unknown = JSON.parse(text.toString());
  const log = await readIfPresent(changeLogPath(path, text), fileSystem);
  const start = await findSystemStart(fileSystem);
  let isKnownStart = false;
  try {
    for (const line of log?.toString().split("\n") ?? []) {
      const noted = JSON.parse(line) as string | number | GroupStateDeltaOperation[];
      if (Array.isArray(noted)) for (const step of noted) takeStep(value, step);
      else isKnownStart = isSameStart(noted, start);
    }
  } catch {
    // The end, or a line that was cut off. After a power cut others may follow that build upon it.
  }
  const hasLostPower = log !== null && !isKnownStart;
  if (hasLostPower && isRecord(value)) value.writer = (isWholeNumber(value.writer) ? value.writer : 0) + 1;
  return { value, hasLog: log !== null, hasLostPower };
}

export function takeStep(checkpoint: unknown, step: GroupStateDeltaOperation): void {
  const name = step.path.at(-1)!;
  let parent = checkpoint;
  for (const member of step.path.slice(0, -1))
    parent = isRecord(parent) && Object.hasOwn(parent, member) ? parent[member] : undefined;
  if (!isRecord(parent)) throw new Error("The change belongs to another checkpoint.");
  // Members without a value aren't written.
  if (step.op === "delete" || step.value === undefined) delete parent[name];
  else parent[name] = step.value;
}

/** Removes the logs of all texts but this one. */
export async function removeOutdatedLogs(
  path: string,
  text: Buffer | null,
  fileSystem: FileSystem,
): Promise<void> {
  const current = text && basename(changeLogPath(path, text));
  const isOutdated = (name: string) =>
    name.startsWith(`${basename(path)}.`) && isChangeLog(name) && name !== current;
  await removeLeftovers(dirname(path), isOutdated, fileSystem);
}
