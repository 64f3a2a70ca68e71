import type { NuvrelNote } from "@vantorel/protocol";
import type { ReactNode, RefObject } from "react";
import bars from "../../../controls/bars.module.css";
import {
  DrawingToolbar,
  type FormattingState,
  type RichTextEditorHandle,
  RichTextToolbar,
} from "../../../editors/index.js";
import { changeInk, commitColor, type DrawingSettings, inkOf } from "./drawingSettings.js";
import type { ToolbarModes } from "./useToolbarModes.js";

export interface LiveTrayProps {
  note: NuvrelNote;
  modes: ToolbarModes;
  editor: RefObject<RichTextEditorHandle | null>;
  formatting: FormattingState;
  drawing: DrawingSettings;
  onDrawingSettingsChange: (change: (settings: DrawingSettings) => DrawingSettings) => void;
  /** Another value closes the open popup of the toolbar. */
  closePopupsSignal: number;
  onPopupOpenChange: (isOpen: boolean) => void;
  canUndoDrawing: boolean;
  onUndoDrawing: () => void;
  onClearDrawings: () => void;
  /** The plain actions. */
  children: ReactNode;
}

/** The bar below the note: its actions, or the tools of one of the two modes. */
export function LiveTray(props: LiveTrayProps) {
  const { mode } = props.modes.state;
  return (
    <footer className={bars.tray}>
      {mode === "formatting" && <FormattingTools {...props} />}
      {mode === "drawing" && <DrawingTools {...props} />}
      {mode === "actions" && props.children}
    </footer>
  );
}

function FormattingTools({ modes, editor, formatting, ...props }: LiveTrayProps) {
  return (
    <RichTextToolbar
      state={formatting}
      visible={modes.state.areToolsShown}
      closePopupsSignal={props.closePopupsSignal}
      onPopupOpenChange={props.onPopupOpenChange}
      onHeightChange={modes.setFormattingHeight}
      onClose={modes.exitFormatting}
      onToggleBullet={() => editor.current?.toggleBullet()}
      onToggleNumbered={() => editor.current?.toggleNumbered()}
      onToggleBold={() => editor.current?.toggleMark("bold")}
      onToggleItalic={() => editor.current?.toggleMark("italic")}
      onToggleUnderline={() => editor.current?.toggleMark("underline")}
      onToggleStrike={() => editor.current?.toggleMark("strike")}
      onAlignChange={(alignment) => editor.current?.setAlignment(alignment)}
      onScaleChange={(scale) => editor.current?.setScale(scale, false)}
      onScaleCommit={() => editor.current?.focus()}
      onColorChange={(color) => editor.current?.setColor(color)}
    />
  );
}

function DrawingTools({ modes, note, drawing, onDrawingSettingsChange: change, ...props }: LiveTrayProps) {
  const { tool, areToolsShown, areOptionsShown } = modes.state;
  return (
    <DrawingToolbar
      tool={tool}
      {...inkOf(drawing, tool)}
      shape={drawing.shape}
      shapeFilled={drawing.shapeFilled}
      penSize={drawing.sizes.pen}
      highlighterSize={drawing.sizes.highlighter}
      eraserSize={drawing.sizes.eraser}
      canUndo={props.canUndoDrawing}
      canClear={note.drawings.length > 0}
      visible={areToolsShown}
      optionsVisible={areOptionsShown}
      closePopupsSignal={props.closePopupsSignal}
      onPopupOpenChange={props.onPopupOpenChange}
      onClose={modes.exitDrawing}
      onToolChange={modes.changeTool}
      onColorChange={(color) => change((settings) => changeInk(settings, tool, { color }))}
      onColorCommit={(color) => change((settings) => commitColor(settings, tool, color))}
      onOpacityChange={(opacity) => change((settings) => changeInk(settings, tool, { opacity }))}
      onShapeChange={(shape) => change((settings) => ({ ...settings, shape }))}
      onShapeFilledChange={(shapeFilled) => change((settings) => ({ ...settings, shapeFilled }))}
      onToolSizeChange={(sized, size) =>
        change((settings) => ({ ...settings, sizes: { ...settings.sizes, [sized]: size } }))
      }
      onUndo={props.onUndoDrawing}
      onClear={props.onClearDrawings}
    />
  );
}
