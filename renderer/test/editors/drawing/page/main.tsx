import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import "../../../../src/styles/base.css";
import { DrawingPage } from "./DrawingPage.js";

declare global {
  interface Window {
    /** Starts anew with an empty note, much faster than opening the page again. */
    showEmptyNote: () => void;
  }
}

const root = createRoot(document.getElementById("root")!);
let notes = 0;
window.showEmptyNote = () => flushSync(() => root.render(<DrawingPage key={notes++} />));
window.showEmptyNote();
