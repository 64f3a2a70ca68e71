/*
 * Lays the text editor and the drawing canvas over each other and keeps them scrolling as one. The
 * text editor owns the offset: it reports each scroll, the canvas and the scroll bar follow that
 * number, and the canvas scrolls by asking the editor. In return the height of the drawings
 * becomes the editor's minimum, so that drawings below the last line can be reached.
 */
import { NOTE_TEXT_METRICS, type NuvrelNote } from "@vantorel/protocol";
import { type CSSProperties, type ReactNode, useCallback, useState } from "react";
import {
  DrawingCanvas,
  notePaper,
  noteTypography,
  RichTextEditor,
  type RichTextEditorProps,
  type ScrollMetrics,
} from "../../editors/index.js";
import styles from "./NotePaper.module.css";
import { ScrollBar } from "./ScrollBar.js";
import type { LiveNote } from "./useLiveNote.js";

export interface NotePaperProps {
  open: LiveNote;
  color: NuvrelNote["color"];
  /** The drawing tools are about to go: one may write already. */
  isLeavingDrawing: boolean;
  /** What the screen adds to the text editor. */
  text: Partial<RichTextEditorProps>;
  onCanvasTouch: () => void;
  /** What lies on the paper. */
  children: ReactNode;
}

/**
 * The state before the first measurement: the view covers the whole content, 1 of 1, and there is
 * nowhere to scroll.
 */
const NOT_SCROLLABLE: ScrollMetrics = { maximum: 0, viewport: 1, content: 1 };
/** Pixels. */
const TOLERANCE = 0.5;

/**
 * Each measure may differ by up to half a pixel: a maximum of 120 and then 120.4 is the same, 121
 * isn't.
 */
const isSameScroll = (before: ScrollMetrics, next: ScrollMetrics): boolean =>
  (Object.keys(before) as (keyof ScrollMetrics)[]).every(
    (key) => Math.abs(before[key] - next[key]) <= TOLERANCE,
  );

/** The note itself: text, and drawings over it, which scroll together. */
export function NotePaper({ open, text, ...props }: NotePaperProps) {
  const { note, editor, size } = open;
  const [scrollTop, setScrollTop] = useState(0);
  const [scroll, setScroll] = useState(NOT_SCROLLABLE);
  const [drawingHeight, setDrawingHeight] = useState(0);
  // Returning the former object lets React skip the render. Otherwise tiny differences in
  // measuring could render, measure and render again without end.
  const takeScroll = useCallback(
    (next: ScrollMetrics) => setScroll((before) => (isSameScroll(before, next) ? before : next)),
    [],
  );
  // Compares with the height last kept, so small steps add up: from 100, a report of 100.4 is
  // dropped and 100.8 is taken.
  const takeDrawingHeight = useCallback(
    (next: number) => setDrawingHeight((before) => (Math.abs(next - before) <= TOLERANCE ? before : next)),
    [],
  );
  const paperStyle = notePaper(props.color);
  // A note without a colour counts as default and gets no glow; others glow with a fifth of their
  // background.
  const glow =
    (props.color ?? "default") === "default"
      ? "transparent"
      : `color-mix(in srgb, ${paperStyle.background} 20%, transparent)`;
  // The cast is needed as CSSProperties doesn't know custom properties such as --glow.
  const style = { ...paperStyle, "--glow": glow } as CSSProperties;

  // The keys decide what is built anew: the text editor when open.refusals changes, the canvas
  // when another note opens. In the editor's props the screen's additions override open.text, and
  // those written after them override both.
  return (
    <section ref={open.paper} className={styles.paper} style={style} data-note-id={note.id}>
      <RichTextEditor
        key={open.refusals}
        {...open.text}
        {...text}
        editable={!open.isDrawing || props.isLeavingDrawing}
        contentMinHeight={drawingHeight}
        className={styles.text}
        style={noteTypography(size.width, NOTE_TEXT_METRICS.protectedBottom)}
        onScroll={setScrollTop}
        onScrollMetricsChange={takeScroll}
      />
      <DrawingCanvas
        key={note.id}
        {...open.canvas}
        layout={open.layout}
        onCanvasTouch={props.onCanvasTouch}
        getContentOffsetY={() => scrollTop}
        getMaximumScrollY={() => Math.max(0, scroll.maximum)}
        onScrollTo={(offset) => editor.current?.setScrollTop(offset)}
        onContentHeightChange={takeDrawingHeight}
      />
      <ScrollBar {...scroll} offset={scrollTop} height={size.height} />
      {props.children}
    </section>
  );
}
