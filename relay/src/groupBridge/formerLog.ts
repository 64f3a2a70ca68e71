import { basename, dirname } from "node:path";
import { changeLogPath, type FileSystem, isChangeLog, readIfPresent, removeLeftovers } from "@vantorel/files";
import { isRecord, isWholeNumber } from "@vantorel/protocol";
import { applyOperations, type GroupStateDeltaOperation } from "@vantorel/protocol/group";

/** The checkpoint after a change as earlier versions told it. Throws where the steps belong to another one. */
export function takeFormerSteps(checkpoint: unknown, steps: readonly GroupStateDeltaOperation[]): unknown {
  // A member that got no value was written without one.
  const written = steps.filter((step) => step.op === "delete" || step.value !== undefined);
  // Nobody sends it, so its size doesn't count.
  const next = applyOperations({ value: checkpoint, bytes: 0 }, written);
  if (!next) throw new Error("The change belongs to another checkpoint.");
  return next.value;
}

// Some had a log of their own beside the checkpoint. One that was killed has left it there.

/** The checkpoint of that text with all that was noted in such a log. */
export async function readFormerLog(path: string, text: Buffer, fileSystem: FileSystem): Promise<unknown> {
  let value: unknown = JSON.parse(text.toString());
  const log = await readIfPresent(changeLogPath(path, text), fileSystem);
  if (!log) return value;
  try {
    for (const line of log.toString().split("\n")) {
      const noted: unknown = JSON.parse(line);
      if (Array.isArray(noted)) value = takeFormerSteps(value, noted);
    }
  } catch {
    // The end, or a line that was cut off. After a power cut others may follow that build upon it.
  }
  // Other computers heard of changes before they were safe. Under another name, no number stands for two of them.
  return isRecord(value) ? { ...value, writer: (isWholeNumber(value.writer) ? value.writer : 0) + 1 } : value;
}

export const removeFormerLogs = (path: string, fileSystem: FileSystem): Promise<void> =>
  removeLeftovers(
    dirname(path),
    (name) => name.startsWith(`${basename(path)}.`) && isChangeLog(name),
    fileSystem,
  );
