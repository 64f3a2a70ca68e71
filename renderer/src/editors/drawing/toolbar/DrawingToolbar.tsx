import type { DrawingShape } from "@vantorel/protocol";
import { Eraser, Highlighter, type LucideIcon, MousePointer2, Pen, Shapes } from "lucide-react";
import {
  type ButtonHTMLAttributes,
  type MouseEvent,
  type PointerEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { BackIcon, ClearIcon, UndoIcon } from "../../icons/icons.js";
import type { DrawingTool } from "../types.js";
import { DrawingPopup } from "./DrawingPopup.js";
import styles from "./DrawingToolbar.module.css";
import { type DrawingOption, optionsOfTool, type SizedTool } from "./toolOptions.js";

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
  const { tool, color, visible, optionsVisible, closePopupsSignal = 0, onPopupOpenChange } = props;
  const ref = useRef<HTMLDivElement>(null);
  const [popup, setPopup] = useState<{ option: DrawingOption; left: number } | null>(null);
  const isOpen = popup !== null;
  const options = optionsOfTool(tool);

  const reportOpen = useEffectEvent((open: boolean) => onPopupOpenChange?.(open));
  useEffect(() => {
    if (!isOpen) return;
    reportOpen(true);
    const closeFromOutside = (event: Event) => {
      if (!ref.current?.contains(event.target as Node)) setPopup(null);
    };
    document.addEventListener("pointerdown", closeFromOutside, { capture: true });
    return () => {
      document.removeEventListener("pointerdown", closeFromOutside, { capture: true });
      reportOpen(false);
    };
  }, [isOpen]);

  const [seenSignal, setSeenSignal] = useState(closePopupsSignal);
  if (seenSignal !== closePopupsSignal) {
    setSeenSignal(closePopupsSignal);
    setPopup(null);
  }

  const toggle = (option: DrawingOption, button: Element) => {
    const toolbar = ref.current!.getBoundingClientRect();
    const { left, width } = button.getBoundingClientRect();
    const centred = left + width / 2 - toolbar.left - POPUP_WIDTH / 2;
    setPopup(
      popup?.option === option
        ? null
        : { option, left: Math.max(0, Math.min(toolbar.width - POPUP_WIDTH, centred)) },
    );
  };

  return (
    <div ref={ref} className={styles.toolbar}>
      <div className={visible ? styles.tools : `${styles.tools} ${styles.hidden}`} inert={!visible}>
        <ToolButton label="Back to pin actions" onClick={props.onClose}>
          <BackIcon color="#FFFFFF" />
        </ToolButton>
        <span className={styles.divider} />
        {TOOLS.map(({ tool: choice, label, Glyph }) => (
          <ToolButton
            key={choice}
            label={label}
            aria-pressed={choice === tool}
            onClick={() => {
              setPopup(null);
              props.onToolChange(choice);
            }}
          >
            <Glyph size={22} />
            {choice === tool && options.includes("colour") && (
              <span className={styles.ink} style={{ background: color }} />
            )}
          </ToolButton>
        ))}
        <ToolButton label="Undo drawing" disabled={!props.canUndo} onClick={props.onUndo}>
          <UndoIcon width={22} height={22} />
        </ToolButton>
        <ToolButton label="Clear all drawings" disabled={!props.canClear} onClick={props.onClear}>
          <ClearIcon color="#FFFFFF" width={22} height={22} />
        </ToolButton>
      </div>
      {options.length > 0 && (
        <div
          className={optionsVisible ? styles.options : `${styles.options} ${styles.hidden}`}
          inert={!optionsVisible}
          aria-hidden={!optionsVisible}
        >
          {options.map((option) => (
            <OptionButton
              key={option}
              option={option}
              isOpen={popup?.option === option}
              toolbar={props}
              onToggle={(button) => toggle(option, button)}
            />
          ))}
        </div>
      )}
      {popup && options.includes(popup.option) && (
        <DrawingPopup key={popup.option} {...popup} toolbar={props} />
      )}
    </div>
  );
}

interface ToolButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  label: string;
}

const ToolButton = ({ label, ...attributes }: ToolButtonProps) => (
  <button type="button" aria-label={label} title={label} className={styles.tool} {...attributes} />
);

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
        event.preventDefault();
        onToggle(event.currentTarget);
      }}
      // A click without a press comes from the keyboard.
      onClick={(event: MouseEvent) => {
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
  return (
    <span className={`${styles.dot} ${styles.disc}`}>
      <span className={styles.dot} style={{ background: color, opacity }} />
    </span>
  );
}
