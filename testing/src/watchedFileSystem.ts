/*
 * Wraps the real file system so that a test can read the order of the steps and make one of them
 * fail. Each wrapped call notes its step first and throws before the real work, so a failed step
 * is in the list too.
 */
import { type FileSystem, realFileSystem } from "@vantorel/files";

export type FileStep = "open" | "write" | "sync" | "rename" | "link" | "sync folder";

/** The real file system, which notes each step of a write and fails the one that `failing` names, as a disk would. */
export function watchFileSystem(failing: { step?: FileStep; code: string } = { code: "ENOSPC" }) {
  const steps: FileStep[] = [];
  const take = (step: FileStep) => {
    steps.push(step);
    if (failing.step === step) throw Object.assign(new Error(step), { code: failing.code });
  };
  const fileSystem: FileSystem = {
    ...realFileSystem,
    async open(path, flags, mode) {
      const isFolder = flags === "r";
      if (!isFolder) take("open");
      const file = await realFileSystem.open(path, flags, mode);
      const { writeFile: write, sync } = file;
      file.writeFile = async (...args) => {
        // A failing write leaves "half" in the file before it throws, as a disk that fills up
        // midway would.
        if (failing.step === "write") await write.call(file, "half");
        take("write");
        return write.call(file, ...args);
      };
      file.sync = async () => {
        take(isFolder ? "sync folder" : "sync");
        return sync.call(file);
      };
      return file;
    },
    async rename(from, to) {
      take("rename");
      return realFileSystem.rename(from, to);
    },
    async link(from, to) {
      take("link");
      return realFileSystem.link(from, to);
    },
  };
  // `failing` is the object that each step looks at, so changing its `step` later takes effect at
  // once.
  return { fileSystem, steps, failing };
}
