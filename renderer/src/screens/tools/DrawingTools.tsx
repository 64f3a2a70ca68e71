import { type DrawingTool, DrawingToolbar } from "../../editors/index.js";
import { changeInk, commitColor, type DrawingSettings, inkOf, type KnownColors } from "./drawingSettings.js";

export interface DrawingToolsProps {
  tool: DrawingTool;
  settings: DrawingSettings;
  onSettingsChange: (change: (settings: DrawingSettings) => DrawingSettings) => void;
  knownColors: KnownColors;
  visible: boolean;
  optionsVisible: boolean;
  /** Another value closes the open popup. */
  closePopupsSignal?: number;
  onPopupOpenChange?: (isOpen: boolean) => void;
  canUndo: boolean;
  canClear: boolean;
  onToolChange: (tool: DrawingTool) => void;
  onUndo: () => void;
  onClear: () => void;
  onClose: () => void;
}

/** The drawing toolbar with its settings. */
export function DrawingTools({
  settings,
  onSettingsChange: change,
  knownColors,
  ...toolbar
}: DrawingToolsProps) {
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
