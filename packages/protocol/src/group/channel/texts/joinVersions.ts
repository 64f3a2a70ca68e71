import { type ComparingBudget, findTextChanges } from "../../../editing/threeWayNote/findTextChanges.js";
import { joinPieces } from "../../../editing/threeWayNote/joinNotes.js";
import { addsContent } from "../../../merge/droppedContent.js";
import { type NoteTextBundle, noteTextBundle } from "../../../merge/noteComparison.js";
import type { Attachment, NuvrelNote } from "../../../note/types.js";
import { joinLetters } from "../../../texts/joinLetters.js";
import {
  hasSeenLetters,
  haveSameGround,
  joinLetterRuns,
  type Letters,
  writeLetters,
} from "../../../texts/letters.js";
import { canonicalJson } from "../../../values/canonicalJson.js";
import { deepEqualSameKeys } from "../../../values/equality.js";
import { isEmptyText, type NoteContent } from "../../document/notes.js";
import { joinClocks } from "../../document/registers.js";
import type { ReplicatedNote } from "../../records.js";
import { findFormerText, followFormatted } from "./formatting.js";
import { type LetteredText, readVersion } from "./letteredText.js";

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
 * All that was written in either text, the same whichever comes first. Null when they didn't begin as the same text, or make one
 * that is too long.
 */
export function joinVersions(one: LetteredText, other: LetteredText): LetteredText | null {
  if (hasSeenLetters(one.letters, other.letters) && deepEqualSameKeys(one.value, other.value)) return one;
  if (!haveSameGround(one.letters, other.letters)) {
    if (hasSeenLetters(one.letters, other.letters)) return one;
    if (hasSeenLetters(other.letters, one.letters) || isEmptyText(one.value)) return other;
    const [left, right] = [noteOf(one.value), noteOf(other.value)];
    if (!addsContent(right, [left])) return one;
    return addsContent(left, [right]) ? null : other;
  }
  // Of letters in two orders, one must hold everywhere. Else computers would go on writing each other's for ever.
  const [current, incoming] = [one, other].sort(compareTexts) as [LetteredText, LetteredText];
  const pieces = joinLetters(
    { current: current.value.text, incoming: incoming.value.text },
    current.letters,
    incoming.letters,
  );
  const base = noteOf({
    ...findFormerText(current, incoming, pieces),
    attachments: findBaseAttachments(current, incoming),
  });
  const joined = joinPieces(
    { base, current: noteOf(current.value), incoming: noteOf(incoming.value) },
    pieces,
  );
  return (
    joined && {
      value: joined.bundle,
      letters: joinLetterRuns(joined.kept, current.letters, incoming.letters),
      formatted: joinClocks(current.formatted, incoming.formatted),
    }
  );
}

/** For an order that is the same on all computers. */
function compareTexts({ value: one }: LetteredText, { value: other }: LetteredText): number {
  if (one.text !== other.text) return one.text < other.text ? -1 : 1;
  const [left, right] = [canonicalJson(one), canonicalJson(other)];
  return left === right ? 0 : left < right ? -1 : 1;
}

/** A text with those of the others in it, and the versions that can't be joined. */
export function joinAll(
  first: LetteredText,
  others: readonly LetteredText[],
): { joined: LetteredText; apart: LetteredText[] } {
  let joined = first;
  const apart: LetteredText[] = [];
  for (const text of others) {
    const next = joinVersions(joined, text);
    if (next) joined = next;
    else apart.push(text);
  }
  return { joined, apart };
}

/**
 * All that people have written in a note. Of texts that can't be joined, one stays there. Their numbers mustn't tell which: they
 * change with each write, and computers would go on writing each other's for ever.
 */
export function joinContent({ content, origin }: ReplicatedNote) {
  const [first, ...others] = content.map((version) => readVersion(version, origin)).sort(compareTexts);
  return joinAll(first!, others);
}

/**
 * The same for two versions of a note, which both began as `base`: the text that they make together, with its letters. What only
 * one of them has formatted anew holds, also where he has made it plain.
 */
export function joinNoteVersions(
  { base, current, incoming }: Record<"base" | "current" | "incoming", NuvrelNote>,
  [ours, theirs]: readonly [Letters, Letters],
  budget?: ComparingBudget,
): { bundle: NoteTextBundle; letters: Letters } | null {
  const read = (note: NuvrelNote, letters: Letters, actor: string): LetteredText => {
    const text = { value: noteTextBundle(note), letters };
    if (!base.richText) return { ...text, formatted: {} };
    const former = writeLetters(letters, findTextChanges(note, base, undefined, budget), "");
    const before = { value: noteTextBundle(base), letters: former, formatted: {} };
    return { ...text, formatted: followFormatted(before, text, { actor, counter: 1 }) };
  };
  const joined = joinVersions(read(current, ours, "current"), read(incoming, theirs, "incoming"));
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
