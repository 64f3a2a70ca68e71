/*
 * Shows one of three contents in the tray, chosen by the mode in the toolbar's state. The tools
 * report back through modes: closing them starts the way back to the plain actions, and a new
 * height of the formatting tools changes how much taller the window has to be.
 */
import type { ReactNode } from "react";
import bars from "../../../controls/bars.module.css";
import type { OpenNote } from "../../note/useOpenNote.js";
import { DrawingTools } from "../../tools/DrawingTools.js";
import { FormattingTools } from "../../tools/FormattingTools.js";
import type { ToolPopupProps } from "../../tools/useToolPopup.js";
import styles from "./LiveTray.module.css";
import type { ToolbarModes } from "./useToolbarModes.js";

export interface LiveTrayProps {
  open: OpenNote;
  modes: ToolbarModes;
  popup: ToolPopupProps;
  /** The plain actions. */
  children: ReactNode;
}

/** The bar below the note: its actions, or the tools of one of the two modes. */
export function LiveTray({ open, modes, popup, children }: LiveTrayProps) {
  // The mode decides what is mounted, areToolsShown whether it is visible. On entering, tools are
  // mounted hidden until the window has made room; on leaving, they stay mounted while they fade
  // out.
  const { mode, tool, areToolsShown, areOptionsShown } = modes.state;
  return (
    <footer className={`${bars.tray} ${styles.tray}`}>
      {mode === "formatting" && (
        <FormattingTools
          {...popup}
          editor={open.editor}
          state={open.formatting}
          visible={areToolsShown}
          onHeightChange={modes.setFormattingHeight}
          onClose={modes.exitTextFormattingMode}
        />
      )}
      {mode === "drawing" && (
        <DrawingTools
          {...popup}
          open={open}
          tool={tool}
          knownColors="stay"
          visible={areToolsShown}
          optionsVisible={areOptionsShown}
          onToolChange={modes.changeDrawingTool}
          onClose={modes.exitDrawingMode}
        />
      )}
      {mode === "actions" && children}
    </footer>
  );
}
