import { composeNoteTexts, readTexts } from "../../../editing/threeWayNote/joinNotes.js";
import { separateWords } from "../../../editing/threeWayNote/joinTextChanges.js";
import { addsContent } from "../../../merge/droppedContent.js";
import { type NoteTextBundle, noteTextBundle } from "../../../merge/noteComparison.js";
import { isValidNuvrelNoteForSync } from "../../../note/note.js";
import type { Attachment, NuvrelNote } from "../../../note/types.js";
import { hasSeenLetters, haveSameGround, joinLetterRuns, type Letters } from "../../../texts/letters.js";
import { deepEqualSameKeys } from "../../../values/equality.js";
import type { NoteContent } from "../../document/notes.js";
import { findFormerText, joinFormatted } from "./formatting.js";
import { joinLetters } from "./joinLetters.js";
import type { LetteredText } from "./letteredText.js";

export const isEmptyText = ({ text, attachments }: NoteContent): boolean =>
  text === "" && attachments.length === 0;

const noteOf = ({ text, attachments, richText }: NoteContent): NuvrelNote => ({
  id: "note",
  text,
  attachments: [...attachments],
  ...(richText && { richText }),
  drawings: [],
  color: null,
  createdAt: 0,
  updatedAt: 0,
});

/**
 * The first text with all that was written in the other one. Null when they didn't begin as the same text, or make one
 * that is too long.
 */
export function joinVersions(current: LetteredText, incoming: LetteredText): LetteredText | null {
  const [ourLetters, theirLetters] = [current.letters, incoming.letters];
  if (hasSeenLetters(ourLetters, theirLetters) && deepEqualSameKeys(current.value, incoming.value))
    return current;
  const [ours, theirs] = [noteOf(current.value), noteOf(incoming.value)];
  if (!haveSameGround(ourLetters, theirLetters)) {
    if (hasSeenLetters(ourLetters, theirLetters)) return current;
    if (hasSeenLetters(theirLetters, ourLetters) || isEmptyText(current.value)) return incoming;
    return addsContent(theirs, [ours]) ? null : current;
  }
  const pieces = joinLetters(ourLetters, theirLetters);
  const base = noteOf({
    ...findFormerText(current, incoming, pieces),
    attachments: findBaseAttachments(current, incoming),
  });
  const notes = { base, current: ours, incoming: theirs };
  const { bundle, kept } = composeNoteTexts(notes, separateWords(readTexts(notes), pieces));
  if (!isValidNuvrelNoteForSync(noteOf(bundle))) return null;
  return {
    value: bundle,
    letters: joinLetterRuns(kept, ourLetters, theirLetters),
    formatted: joinFormatted(current, incoming),
  };
}

/** The same for two notes: the text that they make together, with its letters. */
export function joinNoteVersions(
  [current, ours]: readonly [NuvrelNote, Letters],
  [incoming, theirs]: readonly [NuvrelNote, Letters],
): { bundle: NoteTextBundle; letters: Letters } | null {
  const joined = joinVersions(
    { value: noteTextBundle(current), letters: ours },
    { value: noteTextBundle(incoming), letters: theirs },
  );
  return joined && { bundle: noteTextBundle(noteOf(joined.value)), letters: joined.letters };
}

/**
 * What each attachment that both have was before, as far as one can tell. The mark of an upload only ever goes. A side
 * that has neither ended an upload nor written anything has changed the attachment itself.
 */
function findBaseAttachments(current: LetteredText, incoming: LetteredText): Attachment[] {
  const haveWeWritten = !hasSeenLetters(incoming.letters, current.letters);
  const haveTheyWritten = !hasSeenLetters(current.letters, incoming.letters);
  return incoming.value.attachments.flatMap((theirs) => {
    const ours = current.value.attachments.find(({ id }) => id === theirs.id);
    if (!ours) return [];
    const [ourMark, theirMark] = [ours.uploadingDeviceId, theirs.uploadingDeviceId];
    const uploadingDeviceId = ourMark ?? theirMark;
    const isOursExplained = haveWeWritten || (!ourMark && theirMark);
    const isTheirsExplained = haveTheyWritten || (ourMark && !theirMark);
    const base = isTheirsExplained && (!isOursExplained || theirMark) ? theirs : ours;
    return uploadingDeviceId ? { ...base, uploadingDeviceId } : base;
  });
}
