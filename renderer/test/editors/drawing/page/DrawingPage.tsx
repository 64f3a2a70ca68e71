/*
 * Renders a drawing canvas on an empty note with its toolbar below, and lets tests steer both
 * through `window.page`. The page plays the host: the canvas reports a change, the page stores it
 * in its state, and the new drawings go back to the canvas as a prop. Calls worth checking leave a
 * word in a list that lives in a ref, so writing to it renders nothing. Props set from outside are
 * spread last onto the canvas and win over the page's state there, while the toolbar goes on
 * showing that state.
 */
import {
  type DrawingPath,
  type DrawingShape,
  mergeListByIdThreeWay,
  type NoteLayout,
} from "@vantorel/protocol";
import { useEffect, useRef, useState } from "react";
import { DrawingCanvas } from "../../../../src/editors/drawing/DrawingCanvas.js";
import { DrawingToolbar } from "../../../../src/editors/drawing/toolbar/DrawingToolbar.js";
import type { DrawingCanvasProps, DrawingTool } from "../../../../src/editors/drawing/types.js";

/** What the tests see and steer from outside. */
export interface DrawingPageControls {
  /**
   * The drawings as of the last change. The object on the window is replaced with each one, so
   * read it anew instead of keeping it.
   */
  drawings: DrawingPath[];
  calls: string[];
  /** Another device changes the note. */
  setDrawings: (change: (drawings: DrawingPath[]) => DrawingPath[]) => void;
  setProps: (props: Partial<DrawingCanvasProps> & { layout?: NoteLayout }) => void;
}

declare global {
  interface Window {
    page: DrawingPageControls;
  }
}

const COLORS = ["#FFE566", "#5BC8FF", "#FF5370", "#FFFFFF"];

/** A note with nothing but drawings, and the toolbar below it. */
export function DrawingPage() {
  const [tool, setTool] = useState<DrawingTool>("pen");
  const [color, setColor] = useState("#FFE566");
  const [opacity, setOpacity] = useState(1);
  const [shape, setShape] = useState<DrawingShape>("rectangle");
  const [shapeFilled, setShapeFilled] = useState(false);
  // The keys are the names under which the toolbar reports a changed size, so that one handler can
  // write them all.
  const [sizes, setSizes] = useState({ pen: 0.01, highlighter: 0.06, eraser: 0.05 });
  const [drawings, setDrawings] = useState<DrawingPath[]>([]);
  const [props, setProps] = useState<Partial<DrawingCanvasProps>>({});
  const calls = useRef<string[]>([]);
  // States to go back to, the newest last. Undoing with none left empties the note.
  const undo = useRef<DrawingPath[][]>([]);
  // Only the drawings need a new object. The list of calls stays the same array, and the setters
  // work on the latest state whenever they are called.
  useEffect(() => {
    window.page = {
      drawings,
      calls: calls.current,
      setDrawings,
      // Adds to the props set earlier, which stay in force until they are set again. A prop set to
      // undefined still hides the page's own value.
      setProps: (changed) => setProps((before) => ({ ...before, ...changed })),
    };
  }, [drawings]);
  return (
    <main style={{ position: "absolute", left: 30, top: 30, width: 424 }}>
      <div
        id="note"
        style={{ position: "relative", height: 425, borderRadius: 15, background: "var(--pin-default)" }}
      >
        <DrawingCanvas
          active
          tool={tool}
          color={color}
          opacity={opacity}
          shape={shape}
          shapeFilled={shapeFilled}
          penWidth={sizes.pen}
          highlighterWidth={sizes.highlighter}
          eraserSize={sizes.eraser}
          layout={{ version: 1, width: 424, height: 425 }}
          drawings={drawings}
          onBeginChange={() => {
            calls.current.push("begin");
            // Keeps the drawings from before the change, once for each begin and not for each
            // preview, so that one undo takes back a whole gesture.
            undo.current.push(drawings);
          }}
          onChange={(changed, previous) => {
            calls.current.push("change");
            // If the state is still the very array that the canvas started from, the change can
            // replace it. Otherwise something else changed it meanwhile, and a merge with the
            // previous state as its base keeps both sides.
            setDrawings((current) =>
              current === previous ? changed : mergeListByIdThreeWay(changed, previous, current),
            );
          }}
          {...props}
        />
      </div>
      <footer style={{ marginTop: 15, borderRadius: 20, background: "var(--ink)", boxShadow: "var(--well)" }}>
        <DrawingToolbar
          tool={tool}
          color={color}
          opacity={opacity}
          shape={shape}
          shapeFilled={shapeFilled}
          recentColors={COLORS}
          penSize={sizes.pen}
          highlighterSize={sizes.highlighter}
          eraserSize={sizes.eraser}
          canUndo={undo.current.length > 0}
          canClear={drawings.length > 0}
          visible
          optionsVisible={tool !== "select"}
          onClose={() => calls.current.push("close")}
          onToolChange={setTool}
          onColorChange={setColor}
          onColorCommit={(committed) => calls.current.push(`commit ${committed}`)}
          onOpacityChange={setOpacity}
          onShapeChange={setShape}
          onShapeFilledChange={setShapeFilled}
          onToolSizeChange={(changed, size) => setSizes((before) => ({ ...before, [changed]: size }))}
          onPopupOpenChange={(isOpen) => calls.current.push(isOpen ? "popup" : "no popup")}
          onUndo={() => setDrawings(undo.current.pop() ?? [])}
          onClear={() => setDrawings([])}
        />
      </footer>
    </main>
  );
}
