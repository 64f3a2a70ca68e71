import { readdir, readFile } from "node:fs/promises";
import { type Display, openDisplay, temporaryFolder } from "@vantorel/testing";
import { bundleForPage } from "@vantorel/testing/bundle";
import { type ChromiumShellOptions, createChromiumShell, type DesktopShell } from "../src/index.js";

export interface TestShell {
  shell: DesktopShell;
  display: Display | null;
  folder: string;
  logged: string[];
  /** Resolves to the exit code. */
  ended: Promise<number>;
  close(): Promise<void>;
}

/** A shell that is ready, on a virtual display of its own unless it is headless or gets an environment. */
export async function openShell(options: Partial<ChromiumShellOptions> = {}): Promise<TestShell> {
  const [display, folder, bridgeScript] = await Promise.all([
    options.headless || options.environment ? null : openDisplay(),
    temporaryFolder(),
    bundleForPage(`${import.meta.dirname}/fixtures/bridge.ts`, "bridge"),
  ]);
  const logged: string[] = [];
  let end!: (code: number) => void;
  const ended = new Promise<number>((done) => {
    end = done;
  });
  const shell = createChromiumShell({
    bridgeScript,
    version: "1.2.3",
    userData: `${folder.path}/data`,
    configuration: `${folder.path}/configuration`,
    environment: { ...process.env, DISPLAY: display?.name },
    keyRing: { lookup: async () => null, store: async () => {} },
    log: (text) => logged.push(text),
    exit: end,
    ...options,
  });
  await new Promise<void>((done) => shell.on("ready", done));
  return {
    shell,
    display,
    folder: folder.path,
    logged,
    ended,
    async close() {
      shell.quit();
      await ended;
      await display?.close();
      await folder.remove();
    },
  };
}

/** Ends processes of the shell's browser as a crash would: those with this in their command line, all at once. */
export async function killBrowser({ folder }: TestShell, part: string): Promise<void> {
  const ids = await readdir("/proc");
  const commands = await Promise.all(
    ids.map((id) => readFile(`/proc/${id}/cmdline`, "utf8").catch(() => "")),
  );
  for (const [index, command] of commands.entries())
    if (command.includes(`${folder}/data/browser`) && command.includes(part))
      process.kill(Number(ids[index]), "SIGKILL");
}
