import type { NuvrelNote } from "../note/types.js";
import type { LiveDocument } from "./types.js";

/** The live note or saved pin of that id. */
export const findNote = ({ live, pins }: LiveDocument, id: string): NuvrelNote | undefined =>
  live.id === id ? live : pins.find((pin) => pin.id === id);
