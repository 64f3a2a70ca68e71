export { type ChromiumShellOptions, createChromiumShell } from "./chromiumShell.js";
export * from "./types.js";
