import type { ComponentType } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import "../../src/styles/base.css";

declare global {
  interface Window {
    /** Starts anew with an empty note, much faster than opening the page again. */
    showEmptyNote: () => void;
  }
}

export function mountPage(Page: ComponentType): void {
  const root = createRoot(document.getElementById("root")!);
  let notes = 0;
  window.showEmptyNote = () => flushSync(() => root.render(<Page key={notes++} />));
  window.showEmptyNote();
}
