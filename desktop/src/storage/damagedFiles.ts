import { join } from "node:path";
import { errorCode, type FileSystem, isMissing, realFileSystem, syncFolderOf } from "@vantorel/files";

/** Whatever keeps a file from being read has a code, and says nothing about the content, which may be whole. */
function isAboutContent(error: unknown): boolean {
  const code = errorCode(error);
  if (code !== undefined) return String(code).endsWith("_CORRUPT");
  return !(error instanceof Error && error.cause) || isAboutContent(error.cause);
}

/** The names of the files whose content makes no sense to those who read it. Other failures are theirs to tell. */
export async function findDamagedFiles(files: Readonly<Record<string, () => unknown>>): Promise<string[]> {
  const damaged: string[] = [];
  for (const [name, read] of Object.entries(files))
    try {
      await read();
    } catch (error) {
      if (isAboutContent(error)) damaged.push(name);
    }
  return damaged;
}

/** Gives files of a folder, as far as they are there, names by which nobody looks for them. */
export async function putAside(
  folder: string,
  names: readonly string[],
  now = Date.now(),
  fileSystem: FileSystem = realFileSystem,
): Promise<void> {
  for (const name of new Set(names))
    await fileSystem.rename(join(folder, name), join(folder, `${name}.damaged-${now}`)).catch((error) => {
      if (!isMissing(error)) throw error;
    });
  await syncFolderOf(join(folder, "any"), fileSystem);
}
