import type { DrawingPath, DrawingPoint } from "@vantorel/protocol";
import type { DrawingShift, DrawingSurface } from "./surface.js";
import type { DrawingToolSettings } from "./types.js";

/** What one tool makes of the pointer from its going down to its coming up. */
export interface Gesture {
  /** Takes the points since the last call, never none; the last one is where the pointer is now. */
  move(points: readonly DrawingPoint[]): void;
  /** The pointer came up, or the gesture ends at a limit. */
  finish(): void;
}

/** What the gestures need of the canvas. */
export interface GestureCanvas {
  readonly surface: DrawingSurface;
  readonly settings: DrawingToolSettings;
  /** The drawings to start from. */
  readonly drawings: DrawingPath[];
  readonly selection: readonly string[];
  /** Announces the first change of the gesture to the host; later calls do nothing. */
  beginChange(): void;
  /** Shows a stroke or a shape in progress on top of the base, to the host as well. */
  showDraft(base: DrawingPath[], draft: DrawingPath): void;
  /** Shows the selected drawings of the base elsewhere; `create` gives the list that the host gets of it. */
  showShift(base: DrawingPath[], shift: DrawingShift, create: () => DrawingPath[]): void;
  /** Shows what the whole list becomes. One that a note can't hold is refused and ends the gesture. */
  preview(drawings: DrawingPath[]): void;
  /** Hands the result to the host at once. */
  commit(drawings: DrawingPath[]): void;
  /** Leaves the drawings as they were before the gesture, with the host too. */
  withdraw(): void;
  /** Ends the gesture as it is and tells that the note is full. */
  stopAtLimit(): void;
  showLasso(points: readonly DrawingPoint[]): void;
  showEraser(point: DrawingPoint): void;
  select(ids: readonly string[]): void;
}
