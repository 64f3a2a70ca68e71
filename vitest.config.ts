import { availableParallelism } from "node:os";
import { join } from "node:path";
import { defineConfig } from "vitest/config";

/** Tests with a browser, which needs several cores itself: too many at once only wait for each other. */
const WITH_BROWSER = [
  "desktop/test/*.test.ts",
  "platform/shell/test/*.test.ts",
  "renderer/test/{editors,screens}/**/*.test.{ts,tsx}",
  "renderer/test/media/overHttp.test.ts",
  "testing/test/window/*.test.ts",
];
const ELSEWHERE = ["**/node_modules/**", "**/dist/**"];
const cores = availableParallelism();

export default defineConfig({
  test: {
    // These only end what hangs: on a busy machine everything may take ten times as long.
    testTimeout: 600_000,
    hookTimeout: 600_000,
    expect: { poll: { timeout: 60_000 } },
    globalSetup: join(import.meta.dirname, "testing/src/ownHome.ts"),
    setupFiles: [join(import.meta.dirname, "testing/src/patience.ts")],
    projects: [
      {
        extends: true,
        test: {
          name: "rules",
          include: ["**/test/**/*.test.{ts,tsx}"],
          exclude: [...ELSEWHERE, ...WITH_BROWSER],
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: WITH_BROWSER,
          exclude: ELSEWHERE,
          sequence: { groupOrder: 1 },
          maxWorkers: Math.max(1, Math.floor(cores / 2)),
        },
      },
    ],
  },
});
