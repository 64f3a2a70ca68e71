import { basename, dirname } from "node:path";
import type { FileSystem } from "@vantorel/files";
import type { Delays } from "./delays.js";

const fail = (code: string) => Object.assign(new Error(code), { code });

/** Files in memory. With `delays`, to put one in its place takes as long as the test wants. */
export class MemoryDisk {
  readonly #files: Map<string, Buffer>;
  /** Of each file that has grown since it was synced, what it was before. */
  readonly #synced = new Map<string, Buffer>();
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

  /** The same when the power fails. */
  cutPower(): MemoryDisk {
    return new MemoryDisk(this.delays, new Map([...this.#files, ...this.#synced]));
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
    rm: async (path: string) => {
      this.#files.delete(path);
      this.#synced.delete(path);
    },
    mkdir: async () => undefined,
    readFile: async (path: string) => this.#read(path),
    readdir: async (folder: string) =>
      [...this.#files.keys()].filter((path) => dirname(path) === folder).map((path) => basename(path)),
    realpath: async (path: string) => path,
    open: async (path: string, flags?: string) => {
      if (flags === "a") this.#files.set(path, this.#files.get(path) ?? Buffer.alloc(0));
      return {
        path,
        writeFile: async (content: string | Uint8Array) => void this.#files.set(path, Buffer.from(content)),
        chmod: async () => {},
        sync: async () => void this.#synced.delete(path),
        close: async () => {},
      };
    },
    append: ({ path }: { path: string }, content: Buffer) => {
      const before = this.#files.get(path)!;
      if (!this.#synced.has(path)) this.#synced.set(path, before);
      this.#files.set(path, Buffer.concat([before, content]));
    },
  } as unknown as FileSystem;
}
