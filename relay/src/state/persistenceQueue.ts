import type { PersistenceOperations, RelayState } from "../context.js";
import { removeLeftovers, replaceFile, type StateFiles } from "./atomicFile.js";
import { ChangeLog, isChangeLog } from "./changeLog.js";
import { encodeRelayState, readOptionalRelayStateBytes } from "./stateFile.js";

/** A burst of changes makes one write, this long after the last of them. */
export const PERSISTENCE_DEBOUNCE_MS = 200;
/** Notes of an endless burst are folded into the state file before they fill the disk. */
const MAX_NOTED_BYTES = 64 * 1024 * 1024;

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
  files?: StateFiles,
): Promise<PersistenceOperations> {
  const { rooms, options } = context;
  const { stateFile } = options;
  if (!stateFile) return withoutStateFile;
  await removeLeftovers(stateFile, isChangeLog);
  const changes = new ChangeLog(stateFile, (await readOptionalRelayStateBytes(stateFile)) ?? "");

  let queue: Promise<void> = Promise.resolve();
  let waitingWrite: Promise<void> | undefined;
  let timer: NodeJS.Timeout | undefined;
  let openDeferrals = 0;
  let isDeferred = false;

  async function writeRooms(): Promise<void> {
    changes.note(rooms);
    const text = encodeRelayState(rooms);
    const settle = changes.follow(text);
    try {
      await replaceFile(stateFile!, text, ".tmp", files);
      settle(true);
    } catch (error) {
      settle(false);
      throw error;
    }
  }

  const operations: PersistenceOperations = {
    enqueuePersistenceOperation(operation) {
      const run = queue.then(operation);
      queue = run.catch((error) => console.warn("Vantorel could not persist relay state:", error));
      return run;
    },
    persistNow() {
      // One that has not begun yet will take in everything up to now.
      waitingWrite ??= operations
        .enqueuePersistenceOperation(() => {
          waitingWrite = undefined;
          return writeRooms();
        })
        .catch(() => {});
      return waitingWrite;
    },
    schedulePersistence() {
      if (context.closing) return;
      changes.note(rooms);
      if (openDeferrals > 0) {
        isDeferred = true;
        return;
      }
      if (changes.size > MAX_NOTED_BYTES) void operations.persistNow();
      clearTimeout(timer);
      timer = setTimeout(() => {
        timer = undefined;
        void operations.persistNow();
      }, PERSISTENCE_DEBOUNCE_MS).unref();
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
