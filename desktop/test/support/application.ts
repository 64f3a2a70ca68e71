import { join } from "node:path";
import { type ChromiumShellOptions, createChromiumShell, type DesktopShell } from "@vantorel/shell";
import { build } from "vite";
import { runApplication } from "../../src/start/application.js";
import { freePort } from "./freePort.js";
import { createShellOptions } from "./shellOptions.js";

const root = join(import.meta.dirname, "../../..");

/** Builds the whole application, as `npm start` does, into `desktop` and `renderer` below the folder. */
export async function buildApplication(folder: string): Promise<void> {
  for (const config of ["desktop/vite.config.ts", "desktop/vite.bridge.config.ts", "renderer/vite.config.ts"])
    await build({
      configFile: join(root, config),
      logLevel: "error",
      build: { outDir: join(folder, config.split("/")[0]!), emptyOutDir: false },
    });
}

export interface RunningApplication {
  readonly shell: DesktopShell;
  readonly logged: string[];
  readonly relayPort: number;
  /** Resolves to the exit code. */
  readonly ended: Promise<number>;
  quit(): Promise<number>;
}

/** Runs the built application in this process, with data of its own below the folder. */
export async function startApplication(
  program: string,
  folder: string,
  options: Partial<ChromiumShellOptions>,
): Promise<RunningApplication> {
  const relayPort = await freePort(); // first: the shell starts without waiting for what is asked of it later
  const logged: string[] = [];
  let end!: (code: number) => void;
  const ended = new Promise<number>((done) => {
    end = done;
  });
  const shell = createChromiumShell({
    ...createShellOptions(program, folder),
    log: (text) => logged.push(text),
    exit: end,
    ...options,
  });
  void runApplication({ shell, programFolder: folder, rendererRoot: join(program, "renderer"), relayPort });
  return {
    shell,
    logged,
    relayPort,
    ended,
    quit() {
      shell.quit();
      return ended;
    },
  };
}
