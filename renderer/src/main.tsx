import { createElement } from "react";
import { createRoot } from "react-dom/client";
import { standaloneRoom } from "./relocation/standaloneRoom.js";
import { DesktopWindowFrame } from "./screens/frame/DesktopWindowFrame.js";
import { MainWindow } from "./screens/main/MainWindow.js";
import { restoreSavedConnection } from "./screens/main/restoreSavedConnection.js";
import { awaitWindowStorage, openWindowStorage } from "./storage/keptStorage.js";
import "./styles/base.css";

const isPinBoard = new URLSearchParams(location.search).get("view") === "pinboard";
if (isPinBoard) {
  document.title = "Vantorel — Pin Board"; // the desktop lists its windows by this
  document.body.style.background = "var(--board)"; // also while its screen is still being read
}

/**
 * The page's one step: the storage must be right before the screens read it. The live note is imported above, so that the
 * browser loads it together with this file; the board, which opens later, while the storage is read.
 */
async function rendererBootstrap(root: HTMLElement): Promise<void> {
  const board = isPinBoard ? import("./screens/board/PinBoardWindow.js") : undefined;
  try {
    await awaitWindowStorage();
    if (globalThis.nuvrelDesktopSession && !isPinBoard) {
      const saved = globalThis.nuvrelDesktopSession.read();
      if (!saved?.ok) throw new Error("The saved connection could not be read.");
      restoreSavedConnection(openWindowStorage(), saved.session ?? null, standaloneRoom);
    }
    const Screen = (await board)?.PinBoardWindow ?? MainWindow;
    createRoot(root).render(createElement(Screen));
  } catch {
    const notice = "Couldn’t load your saved connection. Restart Vantorel.";
    createRoot(root).render(createElement(DesktopWindowFrame, { notice })); // it can be moved and closed at least
  }
}

void rendererBootstrap(document.getElementById("root")!);
