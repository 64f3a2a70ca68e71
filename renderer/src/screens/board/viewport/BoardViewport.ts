import { PIN_BOARD_SIZE, type PinPosition, type Size } from "../geometry/board.js";
import {
  clampZoom,
  computeBoardFitZoom,
  computeBoardWorldGeometry,
  extendBoard,
  fitPinsInViewport,
  type PinsExtent,
  type Point,
  WHOLE_BOARD,
  zoomToPercent,
} from "../geometry/zoom.js";
import type { BoardView } from "../state/boardRecords.js";
import { BARS_BOTTOM, FLOATING_EDGE, ROOM_AROUND_PINS, ZOOM_CORNER } from "./bars.js";

/** Zooms closer than this are the same. */
export const ZOOM_TOLERANCE = 0.0001;

export interface ZoomTarget {
  readonly centerX: number;
  readonly centerY: number;
  readonly zoom: number;
}

/** What moves when one looks elsewhere: the cards together, and the dots behind them. No card is touched. */
interface Sheets {
  readonly layer: HTMLElement;
  readonly ground: HTMLElement;
}

/** Pixels. No window on the screen shows less of the board than that. */
const SMALLEST_SIZE = 50;
/** Board units between two dots. */
const DOT_PITCH = 24;
/** Pixels between two dots at which they begin to fade, and at which they are gone. */
const DOTS_FADE = { from: 10, to: 4 };
/** Milliseconds without a movement after which cards are drawn sharply at their new size. */
const SETTLES_AFTER = 160;
/** Milliseconds of a smooth movement; the stylesheet has the same. */
const GLIDE_MS = 360;

export interface BoardViewportOptions {
  size: Size;
  /** What was seen last, for a board whose smallest zoom is this. */
  load: (fitZoom: number) => BoardView;
  /** The view has changed and is worth keeping. */
  save: () => void;
}

/** Which part of the board the window shows. It changes at once and is drawn with the next frame. */
export class BoardViewport {
  #view: BoardView;
  #size: Size;
  #pins: PinsExtent | null = null;
  #fitZoom: number;
  #sheets: Sheets | null = null;
  #frame = 0;
  #settleTimer: ReturnType<typeof setTimeout> | undefined;
  #glideTimer: ReturnType<typeof setTimeout> | undefined;
  readonly #listeners = new Set<() => void>();
  readonly #save: () => void;

  constructor({ size, load, save }: BoardViewportOptions) {
    this.#size = size;
    this.#fitZoom = this.#computeFitZoom();
    this.#view = this.#keepInside(load(this.#fitZoom));
    this.#save = save;
  }

  /** The same object until it changes. */
  get view(): BoardView {
    return this.#view;
  }

  get size(): Size {
    return this.#size;
  }

  /** False as long as the window isn't on the screen: it may have a single pixel then. */
  get hasSize(): boolean {
    return Math.min(this.#size.width, this.#size.height) >= SMALLEST_SIZE;
  }

  get fitZoom(): number {
    return this.#fitZoom;
  }

  get percent(): number {
    return Math.round(zoomToPercent(this.#view.zoom, this.#fitZoom));
  }

  /** Called with each frame in which the view is another. */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  readonly getView = (): BoardView => this.#view;

  /** Draws on these elements from now on; returns what ends that. */
  attach(sheets: Sheets): () => void {
    this.#sheets = sheets;
    this.#draw();
    return () => {
      cancelAnimationFrame(this.#frame);
      clearTimeout(this.#settleTimer);
      clearTimeout(this.#glideTimer);
      this.#frame = 0;
      this.#sheets = null;
    };
  }

  /** The window has another size. The smallest zoom stays the smallest. */
  resize(size: Size): void {
    if (size.width === this.#size.width && size.height === this.#size.height) return;
    this.#size = size;
    this.#view = { ...this.#view }; // what keeps to the window has to move, even if its middle shows the same
    const { fit, zoom } = this.#view;
    const wasFit = fit || this.#isFit(zoom);
    this.#fitZoom = this.#computeFitZoom();
    if (wasFit || zoom < this.#fitZoom) this.#view = { ...this.#view, zoom: this.#fitZoom, fit: true };
    this.#change(this.#view);
  }

  /**
   * Lets the window show all of these pins beside what floats over the board, also where they lie at its edge or beyond it.
   * Nothing is shown smaller because one of them is long.
   */
  reach(pins: PinsExtent): void {
    const before = this.#pins;
    if (before && (Object.keys(pins) as (keyof PinsExtent)[]).every((side) => pins[side] === before[side]))
      return;
    this.#pins = pins;
    this.#fitZoom = this.#computeFitZoom();
    // What is seen stays as it is until the user moves it: others may have deleted a pin.
    this.#show({ ...this.#view, fit: this.#isFit(this.#view.zoom) });
  }

  /** The place on the board under a place in the window, both from its top left corner. */
  toBoard({ x, y }: Point): Point {
    const { worldX, worldY, zoom } = this.#view;
    const { width, height } = this.#size;
    return { x: worldX + (x - width / 2) / zoom, y: worldY + (y - height / 2) / zoom };
  }

  toWindow({ x, y }: Point): Point {
    const { worldX, worldY, zoom } = this.#view;
    const { width, height } = this.#size;
    return { x: (x - worldX) * zoom + width / 2, y: (y - worldY) * zoom + height / 2 };
  }

  /** Whether the window shows something of the card, or would if it were larger by so many pixels on each side. */
  shows({ left, top, width, height }: PinPosition & Size, ahead = 0): boolean {
    const { worldX, worldY, zoom } = this.#view;
    const reachX = (this.#size.width / 2 + ahead) / zoom;
    const reachY = (this.#size.height / 2 + ahead) / zoom;
    return (
      left < worldX + reachX &&
      left + width > worldX - reachX &&
      top < worldY + reachY &&
      top + height > worldY - reachY
    );
  }

  /** Shows the board larger or smaller. What lies under the point, or in the middle, stays there. */
  zoomAroundPoint(wanted: number, point: Point = this.#middle): void {
    const zoom = clampZoom(wanted, this.#fitZoom);
    if (Math.abs(zoom - this.#view.zoom) <= ZOOM_TOLERANCE) return;
    const held = this.toBoard(point);
    const { width, height } = this.#size;
    this.#change({
      worldX: held.x - (point.x - width / 2) / zoom,
      worldY: held.y - (point.y - height / 2) / zoom,
      zoom,
      fit: this.#isFit(zoom),
    });
  }

  zoomToTarget({ centerX, centerY, zoom: wanted }: ZoomTarget): void {
    const zoom = clampZoom(wanted, this.#fitZoom);
    this.#change({ worldX: centerX, worldY: centerY, zoom, fit: this.#isFit(zoom) });
  }

  /** Moves smoothly to a place at the same zoom. */
  glideTo({ x, y }: Point): void {
    const { layer, ground } = this.#sheets ?? {};
    layer?.setAttribute("data-gliding", "");
    ground?.setAttribute("data-gliding", "");
    clearTimeout(this.#glideTimer);
    this.#glideTimer = setTimeout(() => {
      this.#endGlide();
      this.#set(this.#view); // tells where the cards are now
    }, GLIDE_MS);
    this.#set({ ...this.#view, worldX: x, worldY: y });
  }

  /** Moves by so many pixels of the window; false at the edge. */
  scrollBy(x: number, y: number): boolean {
    const { worldX, worldY, zoom } = this.#view;
    return this.#change({ ...this.#view, worldX: worldX + x / zoom, worldY: worldY + y / zoom });
  }

  /** Moves as little as shows the card beside all bars, or its top left corner where it is too large. */
  reveal({ left, top, width, height }: PinPosition & Size, barsBottom = BARS_BOTTOM): void {
    const { x, y } = this.toWindow({ x: left, y: top });
    const { zoom } = this.#view;
    const move = (start: number, length: number, low: number, high: number) =>
      start < low || length > high - low ? start - low : Math.max(0, start + length - high);
    const right = move(x, width * zoom, FLOATING_EDGE, this.#size.width - FLOATING_EDGE);
    const isInCorner = x + width * zoom - right > this.#size.width - ZOOM_CORNER.width - FLOATING_EDGE;
    const lowest = this.#size.height - (isInCorner ? ZOOM_CORNER.height : 0) - FLOATING_EDGE;
    const down = move(y, height * zoom, barsBottom + FLOATING_EDGE, lowest);
    if (right !== 0 || down !== 0) this.scrollBy(right, down);
  }

  scrollTo(worldX: number, worldY: number): void {
    this.#change({ ...this.#view, worldX, worldY });
  }

  get #middle(): Point {
    return { x: this.#size.width / 2, y: this.#size.height / 2 };
  }

  #isFit(zoom: number): boolean {
    return zoom <= this.#fitZoom + ZOOM_TOLERANCE;
  }

  /** The smallest zoom: all of the board is in view, or all pins. */
  #computeFitZoom(): number {
    const { width, height } = this.#size;
    const whole = computeBoardFitZoom(PIN_BOARD_SIZE, PIN_BOARD_SIZE, width, height);
    if (!this.#pins) return whole;
    return Math.min(whole, fitPinsInViewport(this.#pins, this.#size).zoom);
  }

  #keepInside(view: BoardView): BoardView {
    const { width, height } = this.#size;
    const extent = this.#pins ? extendBoard(this.#pins, ROOM_AROUND_PINS / view.zoom) : WHOLE_BOARD;
    const world = computeBoardWorldGeometry(width, height, view.zoom, extent);
    const keep = (centre: number, offset: number, room: number, length: number) => {
      const scroll = Math.max(0, Math.min(length - room, centre * view.zoom + offset - room / 2));
      return (scroll + room / 2 - offset) / view.zoom;
    };
    return {
      ...view,
      worldX: keep(view.worldX, world.offsetX, width, world.width),
      worldY: keep(view.worldY, world.offsetY, height, world.height),
    };
  }

  #change(view: BoardView): boolean {
    if (this.#glideTimer !== undefined) this.#endGlide();
    return this.#set(view);
  }

  #set(view: BoardView): boolean {
    return this.#show(this.#keepInside(view));
  }

  #show(view: BoardView): boolean {
    const before = this.#view;
    const isMoved = Math.hypot(view.worldX - before.worldX, view.worldY - before.worldY) > 1e-6;
    if (isMoved || view.zoom !== before.zoom || view.fit !== before.fit) this.#view = view;
    this.#save();
    if (this.#sheets && this.#frame === 0) this.#frame = requestAnimationFrame(() => this.#draw());
    return isMoved;
  }

  #endGlide(): void {
    clearTimeout(this.#glideTimer);
    this.#glideTimer = undefined;
    this.#sheets?.layer.removeAttribute("data-gliding");
    this.#sheets?.ground.removeAttribute("data-gliding");
  }

  #draw(): void {
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    if (!this.#sheets) return;
    const { layer, ground } = this.#sheets;
    const { zoom } = this.#view;
    const { x, y } = this.toWindow({ x: 0, y: 0 });
    const pitch = DOT_PITCH * zoom;
    const shown = (pitch - DOTS_FADE.to) / (DOTS_FADE.from - DOTS_FADE.to);
    layer.style.transform = `translate(${x}px, ${y}px) scale(${zoom})`;
    ground.style.transform = `translate(${x % pitch}px, ${y % pitch}px)`;
    ground.style.opacity = String(Math.max(0, Math.min(1, shown)));
    ground.style.backgroundSize = `${pitch}px ${pitch}px`;
    ground.style.setProperty("--dot", `${Math.max(0.55, Math.min(1.5, zoom))}px`);
    this.#settleLater(layer);
    for (const listener of [...this.#listeners]) listener();
  }

  /** A sheet of its own for the compositor is moved without being painted, but stays as sharp as it was. */
  #settleLater(layer: HTMLElement): void {
    layer.style.willChange = "transform";
    clearTimeout(this.#settleTimer);
    this.#settleTimer = setTimeout(() => {
      layer.style.willChange = "";
    }, SETTLES_AFTER);
  }
}
