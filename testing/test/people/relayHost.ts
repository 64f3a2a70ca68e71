import { cpSync } from "node:fs";
import { join } from "node:path";
import { createRelayServer, type RelayServerHandle } from "@vantorel/relay";
import type { RelayServerOptions } from "@vantorel/relay/options";
import type { RelayServices } from "@vantorel/relay/services/relayServices";
import type { CreateSecureGateway, SecureGatewayHost } from "@vantorel/relay/services/secureGateway";
import { temporaryFolder } from "@vantorel/testing";
import { Link } from "./link.js";

/** The real relay, reached over links in memory. It can be closed or killed, and starts again with its own files. */
export class RelayHost {
  #relay!: RelayServerHandle;
  #host!: SecureGatewayHost;
  #folder!: Awaited<ReturnType<typeof temporaryFolder>>;
  links: Link[] = [];
  isDown = false;

  private constructor(
    readonly now: () => number,
    readonly more: RelayServerOptions,
    readonly services: Partial<RelayServices>,
  ) {}

  static async open(
    now: () => number,
    more: RelayServerOptions = {},
    services: Partial<RelayServices> = {},
  ): Promise<RelayHost> {
    const host = new RelayHost(now, more, services);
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
    this.#relay = await createRelayServer(0, options, { ...this.services, createSecureGateway });
  }

  connect(): Link {
    const link = new Link(this.isDown);
    const socket = { remoteAddress: "127.0.0.1", setKeepAlive() {} };
    if (!this.isDown) this.#host.onApplicationConnection(link.server, { socket });
    this.links.push(link);
    return link;
  }

  /** Everybody loses the connection. A killed relay leaves the disk as it is at that moment, when `ended` is called. */
  async stop(isKilled: boolean, ended = () => {}): Promise<void> {
    const abandoned = this.#folder;
    this.#folder = await temporaryFolder();
    if (!isKilled) await this.#relay.close();
    this.isDown = true;
    ended();
    for (const link of this.links.splice(0)) link.cut();
    cpSync(abandoned.path, this.#folder.path, { recursive: true });
    await this.#relay.close();
    await abandoned.remove();
  }

  async start(): Promise<void> {
    await this.#start();
    this.isDown = false;
  }

  async close(): Promise<void> {
    await this.#relay.close();
    await this.#folder.remove();
  }
}
