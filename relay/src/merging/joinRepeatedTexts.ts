import {
  type Attachment,
  addRun,
  findTextChanges,
  type JoinedNoteText,
  joinNoteTexts,
  type NuvrelNote,
  type TextChange,
  type TextRun,
  type WrittenText,
} from "@vantorel/protocol";

interface NoteVersions {
  readonly base: NuvrelNote;
  readonly current: NuvrelNote;
  readonly incoming: NuvrelNote;
}

/**
 * Joins two versions of a text of which the incoming one may have words that the current one got from the same place
 * already: nobody remembers that, as after a power failure. `own` are the current one's words from there.
 */
export function joinRepeatedTexts(notes: NoteVersions, own: WrittenText): JoinedNoteText | null {
  const recalled = recallWords(notes, own);
  return recalled && isRepeated(recalled, notes.incoming)
    ? joinNoteTexts({ ...notes, base: recalled.base }, recalled)
    : joinNoteTexts(notes, { mayRepeat: true });
}

/** What the incoming version was made from, had its author heard that his words had arrived. */
interface RecalledBase {
  base: NuvrelNote;
  /** What the current text has of it. */
  kept: TextRun[];
  /** The words that the known base lacks. */
  written: { start: number; end: number }[];
}

function recallWords({ base, current }: NoteVersions, own: WrittenText): RecalledBase | undefined {
  if (own.length === 0) return undefined;
  let text = "";
  const attachments: Attachment[] = [];
  const kept: TextRun[] = [];
  const written: RecalledBase["written"] = [];
  const add = (note: NuvrelNote, start: number, end: number) => {
    for (const { textOffset, ...attachment } of note.attachments)
      if (textOffset !== undefined && start <= textOffset && textOffset < end)
        attachments.push({ ...attachment, textOffset: textOffset - start + text.length });
    text += note.text.slice(start, end);
  };
  let [reached, reachedNow] = [0, 0];
  const last: TextChange = {
    start: base.text.length,
    end: base.text.length,
    nextStart: current.text.length,
    nextEnd: current.text.length,
  };
  for (const { start, end, nextStart, nextEnd } of [...findTextChanges(base, current), last]) {
    addRun(kept, { from: text.length, to: reachedNow, length: start - reached });
    add(base, reached, end);
    for (const word of own) {
      const [from, to] = [Math.max(word.start, nextStart), Math.min(word.end, nextEnd)];
      if (from >= to) continue;
      addRun(kept, { from: text.length, to: from, length: to - from });
      written.push({ start: text.length, end: text.length + to - from });
      add(current, from, to);
    }
    [reached, reachedNow] = [end, nextEnd];
  }
  attachments.push(...base.attachments.filter(({ textOffset }) => textOffset === undefined));
  // How those words were formatted isn't known: what either side has counts.
  const { richText: _, ...rest } = base;
  return written.length > 0 ? { base: { ...rest, text, attachments }, kept, written } : undefined;
}

/** Whoever writes on may have deleted some of them, but who wrote something else has many letters in common by chance. */
function isRepeated({ base, written }: RecalledBase, incoming: NuvrelNote): boolean {
  const changes = findTextChanges(base, incoming);
  const countShared = (word: { start: number; end: number }) =>
    changes.reduce(
      (sum, { start, end }) => sum + Math.max(0, Math.min(end, word.end) - Math.max(start, word.start)),
      0,
    );
  const lost = written.reduce((sum, word) => sum + countShared(word), 0);
  const count = written.reduce((sum, { start, end }) => sum + end - start, 0);
  return lost * 4 <= count;
}
