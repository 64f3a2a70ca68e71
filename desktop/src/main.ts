/** The program of the main process. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type ChromiumShellOptions, createChromiumShell } from "@vantorel/shell";
import { version } from "../package.json";
import { WEBSITE_HOSTS } from "./buildSettings.js";
import { protectDiagnosticOutput } from "./start/diagnosticOutput.js";
import { prepareSelfTest } from "./start/selfTest.js";
import { startWithBrowser } from "./start/startWithBrowser.js";

protectDiagnosticOutput(process.stdout);
protectDiagnosticOutput(process.stderr);

/** The build says so: no setting turns the released application into one that speaks plain text. */
declare const IS_PACKAGED: boolean;
const DEFAULT_RELAY_PORT = 8787;

const folder = import.meta.dirname;
/**
 * Only the exact value "1" prepares a self-test; otherwise this is null and both spreads below add
 * nothing.
 */
const selfTest =
  process.env.NUVREL_SMOKE_TEST === "1" ? prepareSelfTest(process.env.NUVREL_SMOKE_VIEW) : null;
/**
 * The self-test's options come last, so they replace those of the same name above. A missing
 * bridge.js throws here, before the browser starts.
 */
const shellOptions: ChromiumShellOptions = {
  bridgeScript: readFileSync(join(folder, "bridge.js"), "utf8"),
  version,
  packaged: IS_PACKAGED,
  resources: folder,
  websiteHosts: WEBSITE_HOSTS,
  ...selfTest?.shellOptions,
};
/**
 * `||` lets an empty variable fall back to 8787 too. "0" is a non-empty string, so it becomes 0
 * and is refused below, as are "abc" (NaN) and "80.5".
 */
const relayPort = Number(process.env.VANTOREL_PORT || DEFAULT_RELAY_PORT);
// A bad port ends in `giveUp` instead of silently using the default.
if (relayPort >= 1 && relayPort <= 65_535 && Number.isInteger(relayPort))
  await startWithBrowser(shellOptions, {
    programFolder: folder,
    rendererRoot: join(folder, "../renderer"),
    relayPort,
    devServer: process.env.VANTOREL_DEV_SERVER,
    ...(selfTest && { selfTest: selfTest.run }),
  });
else createChromiumShell(shellOptions).giveUp("VANTOREL_PORT must be a number from 1 to 65535.");
