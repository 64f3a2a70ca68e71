import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

const root = join(import.meta.dirname, "..");
const stamp = join(root, "node_modules", ".installed");

/** Says in one sentence what is missing and ends the command. */
export function giveUp(sentence) {
  console.error(sentence);
  process.exit(1);
}

const lock = join(root, "dist", ".lock");
const RETRY_MS = 200;
/** The id of a process that was killed may be another one's by now, but no setup takes so long. */
const LONGEST_SETUP_MS = 10 * 60_000;

/** Does what isn't done yet. Of several commands that begin at the same moment, one does it and the others wait for it. */
export async function setUp(isDone, work) {
  while (!isDone()) {
    if (!claimLock()) {
      await wait(RETRY_MS);
      continue;
    }
    try {
      if (!isDone()) return await work();
    } finally {
      rmSync(lock, { force: true });
    }
  }
}

function claimLock() {
  mkdirSync(dirname(lock), { recursive: true });
  try {
    writeFileSync(lock, String(process.pid), { flag: "wx" });
    return true;
  } catch (error) {
    if (error.code !== "EEXIST") throw error;
    if (isAbandoned()) rmSync(lock, { force: true });
    return false;
  }
}

function isAbandoned() {
  try {
    if (Date.now() - statSync(lock).mtimeMs > LONGEST_SETUP_MS) return true;
    process.kill(Number(readFileSync(lock, "utf8")), 0);
    return false;
  } catch (error) {
    return error.code === "ESRCH";
  }
}

const onPath = (name) =>
  (process.env.PATH ?? "").split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, name), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });

/** Installs the npm packages unless exactly these are installed already. npm removes the stamp when it begins. */
export async function installPackages() {
  const wanted = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  const isInstalled = () => existsSync(stamp) && readFileSync(stamp, "utf8") === wanted;
  await setUp(isInstalled, () => {
    if (!onPath("npm")) giveUp("Please install npm, which belongs to Node.js, then run this again.");
    console.log("Installing the npm packages …");
    // The build needs the development packages, which npm leaves out where NODE_ENV is "production".
    const { status } = spawnSync("npm ci --include=dev", { cwd: root, stdio: "inherit", shell: true });
    if (status !== 0) giveUp("The npm packages could not be installed, for the reason that npm gives above.");
    writeFileSync(stamp, wanted);
  });
}

const BROWSERS = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

/** Debian's package for each program that the application or its tests call. */
const PROGRAMS = {
  start: { openssl: "openssl", xclip: "xclip", zenity: "zenity" },
  test: {
    openssl: "openssl",
    xclip: "xclip",
    zenity: "zenity",
    Xvfb: "xvfb",
    openbox: "openbox",
    xprop: "x11-utils",
    wmctrl: "wmctrl",
    xdotool: "xdotool",
  },
};

/**
 * Installs Chromium and the desktop programs where this machine allows it. Windows and macOS bring everything but
 * the browser, for which the application itself asks.
 */
export async function installPrograms(purpose) {
  if (process.platform !== "linux") return;
  const findMissing = () => [
    ...(process.env.VANTOREL_CHROMIUM || BROWSERS.some(onPath) ? [] : ["chromium"]),
    ...Object.entries(PROGRAMS[purpose]).flatMap(([program, name]) => (onPath(program) ? [] : name)),
  ];
  await setUp(
    () => findMissing().length === 0,
    () => installMissing(findMissing()),
  );
}

function installMissing(missing) {
  const names = missing.join(" ");
  if (!onPath("apt-get"))
    giveUp(`Please install ${names} with this system's package manager, then run this again.`);

  const rights = process.getuid() === 0 ? [] : ["sudo", "-n"];
  const apt = (...args) => {
    const [program, ...rest] = [...rights, "env", "DEBIAN_FRONTEND=noninteractive", "apt-get", ...args];
    return spawnSync(program, rest, { stdio: ["ignore", "ignore", "inherit"] }).status === 0;
  };
  if (rights.length === 0 || spawnSync("sudo", ["-n", "true"], { stdio: "ignore" }).status === 0) {
    console.log(`Installing ${names} …`);
    apt("update"); // a list that can't be fetched may be one that isn't needed
    if (apt("install", "-y", "--no-install-recommends", ...missing)) return;
  }
  giveUp(`Please run \`apt-get install ${names}\` as administrator, then this again.`);
}
