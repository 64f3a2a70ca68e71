import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { LiveDocument } from "@vantorel/protocol";
import { temporaryFolder } from "@vantorel/testing";
import { freePort } from "./freePort.js";

/** The built application, for all computers of a test. */
export interface Program {
  readonly folder: string;
  /** What a user does, as a script for the page of the live note. */
  readonly user: string;
}

/** A computer with the whole application, which can be killed and started again. */
export class Computer {
  #child: ChildProcess | undefined;
  #answers: AsyncIterator<string> | undefined;
  readonly said: string[] = [];

  private constructor(
    readonly program: Program,
    readonly folder: string,
    readonly port: number,
    readonly environment: NodeJS.ProcessEnv,
  ) {}

  /** `cloud`: the computer whose cloud relay it uses; without one it has its own. */
  static async create(program: Program, cloud?: Computer, display = ""): Promise<Computer> {
    const [{ path: folder }, port] = await Promise.all([temporaryFolder(), freePort()]);
    const environment: NodeJS.ProcessEnv = { ...process.env, DISPLAY: display };
    if (cloud) {
      environment.NODE_EXTRA_CA_CERTS = join(cloud.folder, "data/cloud-relay/relay.crt");
      await writeFile(
        join(folder, "cloud-relay-public-config.generated.json"),
        JSON.stringify({ cloudRelayUrl: `wss://127.0.0.1:${cloud.port + 10_000}/v2/connect` }),
      );
    }
    return new Computer(program, folder, port, environment);
  }

  async start(): Promise<void> {
    const { program, folder, port, environment } = this;
    const child = spawn(
      process.execPath,
      [join(program.folder, "application.mjs"), program.folder, folder, String(port)],
      { stdio: ["pipe", "pipe", "pipe"], env: environment },
    );
    this.#child = child;
    child.stdin.on("error", () => {}); // it was killed
    child.stderr.on("data", (data: Buffer) => this.said.push(data.toString()));
    this.#answers = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
    await this.run("0");
  }

  /** Runs a script in the page of the live note, where `user` stands for the user. */
  async run<Value = unknown>(script: string): Promise<Value> {
    // The page starts anew when another computer removes this one.
    const isKnown = await this.#evaluate<boolean>("'user' in globalThis");
    if (!isKnown) await this.#evaluate(`${this.program.user};globalThis.user = user;0`);
    return this.#evaluate(script);
  }

  async #evaluate<Value>(script: string): Promise<Value> {
    this.#child!.stdin!.write(`${JSON.stringify(script)}\n`);
    const { value: line, done } = await this.#answers!.next();
    if (done) throw new Error(`The application has ended. ${this.said.join("")}`);
    const { value, error } = JSON.parse(line);
    if (error) throw new Error(error);
    return value;
  }

  readDocument = (): Promise<LiveDocument | null> => this.run("user.readDocument()");

  /** Ends it without a warning. */
  async kill(): Promise<void> {
    const child = this.#child;
    this.#child = undefined;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    child.kill("SIGKILL");
    await once(child, "exit");
  }

  async remove(): Promise<void> {
    await this.kill();
    await rm(this.folder, { recursive: true, force: true, maxRetries: 5 }); // the browser ends a moment later
  }
}
