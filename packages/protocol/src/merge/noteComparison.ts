import type { Attachment, NuvrelNote, RichText } from "../note/types.js";
import { deepEqualSameKeys } from "../values/equality.js";

/** What can only be merged as one value: formatting and attachments are bound to offsets of the text. */
export interface NoteTextBundle {
  text: string;
  attachments: Attachment[];
  richText?: RichText;
}

export const noteTextBundle = ({ text, attachments, richText }: NuvrelNote): NoteTextBundle =>
  richText === undefined ? { text, attachments } : { text, attachments, richText };

/** The mark of an upload is no content: it goes by itself. */
const withoutMark = ({ uploadingDeviceId: _, ...attachment }: Attachment) => attachment;
const sameAttachments = (left: readonly Attachment[], right: readonly Attachment[]): boolean =>
  left === right || deepEqualSameKeys(left.map(withoutMark), right.map(withoutMark));

/** Whether two notes hold the same text, formatting, attachments and drawings. */
export const sameNoteContent = (left: NuvrelNote, right: NuvrelNote): boolean =>
  left.text === right.text &&
  deepEqualSameKeys(left.richText, right.richText) &&
  sameAttachments(left.attachments, right.attachments) &&
  deepEqualSameKeys(left.drawings, right.drawings);

/** Whether two notes look the same apart from their content. */
export const sameNoteVisuals = (left: NuvrelNote, right: NuvrelNote): boolean =>
  left.color === right.color && deepEqualSameKeys(left.layout, right.layout);

/** Whether the candidate only adds to the base: text at its end, attachments, drawings. */
export const isSafeNoteExtension = (base: NuvrelNote, candidate: NuvrelNote): boolean =>
  base.id === candidate.id &&
  candidate.text.startsWith(base.text) &&
  sameNoteVisuals(base, candidate) &&
  deepEqualSameKeys(base.richText, candidate.richText) &&
  holdsAll(candidate.attachments.map(withoutMark), base.attachments.map(withoutMark)) &&
  holdsAll(candidate.drawings, base.drawings);

function holdsAll(items: readonly { id: string }[], wanted: readonly { id: string }[]): boolean {
  const byId = new Map(items.map((item) => [item.id, item]));
  return wanted.every((item) => deepEqualSameKeys(byId.get(item.id), item));
}
