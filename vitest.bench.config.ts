import { join } from "node:path";
import { defineConfig } from "vitest/config";

/** Measurements: each is a ratio within one run, so a slow machine changes nothing. One file at a time. */
export default defineConfig({
  test: {
    include: ["**/bench/**/*.bench.{ts,tsx}"],
    exclude: ["**/node_modules/**", "**/dist/**"],
    globalSetup: join(import.meta.dirname, "testing/src/ownHome.ts"),
    fileParallelism: false,
    retry: 2,
    testTimeout: 120_000,
    hookTimeout: 60_000,
  },
});
