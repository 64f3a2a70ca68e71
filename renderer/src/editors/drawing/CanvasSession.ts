import {
  type DrawingPath,
  type DrawingPoint,
  type DrawingSurfaceSize,
  isPointErased,
  isWithinDrawingLimits,
} from "@vantorel/protocol";
import { DRAWING_ID_ATTRIBUTE } from "../png/copySvgRegionAsPng.js";
import { ChangeDelivery } from "./changeDelivery.js";
import { type ContentScroll, createContentScroll } from "./contentScroll.js";
import type { Gesture } from "./gesture.js";
import { PointersDown } from "./pointersDown.js";
import { duplicateInArea } from "./select/duplicateInArea.js";
import { findDrawingAt } from "./select/findDrawingAt.js";
import { groupOfDrawing, toggleGroup } from "./select/groups.js";
import { type SelectingCanvas, startSelecting } from "./select/startSelecting.js";
import {
  type CanvasPlace,
  type DrawingShift,
  type DrawingSurface,
  keepInDrawableArea,
  readPointerPoints,
} from "./surface.js";
import { startErasing } from "./tools/eraseGesture.js";
import { startShape } from "./tools/shapeGesture.js";
import { type InkMemory, startStroke } from "./tools/strokeGesture.js";
import type { DrawingCanvasProps } from "./types.js";
import { ViewStore } from "./viewStore.js";

export interface CanvasView {
  /** What lies on the canvas while it isn't the host's list: a preview, or the drawings below a draft. */
  drawings: DrawingPath[] | null;
  /** The stroke or shape in progress, on top of everything. */
  draft: DrawingPath | null;
  /** How far the selected drawings are shown from their places. */
  shift: DrawingShift | null;
  lasso: readonly DrawingPoint[];
  eraser: DrawingPoint | null;
  selection: readonly string[];
  /** How often the note turned out to be full. */
  refusals: number;
}

/** What the canvas measured of itself. */
export interface CanvasMeasure {
  element: HTMLElement | null;
  elementHeight: number;
  size: DrawingSurfaceSize;
}

const NO_GESTURE = { draft: null, shift: null, lasso: [], eraser: null };
const DEFAULT_EDGE_PADDING = 7;

/** One canvas's pointers, gesture and selection, from the pointer events to the host's callbacks. */
export class CanvasSession implements SelectingCanvas {
  readonly view = new ViewStore<CanvasView>({
    ...NO_GESTURE,
    drawings: null,
    selection: [],
    refusals: 0,
  });
  #props: DrawingCanvasProps;
  /** The inputs at the last update; none before the canvas is laid out. */
  #known: DrawingCanvasProps | null = null;
  #measure: CanvasMeasure = { element: null, elementHeight: 1, size: { width: 1, height: 1 } };
  #gesture: Gesture | null = null;
  readonly #pointers = new PointersDown();
  readonly #ink: InkMemory = { lastInkGroup: null };
  readonly #delivery = new ChangeDelivery({
    onBeginChange: () => this.#props.onBeginChange?.(),
    onChange: (drawings, previous) => this.#props.onChange(drawings, previous),
    onShow: () => this.#showDelivered(),
  });

  constructor(props: DrawingCanvasProps) {
    this.#props = props;
    this.#delivery.receive(props.drawings);
  }

  /** Takes the host's latest inputs. */
  update(props: DrawingCanvasProps, measure: CanvasMeasure): void {
    const before = this.#known ?? { ...props, active: false, drawings: [] };
    this.#props = props;
    this.#known = props;
    this.#measure = measure;
    if (props.drawings !== before.drawings) {
      this.#delivery.receive(props.drawings);
      this.#forgetMissingSelection();
    }
    if (before.active && !props.active) this.#reset();
    const isDeselected = props.deselectSignal !== before.deselectSignal && (props.deselectSignal ?? 0) > 0;
    const isToolWithoutSelection = props.tool !== before.tool && props.tool !== "select";
    if (isDeselected || isToolWithoutSelection) this.select([]);
    const { active, initialSelectionId: id } = props;
    const isNewSelection = active !== before.active || id !== before.initialSelectionId;
    if (active && isNewSelection && this.drawings.some((drawing) => drawing.id === id))
      this.selectGroup(id!, false);
  }

  close(): void {
    this.view.cancelFrame();
    this.#delivery.close();
  }

  get settings(): DrawingCanvasProps {
    return this.#props;
  }

  get drawings(): DrawingPath[] {
    return this.#delivery.drawings;
  }

  get selection(): readonly string[] {
    return this.view.latest.selection;
  }

  get surface(): DrawingSurface {
    const { size, elementHeight } = this.#measure;
    return {
      size,
      elementHeight,
      maximumScroll: this.#scroll.maximum,
      edgePadding: Math.max(0, this.#props.selectionEdgePadding ?? DEFAULT_EDGE_PADDING),
      growsDown: this.#props.allowVerticalContentGrowth !== false,
    };
  }

  get #scroll(): ContentScroll {
    const { element, elementHeight, size } = this.#measure;
    return createContentScroll(this.#props, element, size.height - elementHeight);
  }

  // Pointers

  handleCanvasPointerDown(event: PointerEvent): void {
    if (!this.#props.active) return;
    if (event.pointerType === "mouse" && event.button !== 0) return;
    event.preventDefault();
    if (this.#pointers.isPalm(event)) return;
    if (event.pointerType === "pen") this.#dropTouches();
    const pressed = event.shiftKey && this.#props.tool === "select" ? this.#findPressedDrawing(event) : null;
    if (pressed) {
      this.selectGroup(pressed, true);
      return;
    }
    this.#pointers.put(event);
    this.#capture(event.pointerId, "setPointerCapture");
    this.#props.onCanvasTouch?.();
    if (this.#pointers.areScrolling) {
      this.#startScrolling();
      return;
    }
    // The window may have missed that the pointer came up.
    if (this.#gesture) this.#finishGesture();
    this.#delivery.start();
    const point = this.#readPoints(event).at(-1)!;
    if (this.#props.tool === "select") this.#gesture = startSelecting(this, point, event.shiftKey);
    else this.#startDrawing(point);
  }

  handleCanvasPointerMove(event: PointerEvent): void {
    if (!this.#props.active || !this.#pointers.has(event.pointerId)) return;
    event.preventDefault();
    this.#pointers.put(event);
    if (this.#pointers.areScrolling) this.#pointers.scroll(this.#scroll);
    else this.#gesture?.move(this.#readPoints(event));
  }

  /** Ends the gesture, for a pointer that the system took away as for one that came up. */
  handleCanvasPointerUp(event: PointerEvent): void {
    if (!this.#props.active || !this.#pointers.remove(event.pointerId)) return;
    this.#capture(event.pointerId, "releasePointerCapture");
    this.#pointers.anchor(this.#scroll);
    if (this.#pointers.isEmpty) this.#finishGesture();
  }

  handleWheel(event: WheelEvent): void {
    const scroll = this.#scroll;
    if (!this.#props.active || Math.abs(event.deltaY) < 0.01 || scroll.maximum <= 0) return;
    event.preventDefault();
    scroll.scrollTo(scroll.offset + event.deltaY);
  }

  /** A press on the note while the canvas lets input through. */
  handlePassivePress(event: PointerEvent): void {
    if (event.pointerType === "mouse" && event.button !== 0) return;
    const rectangle = this.#measure.element?.getBoundingClientRect();
    const { clientX: x, clientY: y } = event;
    if (!rectangle || x < rectangle.left || x > rectangle.right || y < rectangle.top || y > rectangle.bottom)
      return;
    const id = findDrawingAt(this.drawings, this.#readPoints(event).at(-1)!, this.#measure.size);
    if (id === null) return;
    event.preventDefault();
    event.stopPropagation();
    if (this.#props.onPassiveSelectionAttempt?.(id, event.shiftKey) !== false)
      this.selectGroup(id, event.shiftKey);
  }

  #readPoints(event: PointerEvent): DrawingPoint[] {
    const { element, size } = this.#measure;
    const place: CanvasPlace = {
      rectangle: element?.getBoundingClientRect() ?? { left: 0, top: 0, width: 0 },
      size,
      contentOffset: this.#props.getContentOffsetY?.() ?? 0,
    };
    return readPointerPoints(event, place);
  }

  /** A pointer may be gone already; the gesture goes on without its capture. */
  #capture(pointerId: number, action: "setPointerCapture" | "releasePointerCapture"): void {
    try {
      this.#measure.element?.[action](pointerId);
    } catch {
      // nothing to capture or release
    }
  }

  // Gestures

  #startDrawing(point: DrawingPoint): void {
    const { tool } = this.#props;
    this.select([]);
    if (tool === "eraser") this.#gesture = startErasing(this, point);
    else if (tool === "shape") this.#gesture = startShape(this, point);
    else this.#gesture = startStroke(this, point, this.#ink);
    if (!this.#gesture) this.stopAtLimit();
  }

  #finishGesture(): void {
    const gesture = this.#gesture;
    this.#gesture = null;
    this.#delivery.cancelOffer();
    this.view.change(NO_GESTURE);
    gesture?.finish();
    this.#showDelivered();
  }

  /** Shows the latest preview or commit, or else the host's drawings; a gesture may keep those that it began on. */
  #showDelivered(): void {
    const { draft, shift, drawings } = this.view.latest;
    this.view.changeNow({ drawings: draft || shift ? drawings : this.#delivery.workingCopy });
  }

  /** Drops the gesture without a result. */
  #reset(): void {
    this.#gesture = null;
    this.#pointers.clear();
    this.view.change(NO_GESTURE);
    this.#delivery.dropPreview();
    this.#showDelivered();
  }

  beginChange(): void {
    this.#delivery.beginChange();
  }

  showDraft(base: DrawingPath[], draft: DrawingPath): void {
    this.view.change({ drawings: base, draft });
    this.#delivery.offer([...base, draft]);
  }

  showShift(base: DrawingPath[], shift: DrawingShift, create: () => DrawingPath[]): void {
    this.view.change({ drawings: base, shift });
    this.#delivery.offer(create);
  }

  preview(drawings: DrawingPath[]): void {
    if (!isWithinDrawingLimits(drawings)) {
      this.stopAtLimit();
      return;
    }
    this.#delivery.preview(drawings);
    this.view.change({ drawings });
  }

  commit(drawings: DrawingPath[]): void {
    this.#delivery.commit(drawings);
  }

  withdraw(): void {
    this.#delivery.withdraw();
  }

  stopAtLimit(): void {
    this.view.change({ refusals: this.view.latest.refusals + 1 });
    this.#finishGesture();
  }

  showLasso(lasso: readonly DrawingPoint[]): void {
    this.view.change({ lasso });
  }

  showEraser(eraser: DrawingPoint): void {
    this.view.change({ eraser });
  }

  /** The finger that came first meant to scroll as well: what it drew is taken back. */
  #startScrolling(): void {
    const gesture = this.#gesture;
    this.#gesture = null;
    this.view.change(NO_GESTURE);
    if (gesture) this.#delivery.withdraw();
    this.#showDelivered();
    this.#pointers.anchor(this.#scroll);
  }

  /** A hand lies on the screen before its pen does: what it began is taken back. */
  #dropTouches(): void {
    if (this.#pointers.isEmpty) return;
    this.#pointers.clear();
    this.#startScrolling();
  }

  // Selection

  /** Makes this the selection and brings it inside the drawable area. */
  select(ids: readonly string[]): void {
    this.view.changeNow({ selection: ids });
    this.#props.onSelectionChange?.(ids.length > 0);
    if (ids.length === 0) return;
    const placed = keepInDrawableArea(this.surface, this.drawings, ids);
    if (placed !== this.drawings) this.#act(placed);
  }

  selectGroup(id: string, toggle: boolean): void {
    const group = groupOfDrawing(this.drawings, id);
    this.select(toggle ? toggleGroup(this.selection, group) : group);
  }

  duplicateSelection(): void {
    if (this.selection.length === 0) return;
    this.#finishGesture();
    const { drawings, ids } = duplicateInArea(this.surface, this.drawings, this.selection);
    if (!isWithinDrawingLimits(drawings)) {
      this.stopAtLimit();
      return;
    }
    this.#act(drawings);
    this.select(ids);
  }

  deleteSelection(): void {
    if (this.selection.length === 0) return;
    this.#finishGesture();
    const deleted = new Set(this.selection);
    this.#act(this.drawings.filter(({ id }) => !deleted.has(id)));
    this.select([]);
  }

  /** A change of its own, outside any gesture. */
  #act(drawings: DrawingPath[]): void {
    this.#delivery.start();
    this.#delivery.commit(drawings);
    this.#delivery.start();
  }

  #forgetMissingSelection(): void {
    const present = new Set(this.drawings.map(({ id }) => id));
    const kept = this.selection.filter((id) => present.has(id));
    if (kept.length < this.selection.length) this.select(kept);
  }

  /** The drawing whose visible ink the press landed on; the browser doesn't know what was erased from it. */
  #findPressedDrawing(event: PointerEvent): string | null {
    const group = event.target instanceof Element && event.target.closest(`[${DRAWING_ID_ATTRIBUTE}]`);
    const id = group ? group.getAttribute(DRAWING_ID_ATTRIBUTE) : null;
    const drawing = this.drawings.find((candidate) => candidate.id === id);
    if (!drawing || isPointErased(drawing, this.#readPoints(event).at(-1)!)) return null;
    return drawing.id;
  }
}
