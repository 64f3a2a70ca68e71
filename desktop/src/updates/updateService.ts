/*
 * Runs the update checks of a packaged application, by timer or on request. A check fetches the
 * manifest and verifies it, lets the engine look at the feed, compares the two, downloads the file
 * and finally asks the user about a restart. A failure at any step ends the check, is logged and
 * becomes the status "error". Only one check runs at a time, guarded by a flag that the timers and
 * interactive calls share.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@vantorel/protocol";
import type { DesktopShell, Dialogs, UpdateEngine } from "@vantorel/shell";
import { fetchManifest, type HttpClient } from "./fetchManifest.js";
import { assertUpdaterResultMatchesManifest, verifySignedUpdateManifest } from "./updateManifest.js";
import type { UpdatePolicy } from "./updatePolicy.js";

export const DEFAULT_CHECK_DELAY_MS = 8_000; // the application opens first
export const DEFAULT_CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000;
const MAX_LOGGED_ERROR_LENGTH = 240;
const POLICY_FILE_NAME = "desktop-update-policy.generated.json";

export type UpdateCheckResult =
  | { readonly status: "disabled" | "busy" | "current" | "error" }
  | { readonly status: "downloaded" | "installing"; readonly version: string };

export interface UpdateServiceOptions {
  app: Pick<DesktopShell, "packaged" | "version">;
  engine: UpdateEngine;
  dialogs: Pick<Dialogs, "ask" | "error">;
  /** Its content is verified at every check. */
  policy: UpdatePolicy;
  fetch?: HttpClient;
  logError?(message: string, detail: string): void;
  platform?: string;
  arch?: string;
  now?(): number;
  checkDelayMs?: number;
  checkIntervalMs?: number;
}

export interface DesktopUpdateService {
  readonly enabled: boolean;
  /** Schedules the checks; false when there are none. */
  start(): boolean;
  /** For good. A check that is running goes on to its end. */
  stop(): void;
  /** Never fails. An interactive check also tells the user when it could not be done. */
  checkForUpdates(options?: { interactive?: boolean }): Promise<UpdateCheckResult>;
}

/** What the build allows; null unless it switches updates on. */
export function readPackagedUpdatePolicy(programFolder: string): UpdatePolicy | null {
  try {
    const policy: unknown = JSON.parse(readFileSync(join(programFolder, POLICY_FILE_NAME), "utf8"));
    // Only `enabled` is looked at here, and it must be exactly true. The rest of the policy is
    // validated during each check, after the manifest has been fetched.
    return isRecord(policy) && policy.enabled === true ? (policy as unknown as UpdatePolicy) : null;
  } catch {
    // A missing or unreadable file counts as updates switched off, not as an error.
    return null;
  }
}

/** Looks for signed updates now and then. The engine does nothing before a manifest has been verified. */
export function createDesktopUpdateService(options: UpdateServiceOptions): DesktopUpdateService {
  const {
    app,
    engine,
    dialogs,
    policy,
    fetch = globalThis.fetch,
    logError = console.error,
    platform = process.platform,
    arch = process.arch,
    now = Date.now,
    checkDelayMs = DEFAULT_CHECK_DELAY_MS,
    checkIntervalMs = DEFAULT_CHECK_INTERVAL_MS,
  } = options;
  const enabled = app.packaged && policy.enabled === true;
  let isChecking = false;
  let isStopped = false;
  let timers: NodeJS.Timeout[] | null = null;

  async function check(): Promise<UpdateCheckResult> {
    const manifest = await fetchManifest(fetch, policy.manifestUrl);
    // The time is taken after the download, so a slow answer is judged by the moment at which it
    // is used.
    const context = { currentVersion: app.version, platform, arch, now: now() };
    const decision = verifySignedUpdateManifest(manifest, policy, context);
    if (!decision.updateAvailable) return { status: "current" };
    const { artifact, allowDowngrade: downgrade, payload } = decision;
    const { channel } = policy;

    // Stays off until the new download has finished: if a step in between throws, the engine is
    // left with installing on quit switched off.
    engine.installOnQuit(false);
    // Downgrades are allowed to the engine only for a signed rollback, and the setting is given
    // anew at each check that finds a different version.
    engine.configure({ feed: artifact.feedUrl, channel, prerelease: channel !== "stable", downgrade });
    // Stands before the download, so a feed that offers another version or checksum fails before
    // the file is requested.
    assertUpdaterResultMatchesManifest(await engine.check(), decision);
    // The feed may list other files beside the signed one.
    await engine.download({ url: artifact.url, bytes: artifact.bytes, sha512: artifact.sha512 });
    // From here on the update no longer depends on the answer below: "Later" leaves this switched
    // on.
    engine.installOnQuit(true);

    const { version } = payload;
    const buttons = ["Restart and update", "Later"];
    const answer = await dialogs.ask({
      title: "Vantorel update ready",
      message: `Vantorel ${version} is ready to install.`,
      detail: "Vantorel will restart. Your Pins stay saved.",
      buttons,
      cancel: 1,
    });
    // The answer is an index into `buttons`: 0 is the restart, and 1, which also stands for
    // cancelling, postpones it.
    if (answer !== 0) return { status: "downloaded", version };
    engine.quitAndInstall();
    return { status: "installing", version };
  }

  async function checkForUpdates({ interactive = false } = {}): Promise<UpdateCheckResult> {
    if (!enabled) return Object.freeze({ status: "disabled" });
    // After `stop` every new request gets "busy" too, although nothing may be running.
    if (isStopped || isChecking) return Object.freeze({ status: "busy" });
    // Set before the first `await`, so two calls in quick succession can't both get past the test
    // above. It stays set while the restart question is open, and a timer that fires meanwhile
    // gets "busy".
    isChecking = true;
    try {
      return Object.freeze(await check());
    } catch (error) {
      logError("Vantorel desktop update check failed:", sanitizeUpdateError(error));
      // A check started by a timer fails without a dialog and leaves only the line in the log.
      if (interactive)
        await dialogs.error(
          "Could not check for updates",
          "Couldn’t verify the update.\n\nTry again later. Your Pins are unaffected.",
        );
      return Object.freeze({ status: "error" });
    } finally {
      isChecking = false;
    }
  }

  return Object.freeze<DesktopUpdateService>({
    enabled,
    start() {
      // A repeated call finds `timers` set and doesn't schedule a second series.
      if (!enabled || isStopped || timers) return enabled;
      const run = () => void checkForUpdates();
      // Both count from the start: with the defaults the checks come after 8 seconds, then after 6
      // hours, 12 hours and so on. The interval is unreferenced, so it alone doesn't keep the
      // process alive.
      timers = [setTimeout(run, checkDelayMs), setInterval(run, checkIntervalMs).unref()];
      return true;
    },
    stop() {
      isStopped = true;
      // In Node `clearTimeout` ends an interval as well, so one loop serves both timers; before
      // `start` there is nothing to clear.
      for (const timer of timers ?? []) clearTimeout(timer);
    },
    checkForUpdates,
  });
}

/** The failure's text for the log, without addresses and checksums. */
export function sanitizeUpdateError(error: unknown): string {
  // The text is shortened last. Cut first, a checksum beginning at character 220 would keep only
  // 20 digits, too few for the pattern of 40, and would stay in the log.
  return String(error instanceof Error ? error.message : error)
    .replace(/https?:\/\/\S+/gi, "[update-url]")
    .replace(/[0-9a-f]{40,}/gi, "[digest]")
    .slice(0, MAX_LOGGED_ERROR_LENGTH);
}
