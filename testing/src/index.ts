export * from "./browser.js";
export * from "./display.js";
export * from "./manualClock.js";
export * from "./measure.js";
export * from "./processEnd.js";
export * from "./random.js";
export * from "./temporaryFolder.js";
