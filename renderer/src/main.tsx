import { createElement } from "react";
import { standaloneRoom } from "./relocation/standaloneRoom.js";
import { restoreSavedConnection } from "./screens/main/restoreSavedConnection.js";
import { openWindowStorage } from "./storage/keptStorage.js";
import "./styles/base.css";

const isPinBoard = new URLSearchParams(location.search).get("view") === "pinboard";
if (isPinBoard) document.title = "Vantorel — Pin Board"; // the desktop lists its windows by this

/** The page's one step: the storage must be right before the screens read it. */
async function rendererBootstrap(root: HTMLElement): Promise<void> {
  try {
    // On their way meanwhile.
    const screens = Promise.all([
      import("react-dom/client"),
      isPinBoard
        ? import("./screens/board/PinBoardWindow.js").then(({ PinBoardWindow }) => PinBoardWindow)
        : import("./screens/main/MainWindow.js").then(({ MainWindow }) => MainWindow),
    ]);
    if (globalThis.nuvrelDesktopSession && !isPinBoard) {
      const saved = globalThis.nuvrelDesktopSession.read();
      if (!saved?.ok) throw new Error("The saved connection could not be read.");
      restoreSavedConnection(openWindowStorage(), saved.session ?? null, standaloneRoom);
    }
    const [{ createRoot }, Screen] = await screens;
    createRoot(root).render(createElement(Screen));
  } catch {
    const message = document.createElement("p");
    message.textContent = "Couldn’t load your saved connection. Restart Vantorel.";
    root.replaceChildren(message);
  }
}

void rendererBootstrap(document.getElementById("root")!);
