import { type FileSystem, isMissing } from "@vantorel/files";

/** What lies in the application-data folder. Other releases look for the same names. */

export const DESKTOP_IDENTITY_FILE_NAME = "installation-identity.v1.bin";
export const CRYPTO_IDENTITY_FILE_NAME = "protocol-v2-identity.bin";
export const SECURE_PEER_FILE_NAME = "protocol-v2-peers.bin";
export const RELAY_STATE_FILE_NAME = "relay-state.json";
export const ASSET_FOLDER_NAME = "assets";
export const GROUP_CHECKPOINT_FILE_NAME = "group-sync-v1.json";
export const MESH_JOURNAL_FILE_NAME = "group-mesh-v1.bin";
export const PIN_BOARD_PLACEMENT_FILE_NAME = "pin-board-window-state.json";
export const LIVE_NOTE_PLACEMENT_FILE_NAME = "live-note-window-state.json";
/** What the windows have in their storage, for the case that the browser dies. */
export const STORED_RECORDS_FILE_NAME = "window-storage.v1.json";
/** What they have stored since that file was written. */
export const STORED_CHANGES_FILE_NAME = `${STORED_RECORDS_FILE_NAME}.changes`;
/** The marker of a reset that the next start has to complete. */
export const RESET_FILE = "app-reset-pending.v1.json";

/** Pins and pairings. */
export const RETAINED_STATE_FILES: readonly string[] = [
  RELAY_STATE_FILE_NAME,
  GROUP_CHECKPOINT_FILE_NAME,
  MESH_JOURNAL_FILE_NAME,
  SECURE_PEER_FILE_NAME,
];

/**
 * True when the folder holds pins or pairings. The installation is then not new, and a missing identity or key must
 * not be made anew: the paired devices trust the old one. Temporary files and copies don't count.
 */
export async function hasRetainedDesktopState(
  fileSystem: Pick<FileSystem, "readdir">,
  directory: string,
): Promise<boolean> {
  try {
    return (await fileSystem.readdir(directory)).some((name) => RETAINED_STATE_FILES.includes(name));
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}
