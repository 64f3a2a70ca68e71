import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { LiveDocument } from "@vantorel/protocol";
import { processEnd, temporaryFolder } from "@vantorel/testing";
import { freePort } from "./freePort.js";
import { type ApplicationProcess, launchApplication } from "./launchApplication.js";

/** The built application, for all computers of a test. */
export interface Program {
  readonly folder: string;
  /** What a user does, as a script for the page of the live note. */
  readonly user: string;
}

/** A computer with the whole application, which can be killed and started again. */
export class Computer {
  #process: ApplicationProcess | undefined;

  private constructor(
    readonly program: Program,
    readonly folder: string,
    readonly port: number,
    readonly environment: NodeJS.ProcessEnv,
  ) {}

  /** `cloud`: the computer whose cloud relay it uses; without one it has its own. */
  static async create(program: Program, cloud?: Computer, display = ""): Promise<Computer> {
    const [{ path: folder }, port] = await Promise.all([temporaryFolder(), freePort()]);
    const environment: NodeJS.ProcessEnv = { DISPLAY: display };
    if (cloud) {
      environment.NODE_EXTRA_CA_CERTS = join(cloud.folder, "data/cloud-relay/relay.crt");
      environment.VANTOREL_CLOUD_RELAY = `wss://127.0.0.1:${cloud.port + 10_000}/v2/connect`;
    }
    return new Computer(program, folder, port, environment);
  }

  async start(): Promise<void> {
    this.#process = launchApplication(this.program.folder, this.folder, this.port, this.environment);
    await this.run("0");
  }

  /** Runs a script in the page of the live note, where `user` stands for the user. */
  async run<Value = unknown>(script: string): Promise<Value> {
    // The page starts anew when another computer removes this one.
    const { run } = this.#process!;
    const isKnown = await run<boolean>("'user' in globalThis");
    if (!isKnown) await run(`${this.program.user};globalThis.user = user;0`);
    return run(script);
  }

  readDocument = (): Promise<LiveDocument | null> => this.run("user.readDocument()");

  /** Ends it without a warning. */
  async kill(): Promise<void> {
    const child = this.#process?.child;
    this.#process = undefined;
    if (!child) return;
    child.kill("SIGKILL");
    await processEnd(child);
  }

  async remove(): Promise<void> {
    await this.kill();
    await rm(this.folder, { recursive: true, force: true, maxRetries: 5 }); // the browser ends a moment later
  }
}
