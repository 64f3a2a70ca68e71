// The whole application in a process of its own, until its input ends. Each line of that is a script for the live note's
// page, and each line of the output what came of one.
import { join } from "node:path";
import { createInterface } from "node:readline";
import type { ShellWindow } from "@vantorel/shell";
import { startWithBrowser } from "../../src/start/startWithBrowser.js";
import { createShellOptions } from "./shellOptions.js";

const [program = "", folder = "", port] = process.argv.slice(2);
const shell = await startWithBrowser(
  { ...createShellOptions(program, folder), headless: !process.env.DISPLAY },
  { programFolder: folder, rendererRoot: join(program, "renderer"), relayPort: Number(port) },
);
const [window] = shell.windows();
if (window) await drive(window); // else it ends or starts anew, and the input is for the next process
shell.quit();

async function drive(page: ShellWindow): Promise<void> {
  let load = () => {};
  page.on("loaded", () => load());
  /** Fails when the page starts anew: a script that meets it on its way out gets no answer. */
  const leave = () =>
    new Promise<never>((_, fail) => {
      load = () => fail(new Error("The page has started anew."));
    });
  await leave().catch(() => {});
  for await (const line of createInterface({ input: process.stdin })) {
    const outcome = await Promise.race([page.evaluate(JSON.parse(line)), leave()]).then(
      (value) => ({ value }),
      (error: Error) => ({ error: error.message }),
    );
    process.stdout.write(`${JSON.stringify(outcome)}\n`);
  }
}
