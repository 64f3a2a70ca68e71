/*
 * Shows the frame, stem and handles of a selection. The bounds come in as fractions of the surface
 * and are turned into pixels here, while the rotate handle's side is settled first, since the stem
 * and the handle both depend on it. The two helpers are shared with the selection's menu, so the
 * menu keeps clear of the same box and handle.
 */
import type { DrawingBounds, DrawingSurfaceSize } from "@vantorel/protocol";
import { PNG_EXCLUDED } from "../../png/pngExclusion.js";
import { clampOrCentre } from "../surface.js";
import { RESIZE_CORNERS, resizeCornerGeometry, rotateHandlePlace, rotateHandlePlacement } from "./handles.js";
import styles from "./Selection.module.css";

export interface SelectionPlace {
  bounds: DrawingBounds;
  size: DrawingSurfaceSize;
  elementHeight: number;
}

/** Pixels; without padding, handles at the edge would be cut in half. */
const HANDLE_RADIUS = 6;

/**
 * At least 2 pixels each way, because a straight horizontal or vertical line has bounds without
 * height or width.
 */
export const getSelectionRectangle = ({ bounds, size }: Pick<SelectionPlace, "bounds" | "size">) => ({
  left: bounds.minX * size.width,
  top: bounds.minY * size.height,
  width: Math.max(2, (bounds.maxX - bounds.minX) * size.width),
  height: Math.max(2, (bounds.maxY - bounds.minY) * size.height),
});

/**
 * The taller of the two heights counts as the end of the surface. With bounds from 0.05 to 0.95, a
 * size 400 high and an element 600 high, 20 pixels above are too few but 220 below are enough, so
 * the answer is "below".
 */
export const getRotateHandlePlacement = ({ bounds, size, elementHeight }: SelectionPlace) =>
  rotateHandlePlacement(bounds, size, Math.max(elementHeight, size.height));

/** The frame around the selection with the handles that resize and turn it; the canvas itself takes the presses. */
export function SelectionBox(props: SelectionPlace & { ids: readonly string[]; isPadded: boolean }) {
  const { bounds, size, elementHeight, ids, isPadded } = props;
  const placement = getRotateHandlePlacement(props);
  const rotate = rotateHandlePlace(bounds, size, placement);
  // The side the stem starts from. Inside the box the handle lies below the top edge, above the
  // box it lies over it, hence the minimum and the absolute difference for the stem.
  const edge = (placement === "below" ? bounds.maxY : bounds.minY) * size.height;
  // Without padding, a corner at 0 is shown at 6. Only the picture shifts: hitTestSelectionHandle
  // measures from the real corner.
  const keepInside = (value: number, length: number) =>
    isPadded ? value : clampOrCentre(value, HANDLE_RADIUS, length - HANDLE_RADIUS);
  return (
    <div data-selected-count={ids.length} data-selected-ids={ids.join(",")} {...PNG_EXCLUDED}>
      <div className={styles.frame} style={getSelectionRectangle(props)} />
      <div
        className={styles.stem}
        style={{ left: rotate.x, top: Math.min(edge, rotate.y), height: Math.abs(edge - rotate.y) }}
      />
      <div className={`${styles.handle} ${styles.rotate}`} style={{ left: rotate.x, top: rotate.y }} />
      {RESIZE_CORNERS.map((corner) => {
        const { handle } = resizeCornerGeometry(bounds, corner);
        const left = keepInside(handle.x * size.width, size.width);
        const top = keepInside(handle.y * size.height, elementHeight);
        return <div key={corner} className={styles.handle} style={{ left, top }} />;
      })}
    </div>
  );
}
