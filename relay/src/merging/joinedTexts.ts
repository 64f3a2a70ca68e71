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
import type { MergingRoom, StartedSubmission } from "./findBase.js";
import type { Submission } from "./submissions.js";
import { findKeptNow, hasSameText, type KnownTexts, type TextOrigin } from "./textHistory.js";

/** What became of the texts of one submission. */
export interface SettledTexts {
  /** Of the room's. */
  texts: KnownTexts;
  submission: Submission;
}

/** One note, as the client and the room have it. */
interface NoteVersions {
  submitted: NuvrelNote;
  base: NuvrelNote | undefined;
  /** What the room had and what it gets. */
  before: NuvrelNote | undefined;
  after: NuvrelNote;
}

/** What became of the text of one note. */
interface FollowedText {
  /** What is left of the room's; undefined where nothing changed or there was none. */
  kept?: readonly TextRun[];
  /** How the client's relates to the room's. */
  origin: TextOrigin;
  /** What the client has written of it. */
  written: WrittenText;
}

/** Of a text that no version of the room is known to come from. */
const FORGOTTEN: TextOrigin = { version: -1 };

/** Joins the notes in which the client and others wrote since the base, and follows each letter into the room. */
export class JoinedTexts implements NoteJoins {
  readonly #joined = new Map<string, JoinedNoteText>();
  /** Notes of which the client may go on to send what it has sent before. */
  readonly #forgotten = new Set<string>();
  /** What lost against another version and has no place on a full board. */
  readonly homeless: NuvrelNote[] = [];

  constructor(
    readonly start: StartedSubmission,
    readonly room: Pick<MergingRoom, "textHistory">,
  ) {}

  readonly joinDrawings = joinDrawings;
  get deletedPinIds(): ReadonlySet<string> {
    return this.start.deletedPinIds;
  }
  readonly keepElsewhere = (note: NuvrelNote): void => void this.homeless.push(note);
  /** The same for a note that the room goes on without, or as it was. */
  readonly leaveOut = (note: NuvrelNote): void => {
    this.#joined.delete(note.id);
    this.keepElsewhere(note);
  };

  readonly joinTexts: NoteJoins["joinTexts"] = (notes) => {
    const { room, start } = this;
    const { base, current } = notes;
    const origin = start.baseTexts.originOf(base.id);
    const isRenamed = [...start.renames.values()].includes(base.id);
    const kept = origin && findKeptNow(room.textHistory, base, origin, current, isRenamed);
    if (!kept) {
      // What the relay has forgotten, the client may send again.
      this.#forgotten.add(base.id);
      return joinNoteTexts(notes, { mayRepeat: true })?.bundle ?? null;
    }
    const joined = joinNoteTexts(notes, { kept, written: start.baseTexts.writtenOf(base) });
    if (joined) this.#joined.set(base.id, joined);
    return joined?.bundle ?? null;
  };

  /** `next` is what the room gets. */
  settle(next: LiveDocument): SettledTexts {
    const { current, submitted, base, baseTexts, renames, formerIds } = this.start;
    const { originVersion = next.version, toldNoteIds } = baseTexts;
    const [findInBase, findBefore, findAfter] = [base, current, next].map(createNoteFinder);
    const keptTexts = new Map<string, readonly TextRun[]>();
    const origins = new Map<string, TextOrigin>();
    const written = new Map<string, WrittenText>();
    for (const [place, note] of [submitted.live, ...submitted.pins].entries()) {
      const { id } = note;
      const known = findInBase!(id, place);
      if (note === known && !toldNoteIds.has(id)) continue;
      const [before, after] = [findBefore!(id, place), findAfter!(id, place)];
      if (!after) continue;
      const text = this.#followText({ submitted: note, base: known, before, after }, next.version);
      if (text.kept) keptTexts.set(id, text.kept);
      if (text.origin.version !== originVersion || text.origin.kept) origins.set(id, text.origin);
      if (text.written.length > 0) written.set(id, text.written);
    }
    const texts = { kept: keptTexts, formerIds };
    return { texts, submission: { document: submitted, origins, originVersion, written, renames } };
  }

  #followText({ submitted, base, before, after }: NoteVersions, version: number): FollowedText {
    const joined = this.#joined.get(submitted.id);
    if (joined) {
      const { kept, written } = joined;
      return { kept: kept.current, origin: { version, kept: kept.incoming }, written };
    }
    const { originOf, writtenOf } = this.start.baseTexts;
    const origin = originOf(submitted.id);
    const earlier = base ? writtenOf(base) : [];
    if (base && origin && hasSameText(base, submitted)) return { origin, written: earlier };

    const changes = before && findTextChanges(before, after, earlier);
    const kept = changes && findRunsBetween(changes, before.text.length);
    if (hasSameText(submitted, after)) {
      const written = changes ? addWritten(earlier, changes, before.text.length) : [];
      return { kept, origin: { version }, written };
    }
    if (this.#forgotten.has(submitted.id)) return { kept, origin: FORGOTTEN, written: [] };
    const left = findRunsBetween(findTextChanges(submitted, after), submitted.text.length);
    return { kept, origin: { version, kept: left }, written: [] };
  }
}
