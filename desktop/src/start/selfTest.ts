import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve, sep } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { LOCAL_ONLY_VIEW_KEY } from "@vantorel/renderer/storage/storageKeys";
import type { ChromiumShellOptions, DesktopShell, ShellWindow } from "@vantorel/shell";
import { ABORTED } from "@vantorel/shell/types";

const CHECK_MS = 8_000; // also on a busy machine
const STEP_MS = 20;

type Checks = Record<string, string>;

/** What the live-note window must have soon after it has loaded. */
const CHECKS: Checks = {
  "a window frame": "document.querySelector('header') !== null",
  "a bridge": "typeof vantorelSecurePeers === 'object'",
  "native crypto": "nuvrelCrypto.status().then(({ available }) => available)",
};

/** Presses what leads past the pairing, if it is there. */
const LEAVE_PAIRING = `[...document.querySelectorAll("button")]
  .find(({ textContent }) => textContent === "Use without pairing")?.click()`;

/** Scripts that are run until they give true: each presses what leads on, if it is there. */
const VIEWS: Record<string, { prepare?: string; checks: Checks }> = {
  settings: {
    prepare: `localStorage.setItem("${LOCAL_ONLY_VIEW_KEY}", "true")`,
    checks: {
      settings: `${LEAVE_PAIRING}, document.querySelector("button[aria-label=Settings]")?.click(),
        document.querySelector("[aria-label=Settings]:not(button)") !== null`,
    },
  },
  "local-only": {
    checks: {
      "an editor without a paired device": `${LEAVE_PAIRING}, document.querySelector("[contenteditable]") !== null`,
    },
  },
};

/**
 * The built-in self-test of a finished build. It runs hidden, in a profile of its own that it removes at the end, so
 * no state of a real installation is read or changed. The exit code tells how it ended.
 */
export function prepareSelfTest(viewName = "") {
  const view = Object.hasOwn(VIEWS, viewName) ? VIEWS[viewName] : undefined;
  process.exitCode = 1; // until every check has passed: the application may end before there is a page to check
  const folder = mkdtempSync(join(tmpdir(), "nuvrel-smoke-"));
  const shellOptions = {
    userData: join(folder, "data"),
    configuration: join(folder, "configuration"),
    keyRing: { lookup: async () => null, store: async () => {} },
    headless: true,
    exit(code: number) {
      removeProfile(folder);
      process.exit(code || process.exitCode);
    },
  } satisfies Partial<ChromiumShellOptions>;

  function run(shell: DesktopShell, window: ShellWindow): void {
    const end = (exitCode: number) => {
      process.exitCode = exitCode;
      shell.quit();
    };
    window.on("load-failed", ({ code, text }) => {
      if (code === ABORTED) return;
      console.error(`Vantorel packaged smoke test failed to load: ${code} ${text}`);
      end(1);
    });
    let loads = 0;
    window.on("loaded", () => {
      loads++;
      if (view?.prepare && loads === 1) {
        window.evaluate(`${view.prepare}; location.reload()`).catch(() => {}); // it goes before it can answer
        return;
      }
      if (loads > (view?.prepare ? 2 : 1)) return;
      check(window, { ...CHECKS, ...view?.checks }).then(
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

async function check(window: ShellWindow, checks: Checks): Promise<void> {
  const until = Date.now() + CHECK_MS;
  for (const [name, script] of Object.entries(checks))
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
