import type { ShellDialogs } from "../system/dialogs.js";
import type { ChromiumWindow, Page } from "./chromiumWindow.js";

/**
 * Shows the desktop's dialog where a page lets the user choose a file. The browser's own takes a double click or Enter on
 * a file for "Cancel".
 */
export async function answerFileChooser(
  window: ChromiumWindow,
  { devTools, sessionId }: Page,
  dialogs: ShellDialogs,
): Promise<void> {
  let isOpen = false;
  const choose = async (backendNodeId: number) => {
    if (isOpen) return; // asked twice, by a double click on the button
    isOpen = true;
    const path = await dialogs.open(window, "Open File").finally(() => {
      isOpen = false;
    });
    if (path !== null)
      await devTools.send("DOM.setFileInputFiles", { files: [path], backendNodeId }, sessionId);
  };
  devTools.on(
    "Page.fileChooserOpened",
    ({ backendNodeId }) => void choose(backendNodeId).catch(() => {}), // the window may have closed
    sessionId,
  );
  await devTools.send("Page.setInterceptFileChooserDialog", { enabled: true }, sessionId);
}
