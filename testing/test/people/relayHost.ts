import { cpSync, readdirSync, readFileSync, statSync, truncateSync } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { basename, join } from "node:path";
import { type FileSystem, realFileSystem } from "@vantorel/files";
import { createRelayServer, type RelayServerHandle } from "@vantorel/relay";
import type { RelayServerOptions } from "@vantorel/relay/model/options";
import type { CreateSecureGateway, SecureGatewayHost } from "@vantorel/relay/model/secureGateway";
import type { RelayServices } from "@vantorel/relay/relayServices";
import { type Random, temporaryFolder } from "@vantorel/testing";
import type { Delays } from "./delays.js";
import { Link } from "./link.js";
import { findTakenMarks } from "./takenMarks.js";

const isChangeLog = (path: string) => path.endsWith(".changes");

/** A log without the blanks that keep a place for more. */
const readLines = (path: string) => Buffer.from(readFileSync(path, "latin1").trimEnd(), "latin1");

/** The real relay, reached over links in memory. It can be closed or killed, and starts again with its own files. */
export class RelayHost {
  #relay!: RelayServerHandle;
  #host!: SecureGatewayHost;
  #folder!: Awaited<ReturnType<typeof temporaryFolder>>;
  links: Link[] = [];
  isDown = false;
  /** What the last power cut has taken from the disk. */
  takenMarks: readonly string[] = [];
  /** What each change log had at its last sync. A log that has begun anew since has other lines. */
  #synced = new Map<string, Buffer>();

  private constructor(
    readonly now: () => number,
    readonly more: RelayServerOptions,
    readonly services: Partial<RelayServices>,
    readonly delays?: Delays,
  ) {}

  static async open(
    now: () => number,
    more: RelayServerOptions = {},
    services: Partial<RelayServices> = {},
    delays?: Delays,
  ): Promise<RelayHost> {
    const host = new RelayHost(now, more, services, delays);
    host.#folder = await temporaryFolder();
    await host.#start();
    return host;
  }

  async #start(): Promise<void> {
    const createSecureGateway: CreateSecureGateway = (options) => {
      this.#host = options;
      return {
        async initialize() {},
        accept: (socket) => socket.terminate(),
        createInvitation: () => Promise.reject(new Error("Nobody pairs here.")),
        async removePeer() {},
        async revokePeer() {},
        async close() {},
        decideManualPairing: () => false,
        mobilePeerProfiles: () => [],
      };
    };
    const options = {
      listenHost: "127.0.0.1",
      stateFile: join(this.#folder.path, "relay-state.json"),
      assetDirectory: join(this.#folder.path, "assets"),
      now: this.now,
      secureTransport: {} as never,
      ...this.more,
    };
    this.#relay = await createRelayServer(0, options, {
      ...this.services,
      createSecureGateway,
      fileSystem: this.#openDisk(),
    });
  }

  /** Whether it has that attachment on its disk. */
  holdsAsset(assetId: string): boolean {
    const names = readdirSync(join(this.#folder.path, "assets"), { recursive: true });
    return names.some((name) => basename(String(name)) === `${assetId}.json`);
  }

  connect(): Link {
    const link = new Link(this.isDown);
    const socket = { remoteAddress: "127.0.0.1", setKeepAlive() {} };
    if (!this.isDown) this.#host.onApplicationConnection(link.server, { socket });
    this.links.push(link);
    return link;
  }

  /** What is on its way arrives. Returns whether there was anything. */
  async deliver(): Promise<boolean> {
    await new Promise((resolve) => setImmediate(resolve));
    const links = this.links.filter(({ hasMessages }) => hasMessages);
    for (const link of links) link.deliver(true);
    for (const link of links) link.deliver(false);
    return links.length > 0;
  }

  /** The disk, on which to sync a log takes as long as the test wants. */
  #openDisk(): FileSystem {
    const synced = this.#synced;
    const sync = async (path: string) => {
      const content = readLines(path);
      if (this.delays && !this.isDown) await new Promise<void>((end) => this.delays!.add(this, end));
      synced.set(basename(path), content);
    };
    const close = async () => {};
    return {
      ...realFileSystem,
      async open(path, flags, mode) {
        if (isChangeLog(path))
          return flags === "r"
            ? realFileSystem.open(path, flags)
            : ({ sync: () => sync(path), close } as FileHandle);
        // The names of files are never lost here. The real folder would take its own time, and no run could be repeated.
        if (flags === "r") return { sync: async () => {}, close } as FileHandle;
        return realFileSystem.open(path, flags, mode);
      },
    };
  }

  /** By chance the disk has some of what wasn't synced. */
  #cutLogs(random: Random): void {
    const { path } = this.#folder;
    const isFile = (name: string) => statSync(join(path, name)).isFile();
    const readAll = () =>
      readdirSync(path)
        .filter(isFile)
        .map((name) => readFileSync(join(path, name)));
    const before = readAll();
    for (const name of readdirSync(path).filter(isChangeLog)) {
      const content = readLines(join(path, name));
      const known = this.#synced.get(name);
      const synced = known && content.subarray(0, known.length).equals(known) ? known.length : 0;
      const left = synced + Math.floor(random() * (content.length - synced + 1));
      truncateSync(join(path, name), left);
      this.#synced.set(name, content.subarray(0, left));
    }
    this.takenMarks = findTakenMarks(before, readAll());
  }

  /**
   * Everybody loses the connection. A killed relay leaves the disk as it is at that moment, when `ended` is called; with
   * `power` that fails, too, and by chance of it less is left.
   */
  async stop(isKilled: boolean, ended = () => {}, power?: Random): Promise<void> {
    const abandoned = this.#folder;
    this.#folder = await temporaryFolder();
    if (!isKilled) await this.#relay.close();
    this.isDown = true;
    ended();
    for (const link of this.links.splice(0)) link.cut();
    cpSync(abandoned.path, this.#folder.path, { recursive: true });
    // What the abandoned relay still syncs isn't on this disk.
    this.#synced = new Map(this.#synced);
    if (power) this.#cutLogs(power);
    this.delays?.endAll(this);
    await this.#relay.close();
    await abandoned.remove();
  }

  async start(): Promise<void> {
    await this.#start();
    this.isDown = false;
  }

  async close(): Promise<void> {
    this.isDown = true;
    this.delays?.endAll(this);
    await this.#relay.close();
    await this.#folder.remove();
  }
}
