import * as nodeFiles from "node:fs/promises";
import type { StateFiles } from "../../src/state/atomicFile.js";

/** The real file system, which counts the files that were put in place and can keep one waiting. */
export function countWrites() {
  const watched = { writes: 0, isAtWork: false, hold: Promise.resolve() };
  const files: StateFiles = {
    ...nodeFiles,
    async rename(from, to) {
      if (watched.isAtWork) throw new Error("Two writes overlap.");
      watched.isAtWork = true;
      await watched.hold;
      await nodeFiles.rename(from, to);
      watched.isAtWork = false;
      watched.writes++;
    },
  };
  return Object.assign(watched, { files });
}
