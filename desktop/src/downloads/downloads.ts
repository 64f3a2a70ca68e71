import { execFile } from "node:child_process";
import { createHash, type Hash, randomBytes } from "node:crypto";
import { type FileHandle, open, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import type { Dialogs, ShellWindow } from "@vantorel/shell";
import type { ChannelHandlers } from "../bridge/register.js";
import { safeDownloadName, temporaryDownloadName, validDownloadMetadata } from "./downloadMetadata.js";
import { noteDownload } from "./interruptedDownloads.js";

const MAX_CHUNK_BYTES = 64 * 1024;
const ID_BYTES = 18;

interface Download {
  /** The only window that may go on with it. */
  readonly sender: ShellWindow;
  readonly destinationPath: string;
  readonly temporaryPath: string;
  /** Once there is no temporary file any more. */
  forget(): Promise<void>;
  readonly handle: FileHandle;
  readonly expectedBytes: number;
  readonly expectedSha256: string;
  readonly hash: Hash;
  receivedBytes: number;
  nextIndex: number;
  /** A chunk is being written; another one would land on the same place. */
  writing: boolean;
  /** Set when its page has sent everything: from then on nobody can stop it. */
  saving?: Promise<void>;
}

/**
 * Files that pages save to disk. A page sends the bytes in order; only a file that is whole, verified and marked gets
 * the name that the user chose, and a failed one leaves nothing behind.
 */
export class Downloads {
  readonly #dialogs: Pick<Dialogs, "save">;
  readonly #userData: string;
  readonly #mark: typeof markDownloadedFile;
  readonly #active = new Map<unknown, Download>();

  constructor(
    { dialogs, userData }: { dialogs: Pick<Dialogs, "save">; userData: string },
    mark = markDownloadedFile,
  ) {
    this.#dialogs = dialogs;
    this.#userData = userData;
    this.#mark = mark;
  }

  /** Downloads that have neither finished nor been cancelled. */
  get count(): number {
    return this.#active.size;
  }

  async begin(
    sender: ShellWindow,
    metadata: unknown,
  ): Promise<{ canceled: true } | { canceled: false; id: string }> {
    if (!validDownloadMetadata(metadata)) throw new Error("invalid_download_metadata");
    const name = safeDownloadName(metadata.name);
    const destinationPath = await this.#dialogs.save(sender, "Save Vantorel attachment", name);
    if (!destinationPath) return { canceled: true };
    const id = randomBytes(ID_BYTES).toString("base64url");
    const temporaryPath = join(
      dirname(destinationPath),
      temporaryDownloadName(basename(destinationPath), id),
    );
    const forget = await noteDownload(this.#userData, id, temporaryPath);
    const handle = await open(temporaryPath, "wx", 0o600).catch(async (error) => {
      await forget();
      throw error;
    });
    this.#active.set(id, {
      sender,
      destinationPath,
      temporaryPath,
      forget,
      handle,
      expectedBytes: metadata.byteLength,
      expectedSha256: metadata.sha256.toLowerCase(),
      hash: createHash("sha256"),
      receivedBytes: 0,
      nextIndex: 0,
      writing: false,
    });
    return { canceled: false, id };
  }

  async append(sender: ShellWindow, id: unknown, index: unknown, bytes: unknown): Promise<true> {
    const download = this.#find(sender, id);
    if (!download || download.writing || index !== download.nextIndex || !(bytes instanceof Uint8Array))
      throw new Error("invalid_download_chunk");
    if (bytes.length > MAX_CHUNK_BYTES || download.receivedBytes + bytes.length > download.expectedBytes) {
      await this.cancelDesktopDownload(id);
      throw new Error("invalid_download_chunk");
    }
    download.writing = true;
    try {
      await writeWhole(download.handle, bytes, download.receivedBytes);
    } finally {
      download.writing = false;
    }
    download.hash.update(bytes);
    download.receivedBytes += bytes.length;
    download.nextIndex++;
    return true;
  }

  async finish(sender: ShellWindow, id: unknown): Promise<{ saved: true }> {
    const download = this.#find(sender, id);
    if (!download) throw new Error("invalid_download_session");
    download.saving = this.#save(download).finally(() => this.#active.delete(id));
    await download.saving;
    return { saved: true };
  }

  async #save(download: Download): Promise<void> {
    const { handle, temporaryPath, destinationPath } = download;
    try {
      try {
        await handle.sync();
      } finally {
        await handle.close();
      }
      if (
        download.receivedBytes !== download.expectedBytes ||
        download.hash.digest("hex") !== download.expectedSha256
      )
        throw new Error("download_integrity_failed");
      await this.#mark(temporaryPath);
      await rename(temporaryPath, destinationPath); // an older file stands until the new one takes its place
    } catch (error) {
      await remove(temporaryPath);
      throw error;
    } finally {
      await download.forget();
    }
  }

  async cancel(sender: ShellWindow, id: unknown): Promise<boolean> {
    return this.#find(sender, id) !== undefined && this.cancelDesktopDownload(id);
  }

  /** Drops a download and its file, whoever began it. False when there is none; one that is being saved ends first. */
  async cancelDesktopDownload(id: unknown): Promise<boolean> {
    const download = this.#active.get(id);
    if (!download) return false;
    if (download.saving !== undefined) {
      await download.saving.catch(() => {}); // its page is told
      return false;
    }
    this.#active.delete(id);
    await download.handle.close().catch(() => {});
    await remove(download.temporaryPath);
    await download.forget();
    return true;
  }

  /** Resolves when nothing is written any more. */
  async cancelAll(): Promise<void> {
    await Promise.all([...this.#active.keys()].map((id) => this.cancelDesktopDownload(id)));
  }

  #find(sender: ShellWindow, id: unknown): Download | undefined {
    const download = this.#active.get(id);
    return download?.sender === sender && download.saving === undefined ? download : undefined;
  }
}

const remove = (path: string) => rm(path, { force: true }).catch(() => {});

/** A full disk may take a part of the bytes before it refuses the rest. */
async function writeWhole(handle: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  for (let at = 0; at < bytes.length; )
    at += (await handle.write(bytes, at, bytes.length - at, position + at)).bytesWritten;
}

/** Tells the operating system that a file came from outside, so that it warns before running it. */
export async function markDownloadedFile(pathname: string, platform = process.platform): Promise<void> {
  if (platform === "win32") await writeFile(`${pathname}:Zone.Identifier`, "[ZoneTransfer]\r\nZoneId=3\r\n"); // 3: the Internet
  if (platform === "darwin") {
    const seconds = Math.floor(Date.now() / 1000).toString(16);
    const value = `0081;${seconds};Vantorel;`;
    await promisify(execFile)("/usr/bin/xattr", ["-w", "com.apple.quarantine", value, pathname]);
  }
}

export const createDownloadRequests = (downloads: Downloads) =>
  ({
    "vantorel:download-begin": (sender, metadata) => downloads.begin(sender, metadata),
    "vantorel:download-append": (sender, id, index, bytes) => downloads.append(sender, id, index, bytes),
    "vantorel:download-finish": (sender, id) => downloads.finish(sender, id),
    "vantorel:download-cancel": (sender, id) => downloads.cancel(sender, id),
  }) satisfies Partial<ChannelHandlers>;
