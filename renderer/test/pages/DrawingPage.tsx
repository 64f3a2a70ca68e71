/*
 * Puts the drawing layer alone on a paper of 424 by 425 and mirrors it to window.page. Strokes
 * from the canvas and changes through setDrawings end in the same state setter, so both are
 * rendered alike. The controls are published by an effect, again after each change of the
 * drawings, so a test has to read window.page afresh to see new ones.
 */
import type { DrawingPath } from "@vantorel/protocol";
import { useEffect, useRef, useState } from "react";
import bars from "../../src/controls/bars.module.css";
import type { DrawingCanvasProps } from "../../src/editors/index.js";
import { useDrawingLayer } from "./useDrawingLayer.js";

/** What the tests see and steer from outside. */
export interface DrawingPageControls {
  drawings: DrawingPath[];
  calls: string[];
  /** Another device changes the note. */
  setDrawings: (change: (drawings: DrawingPath[]) => DrawingPath[]) => void;
  /** Replaces inputs of the canvas. */
  setProps: (props: Partial<DrawingCanvasProps>) => void;
}

declare global {
  interface Window {
    page: DrawingPageControls;
  }
}

/** A note with nothing but drawings, and the toolbar below it. */
export function DrawingPage() {
  const [drawings, setDrawings] = useState<DrawingPath[]>([]);
  const [overrides, setOverrides] = useState<Partial<DrawingCanvasProps>>({});
  // A ref, because recording a call must not render the page; its one array is handed out again
  // with each new set of controls.
  const calls = useRef<string[]>([]);
  useEffect(() => {
    window.page = {
      drawings,
      calls: calls.current,
      setDrawings,
      // Merged over what was set before, so an input stays replaced until it is set again.
      setProps: (changed) => setOverrides((before) => ({ ...before, ...changed })),
    };
  }, [drawings]);
  const { canvas, toolbar } = useDrawingLayer({
    drawings,
    layout: { version: 1, width: 424, height: 425 },
    onChange: setDrawings,
    isDrawing: true,
    onCall: (call) => calls.current.push(call),
    overrides,
  });
  return (
    <main style={{ position: "absolute", left: 30, top: 30, width: 424 }}>
      <div
        id="note"
        style={{ position: "relative", height: 425, borderRadius: 15, background: "var(--pin-default)" }}
      >
        {canvas}
      </div>
      <footer className={bars.tray} style={{ marginTop: 15 }}>
        {toolbar}
      </footer>
    </main>
  );
}
