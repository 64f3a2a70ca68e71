import { type ChromiumShellOptions, createChromiumShell, type DesktopShell } from "@vantorel/shell";
import type { ApplicationOptions } from "./application.js";

/**
 * Starts the shell, and reads the rest of the program while the browser starts, which takes longer: so the first window
 * comes sooner. What is imported here and by the program that calls this is read before the browser.
 */
export async function startWithBrowser(
  shellOptions: ChromiumShellOptions,
  options: Omit<ApplicationOptions, "shell">,
): Promise<DesktopShell> {
  const shell = createChromiumShell(shellOptions);
  // It counts only when it is asked for before the shell starts, which also tells the user of a failure.
  if (!options.selfTest) shell.claimSingleInstance().catch(() => {});
  await new Promise<void>((done) => shell.on("ready", done));
  const { runApplication } = await import("./application.js");
  await runApplication({ ...options, shell });
  return shell;
}
