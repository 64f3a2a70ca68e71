// A small application, run as a process of its own by the tests of its life. It prints what happens to it.
import { existsSync, writeFileSync } from "node:fs";
import { createChromiumShell } from "../src/index.js";
import { htmlPage, PAGE, windowOptions } from "./pages.js";

const [folder = "", mode = ""] = process.argv.slice(2);
const say = (text: string) => console.log(text);
const shell = createChromiumShell({
  bridgeScript: "",
  version: "1",
  userData: `${folder}/data`,
  configuration: `${folder}/configuration`,
  keyRing: { lookup: async () => null, store: async () => {} },
  log: () => {},
});

const first = await shell.claimSingleInstance();
// A later start quits before the listeners below are attached, and its quit event still reaches
// them: it prints just `quit`.
if (!first) shell.quit();
shell.on("second-start", () => say("second-start"));
/**
 * Makes the hold-back happen once: in mode `slow` the first before-quit is held back, quit is
 * called again 50 ms later, and the second before-quit passes.
 */
let closing = false;
shell.on("before-quit", (holdBack) => {
  say("before-quit");
  if (closing || mode !== "slow") return;
  closing = true;
  holdBack();
  setTimeout(() => shell.quit(), 50);
});
shell.on("quit", () => say("quit"));
shell.on("all-closed", () => shell.quit());
shell.on("ready", () => {
  if (!first) return;
  shell.servePages(async () => htmlPage("<h1>Page</h1>"));
  const window = shell.openWindow(windowOptions());
  window.on("closing", () => say("closing"));
  window.load(PAGE).then(
    () => {
      say("loaded");
      if (mode === "relaunch") relaunchOnce();
    },
    (error) => say(error.message),
  );
});

/**
 * The mark in the folder outlives the process. The first run writes it before it relaunches, so
 * the successor takes the other branch and prints its process number instead of relaunching for
 * ever.
 */
function relaunchOnce(): void {
  const mark = `${folder}/relaunched`;
  if (existsSync(mark)) say(`process ${process.pid}`);
  else {
    writeFileSync(mark, "");
    shell.relaunch();
    shell.quit();
  }
}
