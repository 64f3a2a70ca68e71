import { createHash } from "node:crypto";
import type { FileHandle } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { type FileSystem, PRIVATE_FILE_MODE, readIfPresent } from "@vantorel/files";
import { isRecord } from "@vantorel/protocol";
import { createOperations, type GroupStateDeltaOperation } from "@vantorel/protocol/group";
import type { GroupSyncCheckpoint } from "./checkpoint.js";

const ENDING = ".changes";

/** A log belongs to exactly one content of the checkpoint: beside any other it means nothing. */
const findLogPath = (checkpointPath: string, text: Buffer): string =>
  `${checkpointPath}.${createHash("sha256").update(text).digest("hex").slice(0, 32)}${ENDING}`;

interface Log {
  readonly path: string;
  readonly file: Promise<FileHandle>;
  bytes: number;
}

/**
 * What has changed in the document since the checkpoint was written. To write that anew at each letter takes as long as
 * all notes together are large. Each change waits for the disk all the same: others drop what a computer says anew under
 * a number that it has used, so it must know after a power cut, too, what it has said.
 */
export class CheckpointLog {
  /** Two while the checkpoint is being written: only the outcome shows which of them counts. */
  #logs: readonly Log[] = [];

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
    const path = findLogPath(this.checkpointPath, text);
    const former = this.#logs.find((log) => log.path === path);
    const log = { path, file: this.#create(path, former), bytes: 0 };
    this.#logs = [...this.#logs.filter((other) => other !== former), log];
    await log.file;
  }

  async #create(path: string, former: Log | undefined): Promise<FileHandle> {
    if (former) await close(former);
    await this.fileSystem.rm(path, { force: true });
    return this.fileSystem.open(path, "as", PRIVATE_FILE_MODE);
  }

  /** After a failure nothing may be appended until the checkpoint was written: the line may be there in part. */
  async append(change: readonly GroupStateDeltaOperation[]): Promise<void> {
    if (this.#logs.length === 0) throw new Error("The group checkpoint has no log.");
    const line = Buffer.from(`${JSON.stringify(change)}\n`);
    await Promise.all(
      this.#logs.map(async (log) => {
        log.bytes += line.length;
        await (await log.file).appendFile(line);
      }),
    );
  }

  /** Gives up all logs but that of the text which the checkpoint was found to hold; null when there is none. */
  async keep(text: Buffer | null): Promise<void> {
    const path = text && findLogPath(this.checkpointPath, text);
    const outdated = this.#logs.filter((log) => log.path !== path);
    this.#logs = this.#logs.filter((log) => log.path === path);
    await Promise.all(outdated.map((log) => this.#remove(log)));
  }

  /** Ends the log. What it tells stays when the checkpoint lacks it. */
  async close(): Promise<void> {
    const [logs, isNeeded] = [this.#logs, this.bytes > 0];
    this.#logs = [];
    await Promise.all(logs.map((log) => (isNeeded ? close(log) : this.#remove(log))));
  }

  /** One that can't be removed now means nothing any more, and goes at the next start. */
  async #remove(log: Log): Promise<void> {
    await close(log);
    await this.fileSystem.rm(log.path, { force: true }).catch(() => {});
  }
}

const close = ({ file }: Log): Promise<void> => file.then((open) => open.close()).catch(() => {});

/** The steps from one checkpoint to the next, or null when more than the document is different. */
export function describeDocumentChange(
  before: GroupSyncCheckpoint,
  after: GroupSyncCheckpoint,
): GroupStateDeltaOperation[] | null {
  const steps = createOperations(before, after);
  const isInDocument = ({ path }: GroupStateDeltaOperation) =>
    path[0] === "state" && path[1] === "document" && path.length > 2;
  return steps?.every(isInDocument) ? steps : null;
}

/** The checkpoint with all that was noted since it got this text. */
export async function readNotedCheckpoint(
  path: string,
  text: Buffer,
  fileSystem: FileSystem,
): Promise<{ value: unknown; hasChanges: boolean }> {
  const value: unknown = JSON.parse(text.toString());
  const lines = (await readIfPresent(findLogPath(path, text), fileSystem))?.toString().split("\n") ?? [];
  let count = 0;
  try {
    for (const line of lines) {
      for (const step of JSON.parse(line) as GroupStateDeltaOperation[]) takeStep(value, step);
      count++;
    }
  } catch {
    // The end, or a line that was cut off: nobody has heard of that change, and none follows it.
  }
  return { value, hasChanges: count > 0 };
}

function takeStep(checkpoint: unknown, step: GroupStateDeltaOperation): void {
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
  const current = text && basename(findLogPath(path, text));
  const names = await fileSystem.readdir(dirname(path)).catch(() => []);
  const outdated = names.filter(
    (name) => name.startsWith(`${basename(path)}.`) && name.endsWith(ENDING) && name !== current,
  );
  await Promise.all(
    outdated.map((name) => fileSystem.rm(join(dirname(path), name), { force: true }).catch(() => {})),
  );
}
