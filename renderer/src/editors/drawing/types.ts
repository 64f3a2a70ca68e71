import type { DrawingPath, DrawingShape } from "@vantorel/protocol";

export type DrawingTool = "select" | "pen" | "highlighter" | "eraser" | "shape";

/** What the tools draw with; sizes are fractions of the surface's shorter side. */
export interface DrawingToolSettings {
  tool: DrawingTool;
  color: string;
  opacity: number;
  shape: DrawingShape;
  shapeFilled: boolean;
  penWidth: number;
  highlighterWidth: number;
  eraserSize: number;
}

export type DrawingList = readonly DrawingPath[];
