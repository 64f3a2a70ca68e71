import { basename, dirname } from "node:path";
import { changeLogPath, type FileSystem, isChangeLog, readIfPresent, removeLeftovers } from "@vantorel/files";
import { isRecord, isWholeNumber } from "@vantorel/protocol";
import type { GroupStateDeltaOperation } from "@vantorel/protocol/group";
import { takeStep } from "./checkpointChanges.js";

// Earlier versions had a log of their own beside the checkpoint. One that was killed has left it there.

/** The checkpoint of that text with all that was noted in such a log. */
export async function readFormerLog(path: string, text: Buffer, fileSystem: FileSystem): Promise<unknown> {
  const value: unknown = JSON.parse(text.toString());
  const log = await readIfPresent(changeLogPath(path, text), fileSystem);
  if (!log) return value;
  try {
    for (const line of log.toString().split("\n")) {
      const noted: unknown = JSON.parse(line);
      if (Array.isArray(noted)) for (const step of noted as GroupStateDeltaOperation[]) takeStep(value, step);
    }
  } catch {
    // The end, or a line that was cut off. After a power cut others may follow that build upon it.
  }
  // Other computers heard of changes before they were safe. Under another name, no number stands for two of them.
  if (isRecord(value)) value.writer = (isWholeNumber(value.writer) ? value.writer : 0) + 1;
  return value;
}

export const removeFormerLogs = (path: string, fileSystem: FileSystem): Promise<void> =>
  removeLeftovers(
    dirname(path),
    (name) => name.startsWith(`${basename(path)}.`) && isChangeLog(name),
    fileSystem,
  );
