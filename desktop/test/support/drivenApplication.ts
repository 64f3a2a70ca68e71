// The whole application in a process of its own. Each line of its input is a script for the live note's page, and each
// line of its output what came of one.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { createChromiumShell } from "@vantorel/shell";
import { runApplication } from "../../src/start/application.js";

const [program = "", folder = "", port] = process.argv.slice(2);
const shell = createChromiumShell({
  bridgeScript: readFileSync(join(program, "desktop/bridge.js"), "utf8"),
  version: "1.0.0",
  packaged: true,
  resources: join(program, "desktop"),
  userData: join(folder, "data"),
  configuration: join(folder, "configuration"),
  keyRing: { lookup: async () => null, store: async () => {} },
  headless: true,
});
console.log = () => {};
await runApplication({
  shell,
  programFolder: folder,
  rendererRoot: join(program, "renderer"),
  relayPort: Number(port),
});
const [window] = shell.windows();
await new Promise<void>((loaded) => window!.on("loaded", loaded));
for await (const line of createInterface({ input: process.stdin })) {
  const outcome = await window!.evaluate(JSON.parse(line)).then(
    (value) => ({ value }),
    (error: Error) => ({ error: error.message }),
  );
  process.stdout.write(`${JSON.stringify(outcome)}\n`);
}
