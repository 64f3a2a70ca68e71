import { type FileSystem, isMissing } from "@vantorel/files";

const RETAINED_STATE_NAMES = new Set([
  "group-sync-v1.json",
  "group-mesh-v1.bin",
  "protocol-v2-peers.bin",
  "relay-state.json",
]);

/**
 * True when the folder holds pins or pairings. The installation is then not new, and a missing identity or key must
 * not be made anew: the paired devices trust the old one. Temporary files and copies don't count.
 */
export async function hasRetainedDesktopState(
  fileSystem: Pick<FileSystem, "readdir">,
  directory: string,
): Promise<boolean> {
  try {
    return (await fileSystem.readdir(directory)).some((name) => RETAINED_STATE_NAMES.has(name));
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}
