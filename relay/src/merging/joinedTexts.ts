import {
  addWritten,
  createNoteFinder,
  findRunsBetween,
  findTextChanges,
  type JoinedNoteText,
  joinDrawings,
  joinNoteTexts,
  type LiveDocument,
  type NoteJoins,
  type NuvrelNote,
  type TextRun,
  type WrittenText,
} from "@vantorel/protocol";
import type { StartedSubmission } from "./findBase.js";
import type { Submission } from "./submissions.js";
import { findKeptNow, hasSameText, type TextHistory, type TextOrigin } from "./textHistory.js";

/** What became of the texts of one submission. */
export interface SettledTexts {
  /** What is left of the room's texts, by note id. */
  keptTexts: ReadonlyMap<string, readonly TextRun[]>;
  submission: Submission;
}

/** Joins the notes in which the client and others wrote since the base, and follows each letter into the room. */
export class JoinedTexts implements NoteJoins {
  readonly #joined = new Map<string, JoinedNoteText>();
  /** What lost against another version and has no place on a full board. */
  readonly homeless: NuvrelNote[] = [];

  constructor(
    readonly start: StartedSubmission,
    readonly history: TextHistory,
  ) {}

  readonly joinDrawings = joinDrawings;
  get deletedPinIds(): ReadonlySet<string> {
    return this.start.deletedPinIds;
  }
  readonly keepElsewhere = (note: NuvrelNote): void => void this.homeless.push(note);

  readonly joinTexts: NoteJoins["joinTexts"] = (notes) => {
    const { start, history } = this;
    const { base, current } = notes;
    const origin = start.baseTexts.originOf(base.id);
    const kept = origin && findKeptNow(history, base, origin, current);
    // What the relay has forgotten, as after a power failure, the client may send again.
    if (!kept) return joinNoteTexts(notes, { mayRepeat: true })?.bundle ?? null;
    const joined = joinNoteTexts(notes, { kept, written: start.baseTexts.writtenOf(base) });
    if (joined) this.#joined.set(base.id, joined);
    return joined?.bundle ?? null;
  };

  /** `next` is what the room gets. */
  settle(next: LiveDocument): SettledTexts {
    const { current, submitted, base, baseTexts, renames } = this.start;
    const { originVersion = next.version, originOf, writtenOf, toldNoteIds } = baseTexts;
    const [findKnown, findBefore, findAfter] = [base, current, next].map(createNoteFinder);
    const keptTexts = new Map<string, readonly TextRun[]>();
    const origins = new Map<string, TextOrigin>();
    const written = new Map<string, WrittenText>();
    for (const [place, note] of [submitted.live, ...submitted.pins].entries()) {
      const { id } = note;
      const baseNote = findKnown!(id, place);
      if (note === baseNote && !toldNoteIds.has(id)) continue;
      const [previous, settled] = [findBefore!(id, place), findAfter!(id, place)];
      if (!settled) continue;
      const joined = this.#joined.get(id);
      const earlier = baseNote ? writtenOf(baseNote) : [];
      const origin = originOf(id);
      if (joined) {
        keptTexts.set(id, joined.kept.current);
        origins.set(id, { version: next.version, kept: joined.kept.incoming });
        written.set(id, joined.written);
      } else if (baseNote && origin && hasSameText(baseNote, note)) {
        if (origin.version !== originVersion || origin.kept) origins.set(id, origin);
        if (earlier.length > 0) written.set(id, earlier);
      } else {
        const changes = previous ? findTextChanges(previous, settled, earlier) : [];
        if (previous) keptTexts.set(id, findRunsBetween(changes, previous.text.length));
        const isWhole = hasSameText(note, settled);
        const kept = isWhole ? undefined : findRunsBetween(findTextChanges(note, settled), note.text.length);
        origins.set(id, { version: next.version, kept });
        if (isWhole && previous) written.set(id, addWritten(earlier, changes, previous.text.length));
      }
    }
    return { keptTexts, submission: { document: submitted, origins, originVersion, written, renames } };
  }
}
