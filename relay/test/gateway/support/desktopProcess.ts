import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { bundle } from "@vantorel/testing/bundle";
import type { DesktopPlace } from "./desktop.js";

export interface DesktopProcess {
  readonly port: number;
  /** Without a word to anybody. */
  kill(): Promise<void>;
}

/** Builds the relay of a desktop into the folder; the result starts it, each time in a process of its own. */
export async function buildDesktop(
  buildFolder: string,
): Promise<(place: DesktopPlace) => Promise<DesktopProcess>> {
  const program = await bundle(join(import.meta.dirname, "killableDesktop.ts"), "desktop", buildFolder);
  return async ({ folder, cloudRelayUrl, port = 0 }) => {
    const child = spawn(process.execPath, [program, folder, cloudRelayUrl, String(port)], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    const isOver = once(child, "exit");
    const [printed] = await once(child.stdout, "data");
    return {
      port: Number(printed),
      async kill() {
        child.kill("SIGKILL");
        await isOver;
      },
    };
  };
}
