import { execFileSync, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";

const root = join(import.meta.dirname, "..");
const stamp = join(root, "node_modules", ".installed");

/** Says in one sentence what is missing and ends the command. */
export function giveUp(sentence) {
  console.error(sentence);
  process.exit(1);
}

/** Installs the npm packages unless exactly these are installed already. */
export function installPackages() {
  const wanted = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === wanted) return;
  console.log("Installing the npm packages …");
  const npm = process.env.npm_execpath;
  const [command, first] = npm ? [process.execPath, [npm]] : ["npm", []];
  const done = spawnSync(command, [...first, "ci", "--no-audit", "--no-fund"], {
    cwd: root,
    stdio: "inherit",
    shell: !npm && process.platform === "win32",
  });
  if (done.status !== 0)
    giveUp("The npm packages could not be installed: run `npm ci` and see what it says.");
  writeFileSync(stamp, wanted);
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

const BROWSERS = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];
const hasBrowser = () => Boolean(process.env.VANTOREL_CHROMIUM) || BROWSERS.some(onPath);

/** Debian's package for each program that the application or its tests call. */
const PROGRAMS = {
  start: { xclip: "xclip", zenity: "zenity" },
  test: {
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
 * Installs Chromium and the desktop programs where this machine allows it.
 * Windows and macOS bring everything but the browser.
 */
export function installPrograms(purpose) {
  const missing = hasBrowser() ? [] : ["chromium"];
  if (process.platform === "linux")
    for (const [program, name] of Object.entries(PROGRAMS[purpose])) if (!onPath(program)) missing.push(name);
  if (missing.length === 0) return;
  if (process.platform !== "linux" || !onPath("apt-get"))
    giveUp(`Please install ${missing.join(", ")} with this system's package manager, then run this again.`);

  const rights = process.getuid() === 0 ? [] : ["sudo", "-n"];
  const allowed = rights.length === 0 || spawnSync("sudo", ["-n", "true"], { stdio: "ignore" }).status === 0;
  const names = missing.join(" ");
  if (!allowed) giveUp(`Some programs are missing: run \`sudo apt-get install ${names}\`, then this again.`);
  console.log(`Installing ${names} …`);
  const apt = (...args) => {
    const [command, ...rest] = [...rights, "env", "DEBIAN_FRONTEND=noninteractive", "apt-get", ...args];
    execFileSync(command, rest, { stdio: ["ignore", "ignore", "inherit"] });
  };
  try {
    apt("update");
    apt("install", "-y", "--no-install-recommends", ...missing);
  } catch {
    giveUp(`Some programs could not be installed: run \`apt-get install ${names}\` as administrator.`);
  }
}
