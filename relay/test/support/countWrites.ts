import { type FileSystem, realFileSystem } from "@vantorel/files";

/** The real file system, which counts the state files that were put in place and can keep one waiting. */
export function countWrites() {
  const watched = { writes: 0, isAtWork: false, hold: Promise.resolve() };
  const files: FileSystem = {
    ...realFileSystem,
    async rename(from, to) {
      if (watched.isAtWork) throw new Error("Two writes overlap.");
      watched.isAtWork = true;
      await watched.hold;
      await realFileSystem.rename(from, to);
      watched.isAtWork = false;
      watched.writes++;
    },
  };
  return Object.assign(watched, { files });
}
