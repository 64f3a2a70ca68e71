import { basename, dirname } from "node:path";
import type { FileSystem } from "@vantorel/files";
import type { Random } from "@vantorel/testing";
import type { Delays } from "./delays.js";

const fail = (code: string) => Object.assign(new Error(code), { code });

/** Linux has another text there after each start of the machine. */
const START_ID_PATH = "/proc/sys/kernel/random/boot_id";

/** Files in memory. With `delays`, to put one in its place takes as long as the test wants, and so does a sync. */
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
    this.#end();
    return left;
  }

  /** The same when the power fails. By chance the disk has some of what wasn't synced. */
  cutPower(random: Random = () => 0): MemoryDisk {
    const left = new Map(this.#files);
    for (const [path, { length }] of this.#synced) {
      const content = left.get(path)!;
      left.set(path, content.subarray(0, length + Math.floor(random() * (content.length - length + 1))));
    }
    left.set(START_ID_PATH, Buffer.from(`${left.get(START_ID_PATH) ?? "start "}+`));
    this.#end();
    return new MemoryDisk(this.delays, left);
  }

  #end(): void {
    this.#isHurried = true;
    this.delays?.endAll(this);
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
        sync: async () => {
          const content = this.#files.get(path);
          await this.#wait();
          if (this.#files.get(path) === content) this.#synced.delete(path);
          else if (content && this.#synced.has(path)) this.#synced.set(path, content);
        },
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
