import { spawnSync } from "node:child_process";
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
export function installPackages() {
  const wanted = createHash("sha256")
    .update(readFileSync(join(root, "package-lock.json")))
    .digest("hex");
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === wanted) return;
  if (!onPath("npm")) giveUp("Please install npm, which belongs to Node.js, then run this again.");
  console.log("Installing the npm packages …");
  // The build needs the development packages, which npm leaves out where NODE_ENV is "production".
  const { status } = spawnSync("npm ci --include=dev", { cwd: root, stdio: "inherit", shell: true });
  if (status !== 0) giveUp("The npm packages could not be installed, for the reason that npm gives above.");
  writeFileSync(stamp, wanted);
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
export function installPrograms(purpose) {
  if (process.platform !== "linux") return;
  const missing = Object.entries(PROGRAMS[purpose]).flatMap(([program, name]) =>
    onPath(program) ? [] : name,
  );
  if (!process.env.VANTOREL_CHROMIUM && !BROWSERS.some(onPath)) missing.unshift("chromium");
  if (missing.length === 0) return;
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
