/*
 * Renders the toolbar of drawing mode: a row of tools and, for tools that have options, a second
 * row of option buttons. The current tool decides the options, and useToolbarPopup holds which of
 * their popups is open. An option button hands its own element to togglePopup, and the popup is
 * then drawn right after that button with the place the hook gives. Tool, colour and the other
 * drawing values belong to the host and change through its callbacks.
 */
import { Eraser, Highlighter, type LucideIcon, MousePointer2, Pen, Shapes } from "lucide-react";
import { Fragment, type MouseEvent, type PointerEvent, useRef } from "react";
import bars from "../../../controls/bars.module.css";
import { IconButton } from "../../../controls/IconButton.js";
import { useToolbarPopup } from "../../../controls/ToolbarPopup.js";
import { BackIcon, ClearIcon, UndoIcon } from "../../icons/icons.js";
import type { DrawingTool } from "../types.js";
import { DrawingPopup } from "./DrawingPopup.js";
import styles from "./DrawingToolbar.module.css";
import { type DrawingOption, type DrawingToolbarProps, optionsOfTool } from "./toolOptions.js";

/**
 * The buttons appear in this order, and the labels are what assistive technology reads, since the
 * buttons show just an icon.
 */
const TOOLS: readonly { tool: DrawingTool; label: string; Glyph: LucideIcon }[] = [
  { tool: "select", label: "Select drawings", Glyph: MousePointer2 },
  { tool: "pen", label: "Pen settings", Glyph: Pen },
  { tool: "highlighter", label: "Highlighter", Glyph: Highlighter },
  { tool: "eraser", label: "Eraser", Glyph: Eraser },
  { tool: "shape", label: "Shapes", Glyph: Shapes },
];
const OPTION_LABELS: Record<DrawingOption, string> = {
  size: "Size",
  colour: "Colour",
  opacity: "Opacity",
  shape: "Shape",
};
/** Pixels. */
const POPUP_WIDTH = 270;

/** The tools of drawing mode, the options of the current one below them, and one popup at a time above. */
export function DrawingToolbar(props: DrawingToolbarProps) {
  const { tool, color, visible, optionsVisible } = props;
  const toolbar = useRef<HTMLDivElement>(null);
  // A host that passes no counter gets a constant 0, which never changes and so never asks for a
  // close.
  const { popup, togglePopup, closePopup } = useToolbarPopup<DrawingOption>({
    toolbar,
    width: POPUP_WIDTH,
    closeSignal: props.closePopupsSignal ?? 0,
    onOpenChange: props.onPopupOpenChange,
  });
  // Empty for the select tool, which leaves out the options row and with it any popup.
  const options = optionsOfTool(tool);

  // A row that should not be visible stays in the tree but is inert, so it takes neither focus nor
  // clicks. An open popup lies inside the options row and becomes inert with it. The ink mark
  // appears on the current tool if it has a colour option, so the eraser shows none.
  return (
    <div ref={toolbar} className={styles.toolbar}>
      <div className={`${styles.tools} ${bars.row}`} inert={!visible}>
        <IconButton label="Back to pin actions" onClick={props.onClose}>
          <BackIcon color="#FFFFFF" />
        </IconButton>
        <span className={bars.divider} />
        {TOOLS.map(({ tool: choice, label, Glyph }) => (
          <IconButton
            key={choice}
            label={label}
            aria-pressed={choice === tool}
            onClick={() => {
              // Pen and highlighter both have a size option, so a popup left open would still
              // match after the switch and stay up with the other tool's size. Pressing the
              // current tool again closes its popup too.
              closePopup();
              props.onToolChange(choice);
            }}
          >
            <Glyph size={22} />
            {choice === tool && options.includes("colour") && (
              <span className={styles.ink} style={{ background: color }} />
            )}
          </IconButton>
        ))}
        <IconButton label="Undo drawing" disabled={!props.canUndo} onClick={props.onUndo}>
          <UndoIcon width={22} height={22} />
        </IconButton>
        <IconButton label="Clear all drawings" disabled={!props.canClear} onClick={props.onClear}>
          <ClearIcon color="#FFFFFF" width={22} height={22} />
        </IconButton>
      </div>
      {options.length > 0 && (
        <div className={`${styles.options} ${bars.row}`} inert={!optionsVisible}>
          {options.map((option) => (
            // A popup follows its button, where Tab looks for it.
            <Fragment key={option}>
              <OptionButton
                option={option}
                isOpen={popup?.kind === option}
                toolbar={props}
                onToggle={(button) => togglePopup(option, button)}
              />
              {popup?.kind === option && <DrawingPopup option={option} place={popup.place} toolbar={props} />}
            </Fragment>
          ))}
        </div>
      )}
    </div>
  );
}

interface OptionButtonProps {
  option: DrawingOption;
  isOpen: boolean;
  toolbar: DrawingToolbarProps;
  onToggle: (button: Element) => void;
}

function OptionButton({ option, isOpen, toolbar, onToggle }: OptionButtonProps) {
  const label = OPTION_LABELS[option];
  return (
    <button
      type="button"
      aria-label={`${label} settings`}
      aria-expanded={isOpen}
      className={styles.option}
      onPointerDown={(event: PointerEvent) => {
        // The popup toggles on the press, not on release. Cancelling pointerdown suppresses the
        // compatibility mouse events, but a click still follows.
        event.preventDefault();
        onToggle(event.currentTarget);
      }}
      // A click without a press comes from the keyboard.
      onClick={(event: MouseEvent) => {
        // The detail of a click counts presses: 1 after a single mouse press, 0 for Enter or
        // Space. Without this test a mouse press would toggle twice, opening the popup on the way
        // down and closing it on the click.
        if (event.detail === 0) onToggle(event.currentTarget);
      }}
    >
      <OptionGlyph option={option} color={toolbar.color} opacity={toolbar.opacity} />
      {label}
    </button>
  );
}

function OptionGlyph({ option, color, opacity }: { option: DrawingOption; color: string; opacity: number }) {
  if (option === "shape") return <Shapes size={18} />;
  if (option === "size") return <span className={styles.size} />;
  if (option === "colour") return <span className={styles.dot} style={{ background: color }} />;
  // Opacity remains. It is set on the inner dot alone, so the disc behind stays at full strength
  // and shows through.
  return (
    <span className={`${styles.dot} ${styles.disc}`}>
      <span className={styles.dot} style={{ background: color, opacity }} />
    </span>
  );
}
