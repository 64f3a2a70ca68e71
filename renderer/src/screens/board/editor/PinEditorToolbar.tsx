/*
 * Shows the tools of an open pin: one set for the current mode, with at most one popup beside it.
 * Mode, popup and drawing tool live in `PinNoteEditor`; a press here only reports what is wanted,
 * and the new values come back as props. The toolbar's element is shared with both popups, which
 * place themselves by it.
 */
import { NOTE_COLORS, NOTE_SWATCH_COLORS, type NoteColor } from "@vantorel/protocol";
import { useRef } from "react";
import bars from "../../../controls/bars.module.css";
import { IconButton, KEEPS_FOCUS } from "../../../controls/IconButton.js";
import { Swatch } from "../../../controls/Swatch.js";
import {
  AttachmentIcon,
  CloseIcon,
  ColourWheelIcon,
  MoreIcon,
  PasteIcon,
  PencilIcon,
  TextFormatIcon,
  UndoIcon,
} from "../../../editors/icons/icons.js";
import { type DrawingTool, PNG_EXCLUDED } from "../../../editors/index.js";
import type { OpenNote } from "../../note/useOpenNote.js";
import { DrawingTools } from "../../tools/DrawingTools.js";
import { FormattingTools } from "../../tools/FormattingTools.js";
import type { ToolPopupProps } from "../../tools/useToolPopup.js";
import { PIN_COLOUR_NAMES } from "../pinColours.js";
import styles from "./PinNoteEditor.module.css";
import { PinOptionsMenu, type PinOptionsMenuProps } from "./PinOptionsMenu.js";
import { useViewportClamp } from "./useViewportClamp.js";

/**
 * "actions" is where the editor starts and where leaving either of the other two leads back to.
 */
export type PinEditorMode = "actions" | "rich" | "draw";
/**
 * One value for both popups, so opening one replaces the other; null means that neither is open.
 */
export type PinEditorPopup = "colours" | "options";

/**
 * `toolbar` is left out because the component makes that ref itself and adds it when it renders
 * the menu. The menu's other props pass straight through.
 */
export interface PinEditorToolbarProps extends Omit<PinOptionsMenuProps, "toolbar"> {
  mode: PinEditorMode;
  popup: PinEditorPopup | null;
  /** Of the tools for text and drawings. */
  toolPopup: ToolPopupProps;
  open: OpenNote;
  zoom: number;
  tool: DrawingTool;
  /**
   * Wider than the menu's own version, which can only pass null, so one function serves both.
   */
  onPopupChange: (popup: PinEditorPopup | null) => void;
  /**
   * Can't ask for "actions": the way back is `onLeaveMode`, which in `PinNoteEditor` also resets
   * the tool and returns focus to the text.
   */
  onEnterMode: (mode: "rich" | "draw") => void;
  onLeaveMode: () => void;
  onToolChange: (tool: DrawingTool) => void;
  onColorChange: (color: NoteColor) => void;
}

/** Hangs below the open card and keeps its size at every zoom. */
export function PinEditorToolbar(props: PinEditorToolbarProps) {
  const { mode, popup, open } = props;
  const toolbar = useRef<HTMLDivElement>(null);
  // The shift is worked out in screen pixels but applied in the zoomed card. At zoom 2, a shift of
  // 30 screen pixels becomes a translate of 15. As no toolbar is passed, the hook also hides this
  // element when it is no longer at its card.
  useViewportClamp(toolbar, true, 1 / props.zoom);
  // The toolbar lies inside the card's element, so `PNG_EXCLUDED` is needed to keep it out of a
  // copied picture. The popups don't depend on the mode here; `PinNoteEditor` closes them when a
  // mode is entered.
  return (
    <div ref={toolbar} className={styles.toolbar} data-mode={mode} {...PNG_EXCLUDED}>
      {mode === "actions" && <Actions {...props} />}
      {mode === "rich" && (
        <FormattingTools
          {...props.toolPopup}
          editor={open.editor}
          state={open.formatting}
          visible
          onClose={props.onLeaveMode}
        />
      )}
      {mode === "draw" && (
        <DrawingTools
          {...props.toolPopup}
          open={open}
          tool={props.tool}
          knownColors="comeFirst"
          visible
          optionsVisible={props.tool !== "select"}
          onToolChange={props.onToolChange}
          onClose={props.onLeaveMode}
        />
      )}
      {popup === "colours" && <Colours {...props} toolbar={toolbar} />}
      {popup === "options" && <PinOptionsMenu {...props} toolbar={toolbar} />}
    </div>
  );
}

function Actions({ popup, open, onPopupChange, ...props }: PinEditorToolbarProps) {
  // Pressing the button of the open popup closes it. With "options" open, the colour button goes
  // straight to "colours"; pressed again, it gives null.
  const toggle = (wanted: PinEditorPopup) => () => onPopupChange(popup === wanted ? null : wanted);
  // The close is requested before the action, so it doesn't depend on how the action ends.
  const closeThen = (action: () => void) => () => {
    onPopupChange(null);
    action();
  };
  return (
    <div className={`${bars.pill} ${styles.actions}`}>
      <IconButton label="Text formatting" {...KEEPS_FOCUS} onClick={() => props.onEnterMode("rich")}>
        <TextFormatIcon />
      </IconButton>
      <IconButton label="Undo" {...KEEPS_FOCUS} disabled={!open.canUndo} onClick={open.undo}>
        <UndoIcon />
      </IconButton>
      <IconButton label="Draw on pin" onClick={() => props.onEnterMode("draw")}>
        <PencilIcon />
      </IconButton>
      <IconButton
        label="Change pin colour"
        aria-expanded={popup === "colours"}
        {...KEEPS_FOCUS}
        onClick={toggle("colours")}
      >
        <i className={styles.dot} style={{ background: NOTE_COLORS[open.note.color ?? "default"] }} />
      </IconButton>
      <button
        type="button"
        className={styles.word}
        {...KEEPS_FOCUS}
        onClick={closeThen(open.content.pasteIntoPin)}
      >
        <PasteIcon />
        Paste
      </button>
      <IconButton label="Add media" {...KEEPS_FOCUS} onClick={closeThen(open.content.openMediaPicker)}>
        <AttachmentIcon />
      </IconButton>
      <IconButton
        label="Pin options"
        aria-expanded={popup === "options"}
        {...KEEPS_FOCUS}
        onClick={toggle("options")}
      >
        <MoreIcon />
      </IconButton>
    </div>
  );
}

/**
 * Choosing a colour doesn't close the popup here: the handler in `PinNoteEditor` does that after
 * changing the note. A note without a colour counts as "default", so that swatch is shown as
 * selected.
 */
function Colours({
  open,
  toolbar,
  onColorChange,
  onPopupChange,
}: PinEditorToolbarProps & Pick<PinOptionsMenuProps, "toolbar">) {
  const popover = useRef<HTMLDivElement>(null);
  // `unit` is 1 because the toolbar around it keeps its size at every zoom. Passing `toolbar` lets
  // the popup move below or beside it when there is no room above.
  useViewportClamp(popover, true, 1, toolbar);
  return (
    <div ref={popover} role="dialog" aria-label="Pin colour" className={`${styles.popup} ${styles.colours}`}>
      <header>
        <ColourWheelIcon width={18} height={18} />
        Pin colour
        <IconButton label="Close pin colours" {...KEEPS_FOCUS} onClick={() => onPopupChange(null)}>
          <CloseIcon width={18} height={18} />
        </IconButton>
      </header>
      <div role="listbox" aria-label="Pin colour">
        {PIN_COLOUR_NAMES.map(([color, name]) => (
          <Swatch
            key={color}
            role="option"
            label={name}
            color={NOTE_SWATCH_COLORS[color]}
            aria-selected={color === (open.note.color ?? "default")}
            {...KEEPS_FOCUS}
            onClick={() => onColorChange(color)}
          />
        ))}
      </div>
    </div>
  );
}
