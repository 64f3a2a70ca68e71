export { type ChromiumShellOptions, createChromiumShell } from "./chromiumShell.js";
export { PAGE_ORIGIN } from "./pageAddress.js";
export * from "./types.js";
