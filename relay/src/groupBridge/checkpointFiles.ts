import { basename, dirname } from "node:path";
import {
  createFileOnce,
  type FileSystem,
  isInterruptedWrite,
  readIfPresent,
  realFileSystem,
  removeLeftovers,
  replaceFile,
  syncFolderOf,
} from "@vantorel/files";

/** The checkpoint and what lies beside it. A file is named by its ending; the checkpoint itself has none. */
export class CheckpointFiles {
  constructor(
    readonly path: string,
    readonly fileSystem: FileSystem = realFileSystem,
  ) {}

  /** The parsed content; null when there is no file. */
  async read(ending = ""): Promise<unknown> {
    const bytes = await readIfPresent(this.path + ending, this.fileSystem);
    return bytes && JSON.parse(bytes.toString());
  }

  /** Resolves when the file holds exactly this value, power cut included. A failure leaves the old one. */
  async write(value: unknown, ending = ""): Promise<void> {
    const { fileSystem } = this;
    const path = this.path + ending;
    const text = Buffer.from(JSON.stringify(value));
    await this.#createFolder();
    await replaceFile(path, text, { fileSystem });
    if (!text.equals(await fileSystem.readFile(path)))
      throw new Error("The group checkpoint could not be verified.");
  }

  /** Leaves a file that is there as it is. */
  async writeOnce(value: unknown, ending: string): Promise<void> {
    await this.#createFolder();
    await createFileOnce(this.path + ending, JSON.stringify(value), { fileSystem: this.fileSystem });
  }

  /** Puts the checkpoint aside, under its own name with this ending. */
  async retire(ending: string): Promise<void> {
    await this.fileSystem.rename(this.path, this.path + ending);
    await syncFolderOf(this.path, this.fileSystem);
  }

  async remove(ending: string): Promise<void> {
    await this.fileSystem.rm(this.path + ending, { force: true });
  }

  /** What killed writes have left. Only while nothing is being written. */
  async removeLeftovers(): Promise<void> {
    const isOwn = (name: string) => name.startsWith(`${basename(this.path)}.`) && isInterruptedWrite(name);
    await removeLeftovers(dirname(this.path), isOwn, this.fileSystem);
  }

  async #createFolder(): Promise<void> {
    await this.fileSystem.mkdir(dirname(this.path), { recursive: true, mode: 0o700 });
  }
}
