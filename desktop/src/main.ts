/** The program of the main process. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createChromiumShell } from "@vantorel/shell";
import { version } from "../package.json";
import { WEBSITE_HOSTS } from "./buildSettings.js";
import { runApplication } from "./start/application.js";
import { protectDiagnosticOutput } from "./start/diagnosticOutput.js";
import { prepareSelfTest } from "./start/selfTest.js";

protectDiagnosticOutput(process.stdout);
protectDiagnosticOutput(process.stderr);

const folder = import.meta.dirname;
const selfTest = process.env.NUVREL_SMOKE_TEST === "1" ? prepareSelfTest() : null;
const shell = createChromiumShell({
  bridgeScript: readFileSync(join(folder, "bridge.js"), "utf8"),
  version,
  websiteHosts: WEBSITE_HOSTS,
  ...selfTest?.shellOptions,
});
await runApplication({
  shell,
  rendererRoot: join(folder, "../renderer"),
  devServer: process.env.VANTOREL_DEV_SERVER,
  ...(selfTest && { selfTest: (window) => selfTest.run(shell, window) }),
});
