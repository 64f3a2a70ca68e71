import type { DrawingSurfaceSize } from "@vantorel/protocol";
import { memo, type Ref } from "react";
import { DRAWING_ID_ATTRIBUTE } from "../png/copySvgRegionAsPng.js";
import styles from "./DrawingCanvas.module.css";
import { countMaskable, DrawingElement } from "./render/DrawingElement.js";
import type { DrawingList } from "./types.js";

export interface InkLayerProps {
  drawings: DrawingList;
  size: DrawingSurfaceSize;
  height: number;
  /**
   * Whether a press finds the drawings; only their painted parts count. Never while they lie over text in use, which
   * would get neither the wheel nor a dropped file there.
   */
  selectable?: boolean;
  /** Ids of drawings that are shown `--shift-x` and `--shift-y` from their places. */
  shifted?: ReadonlySet<string> | null;
  ref?: Ref<SVGSVGElement>;
}

/** Drawings as one sheet of vector graphics, which the browser paints apart from the sheets around it. */
export const InkLayer = memo(function InkLayer(props: InkLayerProps) {
  const { drawings, size, height, selectable, shifted, ref } = props;
  const maskable = countMaskable(drawings, size, height);
  return (
    <svg
      ref={ref}
      className={styles.ink}
      width={size.width}
      height={height}
      viewBox={`0 0 ${size.width} ${height}`}
      aria-hidden="true"
    >
      {drawings.map((drawing, index) => (
        <g
          key={drawing.id}
          className={shifted?.has(drawing.id) ? styles.shifted : undefined}
          {...{ [DRAWING_ID_ATTRIBUTE]: drawing.id }}
          pointerEvents={selectable ? "visiblePainted" : "none"}
        >
          <DrawingElement drawing={drawing} size={size} surfaceHeight={index < maskable ? height : 0} />
        </g>
      ))}
    </svg>
  );
});
