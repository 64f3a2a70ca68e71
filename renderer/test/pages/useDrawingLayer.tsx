/*
 * Joins the drawing canvas and its toolbar through shared settings, while the drawings themselves
 * stay with the caller. The canvas announces a change before making it, which is when the undo
 * stack takes its snapshot; the change then goes to the caller as a function of the current
 * drawings. Closing the toolbar leaves a canvas on which strokes can still be selected, and
 * startDrawing brings the tools back with the pen.
 */
import {
  type DrawingPath,
  type DrawingShape,
  mergeListByIdThreeWay,
  type NoteLayout,
} from "@vantorel/protocol";
import { type ReactElement, useRef, useState } from "react";
import {
  DrawingCanvas,
  type DrawingCanvasProps,
  type DrawingTool,
  DrawingToolbar,
} from "../../src/editors/index.js";

export interface DrawingLayerOptions {
  drawings: DrawingPath[];
  layout: NoteLayout;
  onChange: (change: (drawings: DrawingPath[]) => DrawingPath[]) => void;
  /** Whether the tools are out from the start. */
  isDrawing?: boolean;
  /** Every call of the canvas and the toolbar that has no other effect here. */
  onCall?: (call: string) => void;
  /** Replaces inputs of the canvas. */
  overrides?: Partial<DrawingCanvasProps>;
}

export interface DrawingLayer {
  /** Lies over the text of the note. */
  canvas: ReactElement;
  /** Null while the tools are put away. */
  toolbar: ReactElement | null;
  startDrawing: () => void;
}

const COLORS = ["#FFE566", "#5BC8FF", "#FF5370", "#FFFFFF"];

/** The drawing layer of a note with its toolbar and an undo of its own, as the screens put them together. */
export function useDrawingLayer(options: DrawingLayerOptions): DrawingLayer {
  const { drawings, onChange, onCall } = options;
  const [isDrawing, setIsDrawing] = useState(options.isDrawing ?? false);
  const [hasSelection, setHasSelection] = useState(false);
  // Follows the starting mode: the pen when the tools are out, otherwise selecting.
  const [tool, setTool] = useState<DrawingTool>(isDrawing ? "pen" : "select");
  const [color, setColor] = useState("#FFE566");
  const [opacity, setOpacity] = useState(1);
  const [shape, setShape] = useState<DrawingShape>("rectangle");
  const [shapeFilled, setShapeFilled] = useState(false);
  const [sizes, setSizes] = useState({ pen: 0.01, highlighter: 0.06, eraser: 0.05 });
  // Whole lists of drawings, the newest last, each from before a change. Pushing to the ref
  // renders nothing; canUndo is read anew when the changed drawings cause a render.
  const undo = useRef<DrawingPath[][]>([]);

  const settings = { tool, color, opacity, shape, shapeFilled, eraserSize: sizes.eraser };
  // The overrides are spread last, so they can replace even the handlers here; the undo or merge
  // of a replaced handler then no longer happens.
  const canvas = (
    <DrawingCanvas
      {...settings}
      active={isDrawing || hasSelection}
      passiveSelectable
      penWidth={sizes.pen}
      highlighterWidth={sizes.highlighter}
      layout={options.layout}
      drawings={drawings}
      onBeginChange={() => {
        onCall?.("begin");
        // Must be taken now, as the drawings are still those from before the change.
        undo.current.push(drawings);
      }}
      onChange={(changed, previous) => {
        onCall?.("change");
        // If the canvas started from [a] and made [a, c] while another device made [a, b], plain
        // replacement would lose b, so all three lists go into a merge. When nothing came in
        // between, current is the same array as previous and the new list is taken as it is.
        onChange((current) =>
          current === previous ? changed : mergeListByIdThreeWay(changed, previous, current),
        );
      }}
      onSelectionChange={setHasSelection}
      {...options.overrides}
    />
  );
  const toolbar = isDrawing ? (
    <DrawingToolbar
      {...settings}
      recentColors={COLORS}
      penSize={sizes.pen}
      highlighterSize={sizes.highlighter}
      canUndo={undo.current.length > 0}
      canClear={drawings.length > 0}
      visible
      optionsVisible={tool !== "select"}
      onClose={() => {
        // Back to selecting, so the canvas does not keep the pen once its toolbar is gone; it then
        // counts as active only while something is selected.
        setTool("select");
        setIsDrawing(false);
      }}
      onToolChange={setTool}
      onColorChange={setColor}
      onColorCommit={(committed) => onCall?.(`commit ${committed}`)}
      onOpacityChange={setOpacity}
      onShapeChange={setShape}
      onShapeFilledChange={setShapeFilled}
      onToolSizeChange={(changed, size) => setSizes((before) => ({ ...before, [changed]: size }))}
      onPopupOpenChange={(isOpen) => onCall?.(isOpen ? "popup opened" : "popup closed")}
      onUndo={() => onChange(() => undo.current.pop() ?? [])}
      onClear={() => onChange(() => [])}
    />
  ) : null;
  const startDrawing = () => {
    setTool("pen");
    setIsDrawing(true);
  };
  return { canvas, toolbar, startDrawing };
}
