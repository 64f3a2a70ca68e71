import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { ChromiumShellOptions } from "@vantorel/shell";

/** How tests run the built application: with data of its own below the folder, and without the desktop's key ring. */
export const createShellOptions = (program: string, folder: string): ChromiumShellOptions => ({
  bridgeScript: readFileSync(join(program, "desktop/bridge.js"), "utf8"),
  version: "1.0.0",
  packaged: true,
  resources: join(program, "desktop"),
  userData: join(folder, "data"),
  configuration: join(folder, "configuration"),
  keyRing: { lookup: async () => null, store: async () => {} },
});
