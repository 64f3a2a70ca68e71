import type { NuvrelNote } from "@vantorel/protocol";
import type { ReactNode, RefObject } from "react";
import bars from "../../../controls/bars.module.css";
import type { FormattingState, RichTextEditorHandle } from "../../../editors/index.js";
import { DrawingTools } from "../../tools/DrawingTools.js";
import type { DrawingSettings } from "../../tools/drawingSettings.js";
import { FormattingTools } from "../../tools/FormattingTools.js";
import styles from "./LiveTray.module.css";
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
export function LiveTray({ note, modes, ...props }: LiveTrayProps) {
  const { mode, tool, areToolsShown, areOptionsShown } = modes.state;
  const popups = {
    closePopupsSignal: props.closePopupsSignal,
    onPopupOpenChange: props.onPopupOpenChange,
  };
  return (
    <footer className={`${bars.tray} ${styles.tray}`}>
      {mode === "formatting" && (
        <FormattingTools
          {...popups}
          editor={props.editor}
          state={props.formatting}
          visible={areToolsShown}
          onHeightChange={modes.setFormattingHeight}
          onClose={modes.exitTextFormattingMode}
        />
      )}
      {mode === "drawing" && (
        <DrawingTools
          {...popups}
          tool={tool}
          settings={props.drawing}
          onSettingsChange={props.onDrawingSettingsChange}
          knownColors="stay"
          visible={areToolsShown}
          optionsVisible={areOptionsShown}
          canUndo={props.canUndoDrawing}
          canClear={note.drawings.length > 0}
          onToolChange={modes.changeDrawingTool}
          onUndo={props.onUndoDrawing}
          onClear={props.onClearDrawings}
          onClose={modes.exitDrawingMode}
        />
      )}
      {mode === "actions" && props.children}
    </footer>
  );
}
