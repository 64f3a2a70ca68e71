import type { DrawingPath } from "@vantorel/protocol";

/** A line of so many points, each as long in a message as those of a hand. */
export const drawStroke = (id: string, points: number): DrawingPath => ({
  id,
  kind: "pen",
  color: "#222222",
  opacity: 1,
  width: 0.01,
  points: Array.from({ length: points }, (_, at) => ({
    x: (0.1234567 + at * 0.0071) % 1,
    y: (0.7654321 + at * 0.0053) % 1,
    pressure: 0.5,
    timestamp: 1_790_000_000_000 + at * 8,
  })),
});
