import type { DrawingPath } from "@vantorel/protocol";

/** A drawing through the places, given as [x, y] in fractions of the surface. */
export const drawing = (id: string, places: [number, number][], fields: object = {}): DrawingPath =>
  ({
    id,
    kind: "pen",
    points: places.map(([x, y]) => ({ x, y })),
    color: "#FFE566",
    opacity: 1,
    width: 0.02,
    ...fields,
  }) as DrawingPath;
