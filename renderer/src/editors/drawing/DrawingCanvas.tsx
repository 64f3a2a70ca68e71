/*
 * Draws the note's ink as stacked layers and feeds input to a CanvasSession. Pointer and wheel
 * events go to the session, its view comes back through useSyncExternalStore and renders the
 * component again, and a layout effect then hands the session the latest props, element and sizes.
 * Points, shifts and bounds are fractions of the surface until they are multiplied by `size` for
 * display.
 */
import {
  type DrawingBounds,
  type DrawingPoint,
  type DrawingSurfaceSize,
  drawingsBottomExtent,
  selectedDrawingsBounds,
} from "@vantorel/protocol";
import {
  type CSSProperties,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from "react";
import { useElementSize } from "../../controls/useElementSize.js";
import { CanvasSession } from "./CanvasSession.js";
import styles from "./DrawingCanvas.module.css";
import { DrawingLimitNotice } from "./DrawingLimitNotice.js";
import { InkLayer } from "./InkLayer.js";
import { smoothDrawingPath, toSurfacePoint } from "./render/drawingPaths.js";
import { SelectionBox } from "./select/SelectionBox.js";
import { SelectionMenu } from "./select/SelectionMenu.js";
import { useCopyAsPng } from "./select/useCopyAsPng.js";
import { useSelectionInput } from "./select/useSelectionInput.js";
import { createSurfaceSize, type DrawingShift, drawingSurfaceHeight } from "./surface.js";
import type { DrawingCanvasProps, DrawingList } from "./types.js";

/**
 * One shared array keeps the same identity between renders, so the memos below and the memoized
 * InkLayer don't run again while the element is unmeasured.
 */
const NO_DRAWINGS: DrawingList = [];

/** The drawings over a note's text, and what the tools do to them. */
export function DrawingCanvas(props: DrawingCanvasProps) {
  const { active, passiveSelectable = false, tool, layout, onContentHeightChange } = props;
  // The initializer runs only on mount, so later props reach the session through `session.update`
  // and not through the constructor.
  const [session] = useState(() => new CanvasSession(props));
  const view = useSyncExternalStore(session.view.subscribe, session.view.getShown);
  const elementRef = useRef<HTMLDivElement>(null);
  const inkRef = useRef<SVGSVGElement>(null);

  const measured = useElementSize(elementRef);
  const { width, height: elementHeight } = measured ?? { width: 1, height: 1 };
  const { width: layoutWidth, height: layoutHeight } = layout;
  // Depends on the numbers instead of the `layout` object because DrawingElement compares `size`
  // by identity: an equal but new object would make every outline again.
  const size = useMemo(
    () => createSurfaceSize({ version: 1, width: layoutWidth, height: layoutHeight }, width),
    [layoutWidth, layoutHeight, width],
  );
  // Has no dependency list on purpose: it runs after every render and before the browser paints,
  // so the next event meets current props and sizes.
  useLayoutEffect(() => {
    if (measured) session.update(props, { element: elementRef.current, elementHeight, size });
  });
  useEffect(() => () => session.close(), [session]);
  // Attached by hand because React registers wheel listeners as passive, where `preventDefault`
  // has no effect.
  useEffect(() => {
    const element = elementRef.current!;
    const scroll = (event: WheelEvent) => session.handleWheel(event);
    element.addEventListener("wheel", scroll, { passive: false });
    return () => element.removeEventListener("wheel", scroll);
  }, [session]);

  const { draft, shift, lasso, eraser, selection } = view;
  // Until its size is known it shows none: each would be made twice.
  const drawings = measured ? (view.drawings ?? props.drawings) : NO_DRAWINGS;
  const selected = useMemo(() => selectedDrawingsBounds(drawings, selection), [drawings, selection]);
  // Adding the shift outside the memo means that a new shift alone doesn't measure the selected
  // drawings again.
  const bounds = selected && moveBounds(selected, shift);
  const settledExtent = useMemo(() => drawingsBottomExtent(drawings, size), [drawings, size]);
  // The lowest ink in pixels, counting a stroke or move in progress. With a selected `maxY` of
  // 0.5, a shift of 0.1 and a surface 1000 high, the last term is 600.
  const extent = Math.max(
    settledExtent,
    draft ? drawingsBottomExtent([draft], size) : 0,
    shift && bounds ? bounds.maxY * size.height : 0,
  );
  // A draft that goes down must not redraw the drawings, so their sheet keeps a height of its own.
  const settledHeight = drawingSurfaceHeight(size, elementHeight, settledExtent);
  // The lasso can enlarge the surface here, but it doesn't enter `contentHeight`, so the host
  // isn't told of it.
  const surfaceHeight = Math.max(settledHeight, drawingSurfaceHeight(size, elementHeight, extent, lasso));
  const contentHeight = Math.max(elementHeight, extent);
  // Also runs when the callback's identity changes, so a host that passes a new function on each
  // render is called each time.
  useEffect(() => {
    if (measured) onContentHeightChange?.(contentHeight);
  }, [measured, contentHeight, onContentHeightChange]);

  const isSelecting = active && tool === "select";
  const hasSelection = isSelecting && selection.length > 0;
  const { isCopied, copy } = useCopyAsPng(session, inkRef, size);
  useSelectionInput(session, elementRef, {
    active,
    passive: !active && passiveSelectable,
    onCopy: hasSelection ? copy : null,
  });
  const box = hasSelection && bounds && { bounds, size, elementHeight };
  const isShifted = shift !== null;
  // Depends on whether there is a shift, not on its value: the set stays the same during a move,
  // so InkLayer isn't rendered again and only the CSS variables change.
  const shifted = useMemo(() => (isShifted ? new Set(selection) : null), [isShifted, selection]);
  // A shift of 0.02 on a surface 800 wide gives 16px. The cast is needed because CSSProperties
  // doesn't know custom properties.
  const place = {
    height: surfaceHeight,
    "--shift-x": `${(shift?.x ?? 0) * size.width}px`,
    "--shift-y": `${(shift?.y ?? 0) * size.height}px`,
  } as CSSProperties;

  return (
    <div
      ref={elementRef}
      className={active ? `${styles.canvas} ${styles.active}` : styles.canvas}
      data-tool={tool}
      onPointerDown={(event) => session.handleCanvasPointerDown(event.nativeEvent)}
      onPointerMove={(event) => session.handleCanvasPointerMove(event.nativeEvent)}
      onPointerUp={(event) => session.handleCanvasPointerUp(event.nativeEvent)}
      onPointerCancel={(event) => session.handleCanvasPointerUp(event.nativeEvent)}
    >
      <div className={styles.clip}>
        <div className={styles.surface} style={place}>
          <InkLayer
            ref={inkRef}
            drawings={drawings}
            size={size}
            height={settledHeight}
            selectable={isSelecting}
            shifted={shifted}
          />
          {draft && <InkLayer drawings={[draft]} size={size} height={surfaceHeight} />}
          {lasso.length > 1 && <Lasso points={lasso} size={size} height={surfaceHeight} />}
          {active && tool === "eraser" && eraser && (
            <div
              className={styles.eraser}
              style={{
                left: eraser.x * size.width,
                top: eraser.y * size.height,
                width: 2 * props.eraserSize * Math.min(size.width, size.height),
              }}
            />
          )}
        </div>
      </div>
      {box && (
        <div className={styles.frameClip}>
          <div className={styles.surface}>
            <SelectionBox {...box} ids={selection} isPadded={props.selectionEdgePadding !== 0} />
          </div>
        </div>
      )}
      {box && (
        <div className={`${styles.surface} ${styles.menuLayer}`}>
          <SelectionMenu
            {...box}
            contentOffset={props.getContentOffsetY?.() ?? 0}
            isCopied={isCopied}
            onCopy={copy}
            onDuplicate={() => session.duplicateSelection()}
            onDelete={() => session.deleteSelection()}
          />
        </div>
      )}
      <DrawingLimitNotice refusals={view.refusals} />
    </div>
  );
}

/**
 * Nothing is clamped, so a moved box may reach beyond 0 to 1.
 */
const moveBounds = ({ minX, minY, maxX, maxY }: DrawingBounds, shift: DrawingShift | null): DrawingBounds => {
  const { x, y } = shift ?? { x: 0, y: 0 };
  return { minX: minX + x, minY: minY + y, maxX: maxX + x, maxY: maxY + y };
};

interface LassoProps {
  points: readonly DrawingPoint[];
  size: DrawingSurfaceSize;
  height: number;
}

function Lasso({ points, size, height }: LassoProps) {
  // `false` leaves the loop open. Surface points (0,0), (10,0), (10,10) give `M 0 0 Q 10 0 10 5 L
  // 10 10`.
  const line = smoothDrawingPath(
    points.map((point) => toSurfacePoint(point, size)),
    false,
  );
  return (
    <svg className={styles.ink} width={size.width} height={height} aria-hidden="true">
      <path className={styles.lassoGround} d={line} />
      <path className={styles.lasso} d={line} />
    </svg>
  );
}
