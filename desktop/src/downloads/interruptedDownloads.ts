import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryDownloadEnd } from "./downloadMetadata.js";

const NOTE = "unfinished-download-";

/**
 * Notes in the application-data folder that a file is being written in one of the user's own, where nobody would
 * look for it after a crash. Resolves to what takes the note back. Saving works without the note too.
 */
export async function noteDownload(
  userData: string,
  id: string,
  temporaryPath: string,
): Promise<() => Promise<void>> {
  const note = join(userData, NOTE + id);
  await writeFile(note, temporaryPath, { flag: "wx", mode: 0o600 }).catch(() => {});
  return () => rm(note, { force: true }).catch(() => {});
}

/** Removes the files that a killed application left unfinished. Call it once at start, before any download. */
export async function removeInterruptedDownloads(userData: string): Promise<void> {
  for (const name of await readdir(userData).catch(() => [])) {
    if (!name.startsWith(NOTE)) continue;
    const note = join(userData, name);
    const path = await readFile(note, "utf8").catch(() => "");
    // The note may have been cut short too: half a path could name another file.
    if (path.endsWith(temporaryDownloadEnd(name.slice(NOTE.length))))
      await rm(path, { force: true }).catch(() => {});
    await rm(note, { force: true }).catch(() => {});
  }
}
