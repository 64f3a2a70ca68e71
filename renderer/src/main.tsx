import { createRoot } from "react-dom/client";
import { DesktopWindowFrame } from "./screens/frame/DesktopWindowFrame.js";
import "./styles/base.css";

const isPinBoard = new URLSearchParams(location.search).get("view") === "pinboard";

createRoot(document.getElementById("root")!).render(
  <DesktopWindowFrame title={isPinBoard ? "Pin Board" : "Vantorel"} pinBoard={isPinBoard} />,
);
