import { createRoot } from "react-dom/client";
import "../../../../src/styles/base.css";
import { DrawingPage } from "./DrawingPage.js";

createRoot(document.getElementById("root")!).render(<DrawingPage />);
