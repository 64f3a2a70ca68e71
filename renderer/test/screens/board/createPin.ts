import type { NuvrelNote } from "@vantorel/protocol";

/** A saved pin of the size that new ones have. */
export const createPin = (id: string, text: string, change: Partial<NuvrelNote> = {}): NuvrelNote => ({
  id,
  text,
  color: "yellow",
  attachments: [],
  drawings: [],
  layout: { version: 1, width: 424, height: 425 },
  createdAt: 1000,
  updatedAt: 1000,
  ...change,
});
