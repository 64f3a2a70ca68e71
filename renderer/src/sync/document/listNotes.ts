import type { LiveDocument, NuvrelNote } from "@vantorel/protocol";

/** Each note of a document once: the open one is among them. */
export const listNotes = ({ live, pins }: LiveDocument): NuvrelNote[] => [live, ...pins];
