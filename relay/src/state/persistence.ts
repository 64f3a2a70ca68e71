import { mkdir } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { type FileSystem, isFormerLog, isInterruptedWrite, removeLeftovers } from "@vantorel/files";
import { SerialQueue } from "@vantorel/protocol";
import type { Rooms } from "../model/room.js";
import { ChangeLog } from "./changeLog.js";
import type { StoredRooms } from "./stateFile.js";

/** A burst of changes makes one write, this long after the last of them. */
export const PERSISTENCE_DEBOUNCE_MS = 200;

/** A full disk may have room again without anybody changing anything here. */
export const PERSISTENCE_RETRY_MS = 30_000;

/** What decides when the rooms are written. */
export interface Persistence {
  readonly changes: ChangeLog;
  /** One write of the state file after the other. */
  readonly queue: SerialQueue;
  /** The scheduled write. */
  timer?: NodeJS.Timeout;
  /** The next attempt after a write that failed; none when the last one went well. */
  retryTimer?: NodeJS.Timeout;
  /** A write that hasn't begun yet. */
  waitingWrite?: Promise<void>;
}

/** The part of the relay's state that is written. Without `persistence` none of the functions does anything. */
export interface PersistentState {
  readonly rooms: Rooms;
  readonly closing: boolean;
  readonly persistence?: Persistence;
}

/** Goes on with the rooms that were loaded, and tidies up beside the state file. */
export async function openPersistence(
  stateFile: string,
  stored: StoredRooms,
  files?: FileSystem,
): Promise<Persistence> {
  // The first change is noted before the first write makes the folder.
  await mkdir(dirname(stateFile), { recursive: true }).catch(() => {});
  const isOutdated = (name: string) =>
    isInterruptedWrite(name) || (!stored.needsFormerLog && isFormerLog(name));
  await removeLeftovers(
    dirname(stateFile),
    (name) => name.startsWith(`${basename(stateFile)}.`) && isOutdated(name),
  );
  return { changes: new ChangeLog(stateFile, stored, files), queue: new SerialQueue() };
}

/** Relays with changes that aren't noted yet. */
const changed = new Set<PersistentState>();

/** Notes all changes, which outlive the process from then on. Call it before anybody outside can hear of them. */
export function noteChanges(): void {
  const relays = [...changed];
  changed.clear();
  for (const relay of relays) {
    const { changes, retryTimer } = relay.persistence!;
    changes.note(relay.rooms);
    if (changes.isLong && !retryTimer) void persistNow(relay);
  }
}

/** Has what has changed noted when the relay has handled all that it has read, and the state file written soon. Closing ends with that. */
export function schedulePersistence(relay: PersistentState): void {
  const { persistence } = relay;
  if (!persistence) return;
  if (changed.size === 0) process.nextTick(noteChanges);
  changed.add(relay);
  if (relay.closing) return;
  persistence.timer ??= setTimeout(() => {
    persistence.timer = undefined;
    void persistNow(relay);
  }, PERSISTENCE_DEBOUNCE_MS).unref();
  persistence.timer.refresh();
}

/** Resolves when a write that began after this call has ended; a failure is logged, never thrown. */
export async function persistNow(relay: PersistentState): Promise<void> {
  const { persistence } = relay;
  if (!persistence) return;
  // One that has not begun yet will take in everything up to now.
  persistence.waitingWrite ??= persistence.queue
    .run(() => {
      persistence.waitingWrite = undefined;
      return writeRooms(relay, persistence);
    })
    .catch((error) => console.warn("Vantorel could not persist relay state:", error));
  await persistence.waitingWrite;
}

/** Forgets a write that was scheduled and has not begun. */
export function cancelScheduledPersistence({ persistence }: PersistentState): void {
  if (!persistence) return;
  clearTimeout(persistence.retryTimer);
  clearTimeout(persistence.timer);
  persistence.retryTimer = undefined;
  persistence.timer = undefined;
}

async function writeRooms(relay: PersistentState, persistence: Persistence): Promise<void> {
  const { rooms } = relay;
  const { changes } = persistence;
  clearTimeout(persistence.retryTimer);
  try {
    await changes.store(rooms);
    persistence.retryTimer = undefined;
  } catch (error) {
    if (!relay.closing)
      persistence.retryTimer = setTimeout(() => persistNow(relay), PERSISTENCE_RETRY_MS).unref();
    throw error;
  } finally {
    if (relay.closing) await changes.close();
  }
  // What came beside a change that waits for its group isn't stored yet.
  if ([...rooms.values()].some(({ sharing }) => sharing?.before)) schedulePersistence(relay);
}
