import {
  composeRuns,
  createNoteFinder,
  findRunsBetween,
  findTextChanges,
  holdsRuns,
  type LiveDocument,
  type NuvrelNote,
  type TextRun,
} from "@vantorel/protocol";

/**
 * What became of the notes' texts from one version of a room's document to the next. The relay made those changes
 * itself, so it needn't find them out by comparing, which can't tell equal letters apart.
 */
export interface TextHistory {
  /** The version from which on every step is there. */
  since: number;
  /** Oldest first; only of notes whose text changed. */
  steps: readonly TextStep[];
}

export interface TextStep {
  /** The first version with the new text. */
  version: number;
  noteId: string;
  /** What the new text has of the one before it; null where nobody can tell. */
  kept: readonly TextRun[] | null;
  /** The id that the note had before. */
  formerId?: string;
}

/** What whoever changed the texts knows of that; the rest is found by comparing. */
export interface KnownTexts {
  /** What is left of them, by note id. */
  kept?: ReadonlyMap<string, readonly TextRun[]>;
  /** Of notes that got another id, the former one. */
  formerIds?: ReadonlyMap<string, string>;
}

/** How a text that a client has relates to the room's: it holds these runs of that version's text, or all of it. */
export interface TextOrigin {
  version: number;
  kept?: readonly TextRun[];
}

/** Far more than change while somebody is away for a moment. */
const MAX_STEPS = 400;

export const createTextHistory = (document: LiveDocument): TextHistory => ({
  since: document.version,
  steps: [],
});

/** Whether two notes have the same text with the same attachments in it. */
export const hasSameText = (left: NuvrelNote, right: NuvrelNote): boolean =>
  left === right ||
  (left.text === right.text &&
    left.attachments.length === right.attachments.length &&
    left.attachments.every(({ id, textOffset }, index) => {
      const other = right.attachments[index]!;
      return id === other.id && textOffset === other.textOffset;
    }));

/**
 * The history with the step to the next document. A note that was emptied otherwise, as by the timer, is no text from
 * which letters were deleted: whoever is writing in it has all of it back.
 */
export function followTexts(
  { since, steps }: TextHistory,
  before: LiveDocument,
  after: LiveDocument,
  { kept: known, formerIds }: KnownTexts = {},
): TextHistory {
  const findFormer = createNoteFinder(before);
  const { version } = after;
  const added: TextStep[] = [];
  for (const [place, note] of [after.live, ...after.pins].entries()) {
    const formerId = formerIds?.get(note.id);
    const previous = findFormer(formerId ?? note.id, place);
    const isSame = previous === note || (previous ? hasSameText(previous, note) : note.text === "");
    if (isSame && formerId === undefined) continue;
    const compared = () =>
      previous && note.text !== ""
        ? findRunsBetween(findTextChanges(previous, note), previous.text.length)
        : null;
    const kept = known?.get(note.id) ?? compared();
    added.push({
      version,
      noteId: note.id,
      kept,
      ...(formerId !== undefined && { formerId }),
    });
  }
  if (added.length === 0) return { since, steps };
  const all = [...steps, ...added];
  const dropped = all.slice(0, -MAX_STEPS).at(-1);
  return dropped ? { since: dropped.version, steps: all.slice(-MAX_STEPS) } : { since, steps: all };
}

/**
 * What the room's note still has of a text with that origin, up to the present or to an earlier version. Undefined where
 * that isn't known.
 */
export function findKept(
  { since, steps }: TextHistory,
  { id, text }: NuvrelNote,
  origin: TextOrigin,
  until = Number.POSITIVE_INFINITY,
): readonly TextRun[] | undefined {
  if (origin.version < since) return undefined;
  if (text === "") return [];
  let kept = origin.kept ?? [{ from: 0, to: 0, length: text.length }];
  // At most letters none is newer, and to look at each of 400 takes longer than all else here.
  const first = steps.findLastIndex(({ version }) => version <= origin.version) + 1;
  const later = steps.slice(first);
  const ids = new Set([id]);
  for (const { noteId, formerId } of later.toReversed())
    if (formerId !== undefined && ids.has(noteId)) ids.add(formerId);
  for (const step of later) {
    if (!ids.has(step.noteId) || step.version > until) continue;
    if (!step.kept) return undefined;
    kept = composeRuns(kept, step.kept);
  }
  return kept;
}

/**
 * As `findKept`, for the room's present text. Where the two don't fit, a power cut took that version: what the room lacks of it
 * is gone. But a note that was `renamed` is another one, as after the timer: whoever writes on in it has all of it back.
 */
export function findKeptNow(
  history: TextHistory,
  base: NuvrelNote,
  origin: TextOrigin,
  current: NuvrelNote,
  isRenamed: boolean,
): readonly TextRun[] | undefined {
  const kept = findKept(history, base, origin);
  if (!kept || holdsRuns(kept, base.text, current.text)) return kept;
  return isRenamed ? undefined : findRunsBetween(findTextChanges(base, current), base.text.length);
}
