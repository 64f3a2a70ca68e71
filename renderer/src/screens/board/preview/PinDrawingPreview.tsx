/*
 * Draws a pin's strokes as one SVG, scaled from the layout they were made in to the width asked
 * for.
 */
import type { DrawingPath, NoteLayout } from "@vantorel/protocol";
import { memo } from "react";
import { countMaskable, DrawingElement } from "../../../editors/index.js";
import { measureDrawingSurfaceHeight } from "../geometry/cardSize.js";
import styles from "./preview.module.css";

export interface PinDrawingPreviewProps {
  drawings: readonly DrawingPath[];
  /** In which the drawings' points are placed. */
  layout: NoteLayout;
  /** Of the sheet, in the units around it. */
  width: number;
}

/** A pin's drawings, over its text. */
export const PinDrawingPreview = memo(function PinDrawingPreview(props: PinDrawingPreviewProps) {
  const { drawings, layout, width } = props;
  // Strokes may reach below the layout, and the sheet grows with them.
  const height = Math.max(layout.height, measureDrawingSurfaceHeight(drawings, layout));
  const maskable = countMaskable(drawings, layout, height);
  // Both directions scale alike: a layout 596 wide and 400 high, shown at 298, becomes 200 high.
  // Only the first `maskable` drawings get the sheet's height, the others 0.
  return (
    <svg
      className={styles.drawings}
      width={width}
      height={(height * width) / layout.width}
      viewBox={`0 0 ${layout.width} ${height}`}
      aria-hidden="true"
    >
      {drawings.map((drawing, index) => (
        <DrawingElement
          key={drawing.id}
          drawing={drawing}
          size={layout}
          surfaceHeight={index < maskable ? height : 0}
        />
      ))}
    </svg>
  );
});
