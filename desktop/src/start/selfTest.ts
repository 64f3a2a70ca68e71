import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve, sep } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { ChromiumShellOptions, DesktopShell, ShellWindow } from "@vantorel/shell";
import { ABORTED } from "@vantorel/shell/types";

const CHECK_MS = 2_000;
const STEP_MS = 20;

/** What the live-note window must have soon after it has loaded. */
const CHECKS = {
  "a window frame": "document.querySelector('header') !== null",
  "a bridge": "typeof vantorelSecurePeers === 'object'",
  "native crypto": "nuvrelCrypto.status().then(({ available }) => available)",
};

/**
 * The built-in self-test of a finished build. It runs hidden, in a profile of its own that it removes at the end, so
 * no state of a real installation is read or changed. The exit code tells how it ended.
 */
export function prepareSelfTest() {
  process.exitCode = 1; // until every check has passed: the application may end before there is a page to check
  const folder = mkdtempSync(join(tmpdir(), "nuvrel-smoke-"));
  const shellOptions = {
    userData: join(folder, "data"),
    configuration: join(folder, "configuration"),
    keyRing: { lookup: async () => null, store: async () => {} },
    headless: true,
    exit: (code: number) => process.exit(code || process.exitCode),
  } satisfies Partial<ChromiumShellOptions>;

  function run(shell: DesktopShell, window: ShellWindow): void {
    shell.on("quit", () => removeProfile(folder));
    const end = (exitCode: number) => {
      process.exitCode = exitCode;
      shell.quit();
    };
    window.on("load-failed", ({ code, text }) => {
      if (code === ABORTED) return;
      console.error(`Vantorel packaged smoke test failed to load: ${code} ${text}`);
      end(1);
    });
    let hasLoaded = false;
    window.on("loaded", () => {
      if (hasLoaded) return;
      hasLoaded = true;
      check(window).then(
        () => {
          console.log("Vantorel packaged smoke test passed.");
          end(0);
        },
        (error) => {
          console.error("Vantorel packaged smoke test failed:", error);
          end(1);
        },
      );
    });
  }
  return { shellOptions, run };
}

async function check(window: ShellWindow): Promise<void> {
  const until = Date.now() + CHECK_MS;
  for (const [name, script] of Object.entries(CHECKS))
    while (!(await window.evaluate(script))) {
      if (Date.now() > until) throw new Error(`The live note has not got ${name}.`);
      await wait(STEP_MS);
    }
}

function removeProfile(folder: string): void {
  if (!resolve(folder).startsWith(resolve(tmpdir()) + sep)) return;
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch {
    // The system cleans its temporary folder later.
  }
}
