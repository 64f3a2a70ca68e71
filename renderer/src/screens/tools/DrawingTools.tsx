/*
 * Connects the drawing toolbar to an open note: settings and undo state flow in from the note, and
 * what the toolbar reports becomes a change of either the drawing settings or the note itself.
 * Only clearing edits the note's content here.
 */
import { type DrawingTool, DrawingToolbar } from "../../editors/index.js";
import { clearDrawings } from "../content/noteChanges.js";
import type { OpenNote } from "../note/useOpenNote.js";
import { changeInk, commitColor, inkOf, type KnownColors } from "./drawingSettings.js";
import type { ToolPopupProps } from "./useToolPopup.js";

export interface DrawingToolsProps extends Partial<ToolPopupProps> {
  open: OpenNote;
  tool: DrawingTool;
  /**
   * Decides whether a committed colour that is already among the recent ones keeps its place or
   * moves to the front.
   */
  knownColors: KnownColors;
  visible: boolean;
  optionsVisible: boolean;
  onToolChange: (tool: DrawingTool) => void;
  onClose: () => void;
}

/** The drawing toolbar, at work on an open note. */
export function DrawingTools({ open, knownColors, ...toolbar }: DrawingToolsProps) {
  // Each settings change is a function of the settings before it, so quick reports from a slider
  // build on one another and not on the values of an older render.
  const { drawing: settings, setDrawing: change } = open;
  const { tool } = toolbar;
  return (
    <DrawingToolbar
      {...toolbar}
      {...inkOf(settings, tool)}
      shape={settings.shape}
      shapeFilled={settings.shapeFilled}
      penSize={settings.sizes.pen}
      highlighterSize={settings.sizes.highlighter}
      eraserSize={settings.sizes.eraser}
      canUndo={open.canUndo}
      canClear={open.note.drawings.length > 0}
      onUndo={open.undo}
      onClear={() => open.editing.change(clearDrawings, { kind: "drawing" })}
      onColorChange={(color) => change((before) => changeInk(before, tool, { color }))}
      onColorCommit={(color) => change((before) => commitColor(before, tool, color, knownColors))}
      onOpacityChange={(opacity) => change((before) => changeInk(before, tool, { opacity }))}
      onShapeChange={(shape) => change((before) => ({ ...before, shape }))}
      onShapeFilledChange={(shapeFilled) => change((before) => ({ ...before, shapeFilled }))}
      onToolSizeChange={(sized, size) =>
        change((before) => ({ ...before, sizes: { ...before.sizes, [sized]: size } }))
      }
    />
  );
}
