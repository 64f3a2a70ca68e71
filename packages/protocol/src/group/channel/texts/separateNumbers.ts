import type { LiveDocument } from "../../../document/types.js";
import { remapInlineAttachmentOffsets } from "../../../editing/inlineAttachments.js";
import { remapRichTextAfterEdit } from "../../../editing/richText/remapRichTextAfterEdit.js";
import type { NuvrelNote } from "../../../note/types.js";
import { findAllCommonLetters, readLetters } from "../../../texts/letters.js";
import { findRunsIn } from "../../../texts/textRuns.js";
import { firstNameOf } from "../../document/identities.js";
import type { ReplicatedNote } from "../../records.js";
import type { LetteredText } from "./letteredText.js";

/** With what stands between its digits, as in 1,350 or 10:30. */
const NUMBER = /\p{Nd}([\p{Nd}\p{P}]*\p{Nd})?/gu;
const DIGITS = /\p{Nd}+/gu;

/** In one note. A member may claim thousands, and each is looked for in all that people had. */
const MAX_MIXED = 100;

/** Numbers that nobody has written, each with those that people had in its place. */
export type MixedNumbers = ReadonlyMap<string, string>;

/**
 * Those of a text that was joined from all versions of a note: 1200 made 1350 by one and 1250 by another is 13550 there. Of the
 * authors, the first one alone gets them: if two separated them at once, each number would stand there twice.
 */
export function findMixedNumbers(
  actor: string,
  { content, origin }: ReplicatedNote,
  { value, letters }: LetteredText,
): MixedNumbers {
  const [author] = content.map((version) => firstNameOf(version.actor)).sort();
  const written = new Set(content.flatMap((version) => version.value.text.match(DIGITS) ?? []));
  // Two who go on with a list of numbers have all of it.
  const isMixed = ([number]: RegExpExecArray) => number.match(DIGITS)!.some((digits) => !written.has(digits));
  const found = [...value.text.matchAll(NUMBER)].filter(isMixed).slice(0, MAX_MIXED);
  if (author !== firstNameOf(actor) || found.length === 0) return new Map();
  const sides = content.map((version) => ({
    kept: findAllCommonLetters(letters, readLetters(version, origin)),
    numbers: [...version.value.text.matchAll(NUMBER)],
  }));
  // What others have written in the middle of a number may have torn it into two.
  const used = new Set<RegExpExecArray>();
  const mixed = new Map<string, string>();
  for (const { 0: number, index } of found) {
    const end = index + number.length;
    const former = sides.flatMap(({ kept, numbers }) =>
      findRunsIn(kept, index, end).flatMap(({ from, to, length }) => {
        const [first, last] = [to + Math.max(0, index - from), to + Math.min(length, end - from)];
        return numbers.filter((own) => own.index < last && first < own.index + own[0].length);
      }),
    );
    const added = new Set(former.filter((own) => !used.has(own)).map(([own]) => own));
    for (const own of former) used.add(own);
    if (added.size > 0) mixed.set(number, [...added].join(" "));
  }
  return mixed;
}

/**
 * The document with the former numbers side by side in place of the mixed ones, by note id. Where somebody has changed one of them
 * since, the note stays as it is.
 */
export function separateNumbers(
  document: LiveDocument,
  mixed: ReadonlyMap<string, MixedNumbers>,
): LiveDocument {
  const separate = (note: NuvrelNote): NuvrelNote => {
    let { text, attachments, richText } = note;
    const numbers = [...(mixed.get(note.id) ?? [])];
    const standing = new Set(text.match(NUMBER));
    if (numbers.length === 0 || !numbers.every(([number]) => standing.has(number))) return note;
    for (const [number, former] of numbers) {
      const next = text.replace(NUMBER, (other) => (other === number ? former : other));
      attachments = remapInlineAttachmentOffsets(text, next, attachments).attachments;
      richText &&= remapRichTextAfterEdit(text, next, richText);
      text = next;
    }
    return { ...note, text, attachments, ...(richText && { richText }) };
  };
  const live = separate(document.live);
  return { ...document, live, active: live, pins: document.pins.map(separate) };
}
