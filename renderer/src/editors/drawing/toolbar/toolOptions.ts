import type { DrawingShape } from "@vantorel/protocol";
import { Circle, type LucideIcon, Minus, MoveUpRight, Square, Triangle } from "lucide-react";
import type { DrawingTool } from "../types.js";

/** The tools that have a size. */
export type SizedTool = "pen" | "highlighter" | "eraser";
/** The options that open a popup. */
export type DrawingOption = "size" | "colour" | "opacity" | "shape";

export interface DrawingToolbarProps {
  tool: DrawingTool;
  /** Written #RRGGBB. */
  color: string;
  opacity: number;
  shape: DrawingShape;
  shapeFilled: boolean;
  recentColors: readonly string[];
  penSize: number;
  highlighterSize: number;
  eraserSize: number;
  canUndo: boolean;
  canClear: boolean;
  /** Shows the tools. */
  visible: boolean;
  /** Shows the options of the current tool. */
  optionsVisible: boolean;
  /** A counter; every change closes the open popup. */
  closePopupsSignal?: number;
  onClose: () => void;
  onToolChange: (tool: DrawingTool) => void;
  onColorChange: (color: string) => void;
  /** A colour was picked to the end, not just passed on the way. */
  onColorCommit: (color: string) => void;
  onOpacityChange: (opacity: number) => void;
  onShapeChange: (shape: DrawingShape) => void;
  onShapeFilledChange: (filled: boolean) => void;
  onToolSizeChange: (tool: SizedTool, size: number) => void;
  onPopupOpenChange?: (open: boolean) => void;
  onUndo: () => void;
  onClear: () => void;
}

/** Fractions of the surface's shorter side. */
const SIZE_RANGES: Record<SizedTool, { min: number; max: number }> = {
  pen: { min: 0.004, max: 0.06 },
  highlighter: { min: 0.015, max: 0.18 },
  eraser: { min: 0.012, max: 0.14 },
};

export const drawingSizeRange = (tool: SizedTool): { min: number; max: number } => SIZE_RANGES[tool];

/** The tool whose options are shown, or null for one without any. */
export const toolOptionsKind = (tool: DrawingTool): Exclude<DrawingTool, "select"> | null =>
  tool === "select" ? null : tool;

/** What can be set for the tool, in the order of its buttons. */
export function optionsOfTool(tool: DrawingTool): DrawingOption[] {
  const kind = toolOptionsKind(tool);
  if (kind === null) return [];
  if (kind === "eraser") return ["size"];
  return [kind === "shape" ? "shape" : "size", "colour", "opacity"];
}

export const DRAWING_SHAPE_CHOICES: readonly { shape: DrawingShape; Glyph: LucideIcon }[] = [
  { shape: "line", Glyph: Minus },
  { shape: "arrow", Glyph: MoveUpRight },
  { shape: "rectangle", Glyph: Square },
  { shape: "ellipse", Glyph: Circle },
  { shape: "triangle", Glyph: Triangle },
];
