import type { EditAction, MenuItem, Rect } from "./types.js";

/** Which edges of a window move with the pointer, by points of the compass; none: the whole window moves. */
export type Edges = "" | "n" | "s" | "e" | "w" | "ne" | "nw" | "se" | "sw";

/** What the shell's own scripts in a page tell the main process. */
export type PageReport =
  | { type: "open"; address: string }
  | { type: "menu"; index: number }
  | { type: "edit"; action: EditAction }
  | { type: "grab"; edges: Edges; x: number; y: number; area: Rect }
  | { type: "drag"; x: number; y: number };

/** What these scripts are told about their window. */
export interface PageSettings {
  /** Whether the page draws the title bar, and no one else the borders. */
  frameless: boolean;
  dark: boolean;
  editMenu: readonly EditAction[];
  menuTitle?: string | undefined;
  menu: readonly Omit<MenuItem, "run">[];
  mac: boolean;
}
