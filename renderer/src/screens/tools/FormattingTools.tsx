/*
 * Turns the toolbar's reports into calls on the rich text editor, while the formatting state and
 * the popup props pass straight through.
 */
import type { RefObject } from "react";
import { type FormattingState, type RichTextEditorHandle, RichTextToolbar } from "../../editors/index.js";
import type { ToolPopupProps } from "./useToolPopup.js";

export interface FormattingToolsProps extends Partial<ToolPopupProps> {
  /**
   * Read at each call and not during rendering, so the toolbar reaches whichever editor is mounted
   * then; with none mounted, a command does nothing.
   */
  editor: RefObject<RichTextEditorHandle | null>;
  /**
   * What the toolbar displays comes from here alone; the handlers below never read the editor's
   * state back.
   */
  state: FormattingState;
  visible: boolean;
  onHeightChange?: (height: number) => void;
  onClose: () => void;
}

/** The formatting toolbar, at work on the text of an editor. */
export const FormattingTools = ({ editor, ...toolbar }: FormattingToolsProps) => (
  <RichTextToolbar
    {...toolbar}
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
