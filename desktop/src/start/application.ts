import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { removeLeftovers } from "@vantorel/files";
import type { DesktopShell, Question, ShellWindow } from "@vantorel/shell";
import { createIdentityRequests } from "../bridge/identityRequests.js";
import { registerChannels } from "../bridge/register.js";
import { createSessionRequests } from "../bridge/sessionRequests.js";
import { createStorageRequests } from "../bridge/storageRequests.js";
import { createClipboardRequests } from "../clipboard/clipboardRequests.js";
import { createDownloadRequests, Downloads } from "../downloads/downloads.js";
import { removeInterruptedDownloads } from "../downloads/interruptedDownloads.js";
import { resolveTrustedDevServerUrl } from "../security/pageTrust.js";
import { WindowRecords } from "../storage/windowRecords.js";
import { createDesktopUpdateService, readPackagedUpdatePolicy } from "../updates/updateService.js";
import { ApplicationWindows } from "../windows/applicationWindows.js";
import { installPackagedRendererProtocol } from "../windows/rendererPages.js";
import { createWindowRequests } from "../windows/windowRequests.js";
import { completeAppReset, createAppReset } from "./appReset.js";
import { DesktopServices } from "./services.js";

export interface ApplicationOptions {
  shell: DesktopShell;
  /** The folder of the main process, where the build leaves its settings. */
  programFolder: string;
  /** The folder of the built pages. */
  rendererRoot: string;
  /** Each application that runs at the same time needs one of its own. */
  relayPort: number;
  /** Address of a local development server that serves the pages instead. */
  devServer?: string | undefined;
  /** Runs hidden, beside other instances and without a relay; gets the live-note window once it is open. */
  selfTest?(shell: DesktopShell, window: ShellWindow): void;
}

/** Joins the parts of the application and runs it until it quits. A second instance hands over to the first and ends. */
export async function runApplication(options: ApplicationOptions): Promise<void> {
  const { shell, programFolder, rendererRoot, relayPort, devServer, selfTest } = options;
  const devServerUrl = resolveTrustedDevServerUrl(devServer, shell.packaged);
  if (devServer && !devServerUrl && !shell.packaged)
    console.warn(
      `Ignoring ${devServer}: development permits only the loopback development server on port 5173.`,
    );
  const pages = { packagedEntryPath: join(rendererRoot, "index.html"), devServerUrl };

  const windows = new ApplicationWindows({ shell, pages, hidden: selfTest !== undefined });
  let isEnding = false;
  shell.on("before-quit", () => {
    isEnding = true;
  });
  if (!selfTest && !(await shell.claimSingleInstance())) return shell.quit();

  let hasOpened = false;
  shell.on("second-start", () => {
    if (isEnding) return shell.relaunch(); // a window opened now would go at once
    const [first] = shell.windows();
    if (first)
      first.reveal().catch(() => {}); // it may be closing
    else if (hasOpened) windows.createWindow(); // until then start-up itself is about to open one
  });
  shell.on("all-closed", () => {
    if (process.platform !== "darwin") shell.quit();
  });
  await new Promise<void>((done) => shell.on("ready", done));

  const runsWithoutRelay = devServerUrl !== null || selfTest !== undefined;
  const services = new DesktopServices({
    shell,
    programFolder,
    relayPort,
    runsWithoutRelay,
    async mayForgetDevices() {
      const isWanted = await mayForgetDevices(shell);
      if (!isWanted) shell.quit();
      return isWanted;
    },
  });
  const resetApp = createAppReset(shell, services);
  const downloads = new Downloads(shell);
  const records = new WindowRecords(shell.userData);
  registerChannels(shell, pages, windows, {
    ...createSessionRequests(services, resetApp),
    ...createStorageRequests(shell, records, windows),
    ...createIdentityRequests(services),
    ...createClipboardRequests(shell.clipboard),
    ...createDownloadRequests(downloads),
    ...createWindowRequests(windows),
  });
  closeBeforeQuit(shell, services, windows, downloads, records);

  shell.setName("Vantorel");
  try {
    await completeAppReset(shell.userData, shell);
  } catch {
    await shell.dialogs.error("Reset incomplete", "Restart Vantorel to finish resetting.");
    return shell.quit();
  }
  await removeLeftovers(shell.userData);
  await removeInterruptedDownloads(shell.userData);
  installPackagedRendererProtocol(shell, rendererRoot);
  try {
    await services.start();
    if (isEnding) return;
    if (services.isIdentityLost && (await mayReset(shell))) return await resetApp();
  } catch (error) {
    await services.close();
    return shell.giveUp((error as Error).message);
  }
  const window = windows.createWindow();
  hasOpened = true;
  selfTest?.(shell, window);
  if (!selfTest) startUpdates(shell, programFolder);
  shell.on("activate", () => {
    if (shell.windows().length === 0) windows.createWindow();
  });
}

/** Asks before the windows open, which could only tell that nothing works. True for the first of the two answers. */
async function askAboutLoss(
  { dialogs }: DesktopShell,
  loss: Omit<Question, "title" | "cancel">,
): Promise<boolean> {
  console.error(loss.message);
  return (await dialogs.ask({ ...loss, title: "Vantorel", cancel: 1 })) === 0;
}

const mayReset = (shell: DesktopShell): Promise<boolean> =>
  askAboutLoss(shell, {
    message: "This computer’s identity can’t be read.",
    detail:
      "Without it Vantorel can’t connect. Nothing was changed: if you have a copy of the missing file, put it back and " +
      "start again. A reset erases the Pins and pairings on this computer.",
    buttons: ["Reset Vantorel", "Not now"],
    isCareful: true,
  });

const mayForgetDevices = (shell: DesktopShell): Promise<boolean> =>
  askAboutLoss(shell, {
    message: "The list of paired devices can’t be read.",
    detail:
      "Vantorel can go on without it. Your Pins stay, and you can pair your devices again. Nothing is deleted: the " +
      `damaged file is kept in ${shell.userData}.`,
    buttons: ["Go on without it", "Quit"],
  });

/** Only a build that says so looks for updates. */
function startUpdates(shell: DesktopShell, programFolder: string): void {
  const { packaged, updates: engine, dialogs } = shell;
  const policy = packaged && engine ? readPackagedUpdatePolicy(programFolder) : null;
  if (!policy || !engine) return;
  const updates = createDesktopUpdateService({ app: shell, engine, dialogs, policy });
  shell.on("before-quit", () => updates.stop());
  updates.start();
}

/** A page ends its finishing by itself before that; one that hangs doesn't keep the computer from shutting down. */
const WINDOWS_CLOSED_WITHIN_MS = 40_000;

/** Holds the first quit back until everything that writes has come to its end: the windows first, which need the rest. */
function closeBeforeQuit(
  shell: DesktopShell,
  services: DesktopServices,
  windows: ApplicationWindows,
  downloads: Downloads,
  records: WindowRecords,
): void {
  let state: "running" | "closing" | "closed" = "running";
  async function close(): Promise<void> {
    const isWantedAgain = new Promise<void>((done) => shell.on("second-start", done));
    await Promise.race([windows.close(), wait(WINDOWS_CLOSED_WITHIN_MS, undefined, { ref: false })]);
    // Everything else still runs: who writes on a phone meanwhile is heard.
    await Promise.race([services.relay?.handOver(), isWantedAgain]);
    const [, failures] = await Promise.all([downloads.cancelAll(), services.close(), records.flush()]);
    for (const failure of failures) console.error("Could not finish saving Vantorel before quit:", failure);
    state = "closed";
    shell.quit();
  }
  shell.on("before-quit", (holdBack) => {
    windows.flushPlacement();
    if (state === "closed") return;
    holdBack();
    if (state === "closing") return;
    state = "closing";
    void close();
  });
}
