import { createRoot } from "react-dom/client";
import { PinBoardWindow } from "./screens/board/PinBoardWindow.js";
import { LivePinWindow } from "./screens/live/LivePinWindow.js";
import "./styles/base.css";

const isPinBoard = new URLSearchParams(location.search).get("view") === "pinboard";
if (isPinBoard) document.title = "Vantorel — Pin Board"; // the desktop lists its windows by this

createRoot(document.getElementById("root")!).render(isPinBoard ? <PinBoardWindow /> : <LivePinWindow />);
