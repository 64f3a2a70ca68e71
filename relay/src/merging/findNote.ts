import type { LiveDocument, NuvrelNote } from "@vantorel/protocol";

/** The live note or saved pin of that id. */
export const findNote = ({ live, pins }: LiveDocument, id: string): NuvrelNote | undefined =>
  live.id === id ? live : pins.find((pin) => pin.id === id);
