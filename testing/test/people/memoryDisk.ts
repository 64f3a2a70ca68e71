import { basename, dirname } from "node:path";
import type { FileSystem } from "@vantorel/files";
import type { Delays } from "./delays.js";

const fail = (code: string) => Object.assign(new Error(code), { code });

/** Files in memory. With `delays`, to put one in its place takes as long as the test wants, and so does a sync. */
export class MemoryDisk {
  readonly #files: Map<string, Buffer>;
  #isHurried = false;

  constructor(
    readonly delays?: Delays,
    files: ReadonlyMap<string, Buffer> = new Map(),
  ) {
    this.#files = new Map(files);
  }

  /** What the next process finds when this one is killed now. What it still writes doesn't count, and takes no time. */
  kill(): MemoryDisk {
    const left = new MemoryDisk(this.delays, this.#files);
    this.#isHurried = true;
    this.delays?.endAll(this);
    return left;
  }

  #wait(): Promise<void> {
    const { delays } = this;
    return delays && !this.#isHurried
      ? new Promise((resolve) => delays.add(this, resolve))
      : Promise.resolve();
  }

  #read(path: string): Buffer {
    const content = this.#files.get(path);
    if (!content) throw fail("ENOENT");
    return content;
  }

  readonly fileSystem = {
    link: async (from: string, to: string) => {
      await this.#wait();
      if (this.#files.has(to)) throw fail("EEXIST");
      this.#files.set(to, this.#read(from));
    },
    rename: async (from: string, to: string) => {
      await this.#wait();
      this.#files.set(to, this.#read(from));
      this.#files.delete(from);
    },
    rm: async (path: string) => void this.#files.delete(path),
    mkdir: async () => undefined,
    readFile: async (path: string) => this.#read(path),
    readdir: async (folder: string) =>
      [...this.#files.keys()].filter((path) => dirname(path) === folder).map((path) => basename(path)),
    realpath: async (path: string) => path,
    open: async (path: string) => ({
      writeFile: async (content: string | Uint8Array) => void this.#files.set(path, Buffer.from(content)),
      chmod: async () => {},
      sync: () => this.#wait(),
      close: async () => {},
    }),
  } as unknown as FileSystem;
}
