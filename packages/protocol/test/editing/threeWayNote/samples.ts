import fc from "fast-check";
import type { NuvrelNote } from "../../../src/index.js";
import { anyNote, asset, note } from "../../note/samples.js";

/** A note whose digits are images: "a1" is the letter a and the image "1". */
export const withImages = (text: string, fields: Partial<NuvrelNote> = {}): NuvrelNote =>
  note({
    text: text.replace(/\d/g, "\uFFFC"),
    attachments: [...text.matchAll(/\d/g)].map(({ 0: id, index }) => asset({ id, textOffset: index })),
    ...fields,
  });

/** Any three notes under one id. */
export const threeVersions = fc
  .tuple(anyNote, anyNote, anyNote)
  .map((notes) => notes.map((each) => ({ ...each, id: "n" })) as [NuvrelNote, NuvrelNote, NuvrelNote]);
