import type { RichTextAlignment } from "@vantorel/protocol";
import {
  ALargeSmall,
  Baseline,
  Bold,
  Italic,
  List,
  ListOrdered,
  Strikethrough,
  TextAlignCenter,
  TextAlignEnd,
  TextAlignStart,
  Underline,
} from "lucide-react";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import { BackIcon } from "../icons/icons.js";
import type { FormattingState } from "./model/formattingState.js";
import styles from "./RichTextToolbar.module.css";
import { RichTextToolbarButton } from "./RichTextToolbarButton.js";
import { TextColorPopup, TextSizePopup } from "./ToolbarPopups.js";

export interface RichTextToolbarProps {
  state: FormattingState;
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

const ICON_SIZE = 22;
const POPUP_WIDTH = 300;

/** The formatting tools. They show the state that they are given and report every press. */
export function RichTextToolbar({ state, visible, closePopupsSignal = 0, ...reports }: RichTextToolbarProps) {
  const toolbar = useRef<HTMLDivElement>(null);
  const { popup, togglePopup, closePopup } = usePopup(toolbar, closePopupsSignal, reports.onPopupOpenChange);
  useHeightReport(toolbar, reports.onHeightChange);
  const closeThen = (action: () => void) => () => {
    closePopup();
    action();
  };
  const alignTo = (alignment: RichTextAlignment) => closeThen(() => reports.onAlignChange(alignment));

  return (
    <div
      ref={toolbar}
      role="toolbar"
      aria-label="Text formatting"
      className={visible ? `${styles.toolbar} ${styles.visible}` : styles.toolbar}
    >
      <RichTextToolbarButton label="Back to pin actions" onPress={closeThen(reports.onClose)}>
        <BackIcon color="#FFFFFF" />
      </RichTextToolbarButton>
      <span className={styles.divider} />
      <RichTextToolbarButton
        label="Text size"
        pressed={popup?.kind === "size" || state.scale !== 1}
        onPress={togglePopup("size")}
      >
        <ALargeSmall size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton
        label="Bulleted list"
        pressed={state.bullet}
        onPress={closeThen(reports.onToggleBullet)}
      >
        <List size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton
        label="Numbered list"
        pressed={state.numbered}
        onPress={closeThen(reports.onToggleNumbered)}
      >
        <ListOrdered size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton label="Bold" pressed={state.bold} onPress={closeThen(reports.onToggleBold)}>
        <Bold size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton
        label="Italic"
        pressed={state.italic}
        onPress={closeThen(reports.onToggleItalic)}
      >
        <Italic size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton
        label="Underline"
        pressed={state.underline}
        onPress={closeThen(reports.onToggleUnderline)}
      >
        <Underline size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton
        label="Strikethrough"
        pressed={state.strike}
        onPress={closeThen(reports.onToggleStrike)}
      >
        <Strikethrough size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton
        label="Text colour"
        pressed={popup?.kind === "color" || state.color !== null}
        className={styles.color}
        onPress={togglePopup("color")}
      >
        <Baseline size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton
        label="Align left"
        pressed={state.align === "left"}
        className={styles.alignLeft}
        onPress={alignTo("left")}
      >
        <TextAlignStart size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton label="Align right" pressed={state.align === "right"} onPress={alignTo("right")}>
        <TextAlignEnd size={ICON_SIZE} />
      </RichTextToolbarButton>
      <RichTextToolbarButton
        label="Align centre"
        pressed={state.align === "center"}
        onPress={alignTo("center")}
      >
        <TextAlignCenter size={ICON_SIZE} />
      </RichTextToolbarButton>
      {popup?.kind === "size" && (
        <TextSizePopup
          left={popup.left}
          scale={state.scale}
          onChange={reports.onScaleChange}
          onCommit={reports.onScaleCommit}
        />
      )}
      {popup?.kind === "color" && (
        <TextColorPopup
          left={popup.left}
          color={state.color}
          onChange={(color) => {
            reports.onColorChange(color);
            closePopup();
          }}
        />
      )}
    </div>
  );
}

type Popup = { kind: "size" | "color"; left: number };

/** At most one popup is open. It stands centred over its button, but never beside the toolbar. */
function usePopup(
  toolbar: React.RefObject<HTMLElement | null>,
  closeSignal: number,
  onOpenChange: ((isOpen: boolean) => void) | undefined,
) {
  const [popup, setPopup] = useState<Popup | null>(null);
  const closePopup = () => setPopup(null);
  const togglePopup = (kind: Popup["kind"]) => (event: MouseEvent<HTMLButtonElement>) => {
    const bar = toolbar.current!.getBoundingClientRect();
    const button = event.currentTarget.getBoundingClientRect();
    const centred = button.left + button.width / 2 - bar.left - POPUP_WIDTH / 2;
    const left = Math.max(0, Math.min(centred, bar.width - POPUP_WIDTH));
    setPopup(popup?.kind === kind ? null : { kind, left });
  };

  const isOpen = popup !== null;
  const report = useRef(onOpenChange);
  report.current = onOpenChange;
  useEffect(() => report.current?.(isOpen), [isOpen]);
  useEffect(() => () => report.current?.(false), []);

  useEffect(() => {
    if (!isOpen) return;
    const closeFromOutside = (event: PointerEvent) => {
      if (!toolbar.current?.contains(event.target as Node)) setPopup(null);
    };
    document.addEventListener("pointerdown", closeFromOutside, true);
    return () => document.removeEventListener("pointerdown", closeFromOutside, true);
  }, [isOpen, toolbar]);

  const seenSignal = useRef(closeSignal);
  useEffect(() => {
    if (seenSignal.current === closeSignal) return;
    seenSignal.current = closeSignal;
    const timer = window.setTimeout(() => setPopup(null), 0);
    return () => window.clearTimeout(timer);
  }, [closeSignal]);

  return { popup, togglePopup, closePopup };
}

function useHeightReport(
  element: React.RefObject<HTMLElement | null>,
  onHeightChange: ((height: number) => void) | undefined,
): void {
  const report = useRef(onHeightChange);
  report.current = onHeightChange;
  useEffect(() => {
    const measured = element.current!;
    const measure = () => report.current?.(Math.ceil(measured.getBoundingClientRect().height));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(measured);
    return () => observer.disconnect();
  }, [element]);
}
