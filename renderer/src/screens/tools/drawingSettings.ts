import type { DrawingShape } from "@vantorel/protocol";
import type { DrawingTool, DrawingToolSettings, SizedTool } from "../../editors/index.js";

/** The tools that remember colours of their own. The others show those of the pen. */
type InkTool = "pen" | "highlighter" | "shape";

interface Ink {
  color: string;
  opacity: number;
  /** Newest first. */
  recentColors: readonly string[];
}

/** What the drawing tools are set to, for as long as the window is open. */
export interface DrawingSettings {
  inks: Readonly<Record<InkTool, Ink>>;
  /** Fractions of the surface's shorter side. */
  sizes: Readonly<Record<SizedTool, number>>;
  shape: DrawingShape;
  shapeFilled: boolean;
}

const RECENT_COLORS = 5;

export const FIRST_DRAWING_SETTINGS: DrawingSettings = {
  inks: {
    pen: {
      color: "#FFFFFF",
      opacity: 1,
      recentColors: ["#FFFFFF", "#5BC8FF", "#D070FF", "#FF5370", "#FFE566"],
    },
    highlighter: {
      color: "#FFE566",
      opacity: 0.38,
      recentColors: ["#FFE566", "#7BE66C", "#5BC8FF", "#D070FF", "#FF5370"],
    },
    shape: {
      color: "#FFFFFF",
      opacity: 1,
      recentColors: ["#FFFFFF", "#FFE566", "#5BC8FF", "#D070FF", "#FF5370"],
    },
  },
  sizes: { pen: 0.009, highlighter: 0.04, eraser: 0.025 },
  shape: "line",
  shapeFilled: false,
};

const inkToolOf = (tool: DrawingTool): InkTool => (tool === "highlighter" || tool === "shape" ? tool : "pen");

export const inkOf = ({ inks }: DrawingSettings, tool: DrawingTool): Ink => inks[inkToolOf(tool)];

/** For the canvas, as long as this tool is out. */
export function canvasSettingsOf(settings: DrawingSettings, tool: DrawingTool): DrawingToolSettings {
  const { color, opacity } = inkOf(settings, tool);
  const { shape, shapeFilled, sizes } = settings;
  return {
    tool,
    color,
    opacity,
    shape,
    shapeFilled,
    penWidth: sizes.pen,
    highlighterWidth: sizes.highlighter,
    eraserSize: sizes.eraser,
  };
}

export function changeInk(
  settings: DrawingSettings,
  tool: DrawingTool,
  change: Partial<Ink>,
): DrawingSettings {
  const key = inkToolOf(tool);
  return { ...settings, inks: { ...settings.inks, [key]: { ...settings.inks[key], ...change } } };
}

/** What a colour does that is picked although it is among the recent ones: it keeps its place, or comes first. */
export type KnownColors = "stay" | "comeFirst";

/** A colour that was picked to the end is remembered. */
export function commitColor(
  settings: DrawingSettings,
  tool: DrawingTool,
  color: string,
  knownColors: KnownColors,
): DrawingSettings {
  const { recentColors } = inkOf(settings, tool);
  const others = recentColors.filter((recent) => recent.toLowerCase() !== color.toLowerCase());
  const staysAsItIs = knownColors === "stay" && others.length < recentColors.length;
  const remembered = staysAsItIs ? recentColors : [color, ...others].slice(0, RECENT_COLORS);
  return changeInk(settings, tool, { color, recentColors: remembered });
}
