import { rm } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import {
  type FileSystem,
  isMissing,
  readIfPresent,
  realFileSystem,
  replaceFile,
  syncFolderOf,
} from "@vantorel/files";
import type { RelayServerHandle } from "@vantorel/relay";
import type { DesktopShell } from "@vantorel/shell";
import {
  ASSET_FOLDER_NAME,
  CRYPTO_IDENTITY_FILE_NAME,
  DESKTOP_IDENTITY_FILE_NAME,
  LIVE_NOTE_PLACEMENT_FILE_NAME,
  PIN_BOARD_PLACEMENT_FILE_NAME,
  RESET_FILE,
  RETAINED_STATE_FILES,
  STORED_CHANGES_FILE_NAME,
  STORED_RECORDS_FILE_NAME,
} from "../storage/dataFiles.js";

/** Removed together with their temporary files, copies and archives, whose names begin with them. */
const REMOVED_FILES = [
  ...RETAINED_STATE_FILES,
  PIN_BOARD_PLACEMENT_FILE_NAME,
  LIVE_NOTE_PLACEMENT_FILE_NAME,
  STORED_RECORDS_FILE_NAME,
  STORED_CHANGES_FILE_NAME,
];

export interface ResetState {
  /** Start-up has come to its end, with or without a relay. */
  readonly hasStarted: boolean;
  readonly relay: RelayServerHandle | null;
  /** The identity can't be read and never will be. */
  readonly isIdentityLost: boolean;
}

/**
 * What erases pins and pairings by starting the application anew. Callers at the same time share one reset. A relay
 * leaves its group first; without one there is nobody to tell, and the reset may be the only repair.
 */
export function createAppReset(
  shell: Pick<DesktopShell, "userData" | "relaunch" | "quit">,
  state: ResetState,
): () => Promise<void> {
  let task: Promise<void> | null = null;

  async function reset(): Promise<void> {
    if (!state.hasStarted) throw new Error("Wait for Vantorel to finish opening, then try again.");
    await state.relay?.prepareForDataReset();
    // Otherwise a reset keeps it. Killed here, the next start finds no identity and offers the reset again.
    if (state.isIdentityLost)
      for (const name of [DESKTOP_IDENTITY_FILE_NAME, CRYPTO_IDENTITY_FILE_NAME])
        await rm(join(shell.userData, name), { force: true });
    await requestAppReset(shell.userData);
    shell.relaunch(); // the next process wipes, when no writer of this one is left
    shell.quit();
  }

  return () => {
    task ??= reset().catch((error) => {
      task = null;
      throw error;
    });
    return task;
  };
}

/** Asks the next start for a reset; durable once resolved. Nothing is wiped yet: writers may still run. */
export function requestAppReset(directory: string, fileSystem?: FileSystem): Promise<void> {
  return replaceFile(join(directory, RESET_FILE), Buffer.from(JSON.stringify({ version: 1 })), {
    fileSystem,
  });
}

/**
 * Wipes pins and pairings when a reset was requested; the installation's identity and key stay. Runs at start, before
 * anything else writes. False when no reset is pending. After a failure the marker stands and the next start tries
 * again.
 */
export async function completeAppReset(
  directory: string,
  browserSession: Pick<DesktopShell, "clearPageData">,
  fileSystem: FileSystem = realFileSystem,
): Promise<boolean> {
  const root = await fileSystem.realpath(directory).catch((error) => {
    if (isMissing(error)) return null; // the very first start
    throw error;
  });
  if (root === null) return false;
  const marker = join(root, RESET_FILE);
  const request = await readIfPresent(marker, fileSystem);
  if (!request) return false;
  if (JSON.parse(Buffer.from(request).toString("utf8"))?.version !== 1)
    throw new Error("Invalid app reset request.");

  await browserSession.clearPageData();
  for (const name of await fileSystem.readdir(root)) {
    if (name !== ASSET_FOLDER_NAME && !REMOVED_FILES.some((file) => name.startsWith(file))) continue;
    const path = resolve(root, name);
    if (dirname(path) !== root) throw new Error("Invalid app reset path.");
    await fileSystem.rm(path, { recursive: true, force: true });
  }
  // In this order a power cut can neither bring wiped state back nor leave a marker that wipes newer state.
  await syncFolderOf(marker, fileSystem);
  await fileSystem.rm(marker);
  await syncFolderOf(marker, fileSystem);
  return true;
}
