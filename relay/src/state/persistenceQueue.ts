import { basename, dirname } from "node:path";
import { type FileSystem, isInterruptedWrite, removeLeftovers } from "@vantorel/files";
import type { PersistenceOperations, RelayState } from "../context.js";
import { ChangeLog } from "./changeLog.js";
import { encodeRelayState, readOptionalRelayStateBytes, writeStateFile } from "./stateFile.js";

/** A burst of changes makes one write, this long after the last of them. */
export const PERSISTENCE_DEBOUNCE_MS = 200;

const withoutStateFile: PersistenceOperations = {
  schedulePersistence() {},
  async persistNow() {},
  async enqueuePersistenceOperation() {},
  beginDesktopShadowPersistence: () => () => {},
  cancelScheduledPersistence() {},
};

/** Decides when the rooms are written. Call it when they are loaded: it tidies up beside the state file. */
export async function createPersistence(
  context: Pick<RelayState, "rooms" | "closing"> & { options: { stateFile?: string } },
  files?: FileSystem,
): Promise<PersistenceOperations> {
  const { rooms, options } = context;
  const { stateFile } = options;
  if (!stateFile) return withoutStateFile;
  const changes = new ChangeLog(stateFile, (await readOptionalRelayStateBytes(stateFile)) ?? "");
  const isBesideIt = (name: string) => name.startsWith(`${basename(stateFile)}.`);
  await removeLeftovers(
    dirname(stateFile),
    (name) => isBesideIt(name) && (isInterruptedWrite(name) || changes.isOutdated(name)),
  );

  let queue: Promise<void> = Promise.resolve();
  let waitingWrite: Promise<void> | undefined;
  let timer: NodeJS.Timeout | undefined;
  let openDeferrals = 0;
  let isDeferred = false;

  async function writeRooms(): Promise<void> {
    changes.note(rooms);
    const text = encodeRelayState(rooms);
    const settle = changes.follow(text, rooms);
    try {
      await writeStateFile(stateFile!, text, files);
    } catch (error) {
      // The new text may be in place already.
      await attachChanges();
      throw error;
    }
    settle();
    if (context.closing) changes.close();
  }

  /** Goes on beside what the state file holds now, whoever wrote it. */
  async function attachChanges(): Promise<void> {
    // Where the file can't be read, the notes go on beside each text that it may hold.
    const text = await readOptionalRelayStateBytes(stateFile!).catch(() => undefined);
    if (text === undefined) return;
    changes.attach(text ?? "");
    changes.note(rooms);
  }

  function enqueue(operation: () => Promise<void>): Promise<void> {
    const run = queue.then(operation);
    queue = run.catch((error) => console.warn("Vantorel could not persist relay state:", error));
    return run;
  }

  const operations: PersistenceOperations = {
    enqueuePersistenceOperation: (operation) => enqueue(() => operation().finally(attachChanges)),
    persistNow() {
      // One that has not begun yet will take in everything up to now.
      waitingWrite ??= enqueue(async () => {
        waitingWrite = undefined;
        await writeRooms();
      }).catch(() => {});
      return waitingWrite;
    },
    schedulePersistence() {
      if (context.closing) return;
      changes.note(rooms);
      if (openDeferrals > 0) {
        isDeferred = true;
        return;
      }
      timer ??= setTimeout(() => {
        timer = undefined;
        void operations.persistNow();
      }, PERSISTENCE_DEBOUNCE_MS).unref();
      timer.refresh();
    },
    cancelScheduledPersistence() {
      clearTimeout(timer);
      timer = undefined;
    },
    beginDesktopShadowPersistence() {
      openDeferrals++;
      if (timer) {
        operations.cancelScheduledPersistence();
        isDeferred = true;
      }
      return () => {
        openDeferrals = Math.max(0, openDeferrals - 1);
        if (openDeferrals > 0 || !isDeferred) return;
        isDeferred = false;
        operations.schedulePersistence();
      };
    },
  };
  return operations;
}
