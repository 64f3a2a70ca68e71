// Every command of the project sets up what it needs, then runs.
import { spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { giveUp, installPackages, installPrograms, setUp } from "./setup.mjs";

const root = join(import.meta.dirname, "..");
const program = (name) => join(root, "node_modules", ...name.split("/"));
const VITE = program("vite/bin/vite.js");
const VITEST = program("vitest/vitest.mjs");
const BIOME = program("@biomejs/biome/bin/biome");
const TSC = program("typescript/bin/tsc");

process.setMaxListeners(0); // each program that runs hears of the signals

/** Runs a Node program to its end; resolves to its exit code, 1 for one that was killed. */
function run(file, args, options = {}) {
  return new Promise((done) => {
    const child = spawn(process.execPath, [file, ...args], { cwd: root, stdio: "inherit", ...options });
    for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => child.kill(signal));
    const watch = endWithNpm(() => child.kill("SIGTERM"));
    child.on("exit", (code) => {
      clearInterval(watch);
      done(code ?? 1);
    });
  });
}

/** When npm itself is told to end, it tells only the shell between us, which ends and leaves us behind. */
function endWithNpm(end) {
  const { ppid } = process;
  const isLeftBehind = () => process.env.npm_lifecycle_event !== undefined && process.ppid !== ppid;
  return setInterval(() => isLeftBehind() && end(), 500);
}

async function must(file, args, options) {
  const code = await run(file, args, options);
  if (code !== 0) process.exit(code);
}

/** Paths of all files of the project's own below a folder, relative to the root. */
function* files(folder = ".") {
  for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
    if (entry.name.startsWith(".") || entry.name === "node_modules" || entry.name === "dist") continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* files(path);
    else if (entry.isFile()) yield path;
  }
}

const BUILDS = {
  desktop: ["desktop/vite.config.ts", "desktop/vite.bridge.config.ts", "renderer/vite.config.ts"],
  "cloud-relay": ["platform/cloud-relay/vite.config.ts"],
};

/** Builds one product unless nothing changed since it was last built. */
async function build(product, mode = "production") {
  const stamp = join(root, "dist", `.${product}`);
  const sources = [...files()].map((file) => `${file} ${statSync(join(root, file)).mtimeMs}`);
  const state = [mode, ...sources.sort()].join("\n");
  const isBuilt = () => existsSync(stamp) && readFileSync(stamp, "utf8") === state;
  await setUp(isBuilt, async () => {
    for (const config of BUILDS[product])
      await must(VITE, ["build", "--config", basename(config), "--mode", mode, "--logLevel", "warn"], {
        cwd: join(root, dirname(config)),
      });
    writeFileSync(stamp, state);
  });
}

/** Names the cloud relay for all who run this build without saying which one they want. */
function configureCloudRelay() {
  const file = join(root, "dist/desktop/cloud-relay-public-config.generated.json");
  const cloudRelayUrl = process.env.VANTOREL_CLOUD_RELAY;
  if (cloudRelayUrl) writeFileSync(file, JSON.stringify({ cloudRelayUrl }));
  else rmSync(file, { force: true });
}

async function startDesktop(mode, args) {
  await installPrograms("start");
  await build("desktop", mode);
  // In this process: another one would open the window 50 ms later. The arguments are those of a start by itself, which
  // the application repeats when it starts anew.
  const main = join(root, "dist/desktop/main.js");
  process.argv.splice(1, process.argv.length, main, ...args);
  process.chdir(root);
  endWithNpm(() => process.kill(process.pid, "SIGTERM")).unref();
  await import(pathToFileURL(main).href);
  return process.exitCode; // the self-test's stands at failure until it has passed
}

const commands = {
  start: (args) => startDesktop("production", args),
  /** The build that also speaks plain text, with this computer alone. */
  develop: (args) => startDesktop("development", args),
  async test(args) {
    await installPrograms("test");
    return run(VITEST, ["run", ...args]);
  },
  async bench(args) {
    await installPrograms("test");
    return run(VITEST, ["run", "--config", "vitest.bench.config.ts", ...args, "--disable-console-intercept"]);
  },
  async check() {
    const projects = [...files()].filter((file) => basename(file) === "tsconfig.json");
    const codes = await Promise.all(projects.map((project) => run(TSC, ["-p", project])));
    codes.push(await run(BIOME, ["check", "--error-on-warnings"]));
    return codes.some(Boolean) ? 1 : 0;
  },
  format: () => run(BIOME, ["check", "--write"]),
  async build() {
    for (const product of Object.keys(BUILDS)) await build(product);
    configureCloudRelay();
    return 0;
  },
  /** The text editor and the drawing layer on a page of their own. */
  editors(args) {
    console.log("The editors' page: http://127.0.0.1:5173/test/pages/editors.html");
    return run(VITE, args, { cwd: join(root, "renderer") });
  },
  async "cloud-relay"(args) {
    await build("cloud-relay");
    return run(join(root, "dist/cloud-relay/main.js"), args);
  },
};

const [name = "", ...args] = process.argv.slice(2);
if (!Object.hasOwn(commands, name)) giveUp(`Commands: ${Object.keys(commands).join(", ")}.`);
await installPackages();
process.exitCode = await commands[name](args);
