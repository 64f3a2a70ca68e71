import type { NuvrelNote } from "../../note/types.js";
import { deepCopy } from "../../values/deepCopy.js";
import { deepEqual } from "../../values/equality.js";
import { findTextChanges } from "./findTextChanges.js";
import { composeNoteTexts, readTexts } from "./joinNotes.js";
import { joinTextChanges, type TextPiece } from "./joinTextChanges.js";
import { mergeListByIdThreeWayCopy, mergeValueThreeWay } from "./mergeValuesThreeWay.js";
import { uniteReplacements } from "./uniteReplacements.js";

/**
 * Repeats the change from base to target on the current note, as undo and redo do: letter by letter, mark by mark and
 * image by image. Whatever the current note changed itself since the base wins. Identity and times stay the current
 * note's.
 */
export function mergeNoteThreeWay(target: NuvrelNote, base: NuvrelNote, current: NuvrelNote): NuvrelNote {
  if (target.id !== base.id || current.id !== base.id) return deepCopy(current);
  if (deepEqual(current, base)) return deepCopy(target);
  const layout = mergeValueThreeWay(target.layout, base.layout, current.layout);
  const { richText: _, layout: __, ...kept } = current;
  return {
    ...deepCopy(kept),
    ...deepCopy(mergeTexts(target, base, current)),
    drawings: mergeListByIdThreeWayCopy(target.drawings ?? [], base.drawings ?? [], current.drawings ?? []),
    color: mergeValueThreeWay(target.color, base.color, current.color),
    ...(layout && { layout }),
  };
}

function mergeTexts(target: NuvrelNote, base: NuvrelNote, current: NuvrelNote) {
  // As if the current note came in last: it has its way.
  const notes = { base, current: target, incoming: current };
  const changes = uniteReplacements(base.text, findTextChanges(base, target), findTextChanges(base, current));
  const pieces = joinTextChanges(readTexts(notes), ...changes, { prefersIncoming: true })!;
  return composeNoteTexts(notes, [...pieces, ...findLostAttachments(notes, pieces)]).bundle;
}

/** An attachment that was deleted with text which others have replaced since has no place left: it goes to the end. */
function findLostAttachments(
  { base, current, incoming }: Record<"base" | "current" | "incoming", NuvrelNote>,
  pieces: readonly TextPiece[],
): TextPiece[] {
  const known = new Set([base, incoming].flatMap((note) => note.attachments.map(({ id }) => id)));
  const isPlaced = (offset: number) =>
    pieces.some(
      (piece) => piece.from === "current" && piece.current <= offset && offset < piece.current + piece.length,
    );
  const last = pieces.at(-1);
  const end = last ? last.at + last.length : 0;
  return current.attachments
    .flatMap(({ id, textOffset }) =>
      textOffset === undefined || known.has(id) || isPlaced(textOffset) ? [] : textOffset,
    )
    .map((offset, index) => ({
      from: "current",
      at: end + index,
      length: 1,
      base: base.text.length,
      current: offset,
      incoming: incoming.text.length,
    }));
}
