/*
 * Draws the row of formatting buttons and turns presses into calls to the owner. It keeps no
 * formatting itself: `state` decides which buttons look pressed, so a press shows only once the
 * owner hands down a new state. What it does follow is the open popup, through `useToolbarPopup`,
 * and its own height, which it reports upwards. Buttons that act at once close the popup and then
 * report, while the size and colour buttons open or close a popup of their own.
 */
import type { RichTextAlignment } from "@vantorel/protocol";
import {
  ALargeSmall,
  Baseline,
  Bold,
  Italic,
  List,
  ListOrdered,
  type LucideIcon,
  Strikethrough,
  TextAlignCenter,
  TextAlignEnd,
  TextAlignStart,
  Underline,
} from "lucide-react";
import { type MouseEvent, useEffect, useEffectEvent, useRef } from "react";
import bars from "../../controls/bars.module.css";
import { useToolbarPopup } from "../../controls/ToolbarPopup.js";
import { useElementSize } from "../../controls/useElementSize.js";
import { BackIcon } from "../icons/icons.js";
import type { FormattingState } from "./model/formattingState.js";
import styles from "./RichTextToolbar.module.css";
import { RichTextToolbarButton, type RichTextToolbarButtonProps } from "./RichTextToolbarButton.js";
import { TextColorPopup, TextSizePopup } from "./ToolbarPopups.js";

export interface RichTextToolbarProps {
  state: FormattingState;
  /**
   * A hidden toolbar stays mounted but becomes `inert`, so it takes neither focus nor clicks.
   */
  visible: boolean;
  /** Another value closes an open popup. */
  closePopupsSignal?: number;
  /** Whole pixels, at the start and whenever it changes. */
  onHeightChange?: (height: number) => void;
  onPopupOpenChange?: (isOpen: boolean) => void;
  onClose: () => void;
  onToggleBullet: () => void;
  onToggleNumbered: () => void;
  onToggleBold: () => void;
  onToggleItalic: () => void;
  onToggleUnderline: () => void;
  onToggleStrike: () => void;
  onAlignChange: (alignment: RichTextAlignment) => void;
  /** Every movement of the size slider; `onScaleCommit` follows when it is released. */
  onScaleChange: (scale: number) => void;
  onScaleCommit: () => void;
  onColorChange: (color: string) => void;
}

type Press = RichTextToolbarButtonProps["onPress"];

/** Pixels. */
const POPUP_WIDTH = 300;

/** The formatting tools. They show the state that they are given and report every press. */
export function RichTextToolbar({ state, visible, closePopupsSignal = 0, ...reports }: RichTextToolbarProps) {
  const toolbar = useRef<HTMLDivElement>(null);
  // There is one `popup` value for both kinds, so the size and colour popups can't show at the
  // same time.
  const { popup, togglePopup, closePopup } = useToolbarPopup<"size" | "color">({
    toolbar,
    width: POPUP_WIDTH,
    closeSignal: closePopupsSignal,
    onOpenChange: reports.onPopupOpenChange,
  });
  // Undefined as long as there is no measurement; the effect below then reports nothing.
  const height = useElementSize(toolbar)?.height;
  // An effect event sees the newest `onHeightChange` without being a dependency, so an owner that
  // passes a new function on each render doesn't set off another report. Rounding up keeps the
  // reported height from falling short of the real one: 47.2 becomes 48.
  const reportHeight = useEffectEvent((pixels: number) => reports.onHeightChange?.(Math.ceil(pixels)));
  useEffect(() => {
    if (height !== undefined) reportHeight(height);
  }, [height]);

  // Gives back a handler and doesn't run anything yet. The popup closes before the action, so no
  // popup is left over a change made by another button.
  const closeThen = (action: () => void) => () => {
    closePopup();
    action();
  };
  // `currentTarget` is the button that holds the handler; `target` could be the glyph inside it,
  // and the popup would get the wrong element to go by.
  const toggle = (kind: "size" | "color") => (event: MouseEvent<HTMLButtonElement>) =>
    togglePopup(kind, event.currentTarget);
  const alignTo = (alignment: RichTextAlignment) => closeThen(() => reports.onAlignChange(alignment));
  const tool = (label: string, Glyph: LucideIcon, pressed: boolean, onPress: Press, className?: string) => (
    <RichTextToolbarButton label={label} pressed={pressed} onPress={onPress} className={className}>
      <Glyph size={22} />
    </RichTextToolbarButton>
  );
  // Looks pressed while its popup is open, and afterwards for as long as the text isn't at its
  // normal size: a scale of 1.25 keeps it pressed, exactly 1 doesn't.
  const isSized = popup?.kind === "size" || state.scale !== 1;
  // The same for colour, where null stands for text without a colour of its own.
  const isColored = popup?.kind === "color" || state.color !== null;

  // A popup follows its button, where Tab looks for it.
  return (
    <div
      ref={toolbar}
      role="toolbar"
      aria-label="Text formatting"
      className={`${styles.toolbar} ${bars.row}`}
      inert={!visible}
    >
      <RichTextToolbarButton label="Back to pin actions" onPress={closeThen(reports.onClose)}>
        <BackIcon color="#FFFFFF" />
      </RichTextToolbarButton>
      <span className={`${styles.divider} ${bars.divider}`} />
      {tool("Text size", ALargeSmall, isSized, toggle("size"))}
      {popup?.kind === "size" && (
        <TextSizePopup
          place={popup.place}
          scale={state.scale}
          onChange={reports.onScaleChange}
          onCommit={reports.onScaleCommit}
        />
      )}
      {tool("Bulleted list", List, state.bullet, closeThen(reports.onToggleBullet))}
      {tool("Numbered list", ListOrdered, state.numbered, closeThen(reports.onToggleNumbered))}
      {tool("Bold", Bold, state.bold, closeThen(reports.onToggleBold))}
      {tool("Italic", Italic, state.italic, closeThen(reports.onToggleItalic))}
      {tool("Underline", Underline, state.underline, closeThen(reports.onToggleUnderline))}
      {tool("Strikethrough", Strikethrough, state.strike, closeThen(reports.onToggleStrike))}
      {tool("Text colour", Baseline, isColored, toggle("color"), styles.color)}
      {popup?.kind === "color" && (
        <TextColorPopup
          place={popup.place}
          color={state.color}
          onChange={(color) => {
            // One press settles a colour, so the popup closes with it. The size popup stays open,
            // since the slider reports many values before the user is done.
            reports.onColorChange(color);
            closePopup();
          }}
        />
      )}
      {tool("Align left", TextAlignStart, state.align === "left", alignTo("left"), styles.alignLeft)}
      {tool("Align right", TextAlignEnd, state.align === "right", alignTo("right"))}
      {tool("Align centre", TextAlignCenter, state.align === "center", alignTo("center"))}
    </div>
  );
}
