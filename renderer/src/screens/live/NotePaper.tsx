import { type DrawingPath, NOTE_TEXT_METRICS, type NoteLayout, type NuvrelNote } from "@vantorel/protocol";
import { type CSSProperties, type ReactNode, type RefObject, useCallback, useState } from "react";
import {
  DrawingCanvas,
  type DrawingTool,
  notePaper,
  noteTypography,
  RichTextEditor,
  type RichTextEditorHandle,
  type ScrollMetrics,
} from "../../editors/index.js";
import type { RichTextEditorProps } from "../../editors/text/RichTextEditor.js";
import { canvasSettingsOf, type DrawingSettings } from "../tools/drawingSettings.js";
import styles from "./NotePaper.module.css";
import { ScrollBar } from "./ScrollBar.js";

/** What the drawing layer needs beside the note. */
export interface PaperDrawing {
  /** The tools of drawing mode are out. */
  isDrawing: boolean;
  /** They are about to go. */
  isLeaving: boolean;
  hasSelection: boolean;
  tool: DrawingTool;
  settings: DrawingSettings;
  /** Another value drops the selection. */
  deselectSignal: number;
  onSelectionChange: (hasSelection: boolean) => void;
  onBeginChange: () => void;
  onChange: (drawings: DrawingPath[], previous: DrawingPath[]) => void;
  onTouch: () => void;
}

export interface NotePaperProps {
  paper: RefObject<HTMLElement | null>;
  editor: RefObject<RichTextEditorHandle | null>;
  note: NuvrelNote;
  /** Raised when a change was refused: the text is shown anew, without it. */
  refusals: number;
  color: NuvrelNote["color"];
  /** The note's own, or that of the paper. */
  layout: NoteLayout;
  size: { width: number; height: number };
  text: Omit<RichTextEditorProps, "ref" | "text" | "richText" | "attachments" | "editable">;
  drawing: PaperDrawing;
  /** What lies on the paper. */
  children: ReactNode;
}

const NOT_SCROLLABLE: ScrollMetrics = { maximum: 0, viewport: 1, content: 1 };
/** Pixels. */
const TOLERANCE = 0.5;

const isSameScroll = (before: ScrollMetrics, next: ScrollMetrics): boolean =>
  (Object.keys(before) as (keyof ScrollMetrics)[]).every(
    (key) => Math.abs(before[key] - next[key]) <= TOLERANCE,
  );

/** The note itself: text, and drawings over it, which scroll together. */
export function NotePaper({ paper, editor, note, layout, size, text, drawing, ...props }: NotePaperProps) {
  const [scrollTop, setScrollTop] = useState(0);
  const [scroll, setScroll] = useState(NOT_SCROLLABLE);
  const [drawingHeight, setDrawingHeight] = useState(0);
  const takeScroll = useCallback(
    (next: ScrollMetrics) => setScroll((before) => (isSameScroll(before, next) ? before : next)),
    [],
  );
  const takeDrawingHeight = useCallback(
    (next: number) => setDrawingHeight((before) => (Math.abs(next - before) <= TOLERANCE ? before : next)),
    [],
  );
  const { isDrawing, hasSelection, settings } = drawing;
  const paperStyle = notePaper(props.color);
  const glow =
    (props.color ?? "default") === "default"
      ? "transparent"
      : `color-mix(in srgb, ${paperStyle.background} 20%, transparent)`;
  const style = { ...paperStyle, "--glow": glow, "--content-offset": `${scrollTop}px` } as CSSProperties;

  return (
    <section ref={paper} className={styles.paper} style={style} data-note-id={note.id}>
      <RichTextEditor
        key={props.refusals}
        {...text}
        ref={editor}
        text={note.text}
        richText={note.richText}
        attachments={note.attachments}
        editable={!isDrawing || drawing.isLeaving}
        contentMinHeight={drawingHeight}
        className={styles.text}
        style={noteTypography(size.width, NOTE_TEXT_METRICS.protectedBottom)}
        onScroll={setScrollTop}
        onScrollMetricsChange={takeScroll}
      />
      <DrawingCanvas
        key={note.id}
        active={isDrawing || hasSelection}
        passiveSelectable
        {...canvasSettingsOf(settings, isDrawing ? drawing.tool : "select")}
        drawings={note.drawings}
        layout={layout}
        deselectSignal={drawing.deselectSignal}
        getContentOffsetY={() => scrollTop}
        getMaximumScrollY={() => Math.max(0, scroll.maximum)}
        onScrollTo={(offset) => editor.current?.setScrollTop(offset)}
        onSelectionChange={drawing.onSelectionChange}
        onBeginChange={drawing.onBeginChange}
        onChange={drawing.onChange}
        onCanvasTouch={drawing.onTouch}
        onContentHeightChange={takeDrawingHeight}
      />
      <ScrollBar {...scroll} offset={scrollTop} height={size.height} />
      {props.children}
    </section>
  );
}
