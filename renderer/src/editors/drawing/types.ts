import type { DrawingPath, DrawingShape, NoteLayout } from "@vantorel/protocol";

export type DrawingTool = "select" | "pen" | "highlighter" | "eraser" | "shape";

/** In painting order: later drawings lie on top. */
export type DrawingList = readonly DrawingPath[];

/** What the tools draw with; widths and sizes are fractions of the surface's shorter side. */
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

/** Without these the canvas follows the text surface beside it. All in pixels. */
export interface ContentScrolling {
  getContentOffsetY?: () => number;
  getMaximumScrollY?: () => number;
  onScrollTo?: (offset: number) => void;
}

/** One canvas serves one note: a host that shows several keys it by the note's id. */
export interface DrawingCanvasProps extends DrawingToolSettings, ContentScrolling {
  /** Takes pointer input; otherwise it passes through to what lies below. */
  active: boolean;
  /** While not active, a press on a drawing asks to select it. */
  passiveSelectable?: boolean;
  /** In painting order. The host owns them and gets every change through `onChange`. */
  drawings: DrawingPath[];
  layout: NoteLayout;
  /** Pixels kept free between drawings and the edges. */
  selectionEdgePadding?: number;
  /** Whether drawings may reach below the content; they may unless this is false. */
  allowVerticalContentGrowth?: boolean;
  /** A counter: every change to a value above 0 clears the selection. */
  deselectSignal?: number;
  initialSelectionId?: string | null;
  /** Before the first change of a gesture or an action: the moment for an undo step. */
  onBeginChange?: () => void;
  /**
   * A preview or a result. `previous` is the list that it changes: a host whose own list went on meanwhile merges
   * the two, or it would undo what others drew.
   */
  onChange: (drawings: DrawingPath[], previous: DrawingPath[]) => void;
  onSelectionChange?: (hasSelection: boolean) => void;
  /** Returning false refuses the selection. */
  onPassiveSelectionAttempt?: (id: string, shiftKey: boolean) => unknown;
  onCanvasTouch?: () => void;
  /** Pixels that the drawings need. */
  onContentHeightChange?: (height: number) => void;
}
