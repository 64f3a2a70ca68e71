import {
  caretAt,
  conflictPinSource,
  conflictSourceKey,
  createComparingBudget,
  createNoteFinder,
  findChangesBetween,
  findCommonLetters,
  findTextChanges,
  findTypedWords,
  findWritten,
  holdsRuns,
  joinDrawings,
  joinLetterRuns,
  joinLetters,
  joinNoteTexts,
  joinPieces,
  type Letters,
  type LiveDocument,
  type NoteJoins,
  type NuvrelNote,
  readTexts,
  type TextChange,
  type TextSelection,
  type Writers,
  writeLetters,
} from "@vantorel/protocol";
import type { StartedSubmission } from "./findBase.js";
import { findBaseLetters, type Submission } from "./submissions.js";
import {
  beginLetters,
  countAuthors,
  findLastName,
  findName,
  findPresentLetters,
  hasLength,
  hasSameText,
  isNameOf,
  isNobodys,
  type KnownLetters,
  nameAuthor,
  nameWhole,
} from "./textHistory.js";

/** What became of the texts of one submission. */
export interface SettledSubmission {
  /** Of the room's. */
  texts: KnownLetters;
  submission: Submission;
}

/** Where the client has said that its user writes. */
export interface WritingPlace {
  activeNoteId?: string;
  selection?: TextSelection;
  /** What was selected there just before. */
  selected?: TextSelection | undefined;
}

/** Whether a text has letters of which nobody knows who typed them: the other one may have the same by other names. */
const mayRepeat = ({ runs }: Letters, { seen }: Letters): boolean =>
  [...runs].some(({ author }) => isNobodys(author) && !seen.has(author));

/** Whether a text of that note had to give way to another one: a conflict pin has it. */
const hasLost = ({ pins }: LiveDocument, { id, text }: NuvrelNote): boolean =>
  pins.some((pin) => pin.text === text && conflictPinSource(pin.id) === conflictSourceKey(id));

/** The letters of one note after the submission. */
interface SettledLetters {
  /** Absent where the room has the text that it had, or one that wasn't joined by letters. */
  ofRoom?: Letters;
  /** Null where nobody knows them: it may send those again. Undefined where all others are of the same version. */
  ofClient: Letters | null | undefined;
}

/** Joins the notes in which the client and others wrote since the base, and names the letters that are new. */
export class JoinedTexts implements NoteJoins {
  /** What is known of the notes in which both have written. */
  readonly #known = new Map<string, SettledLetters>();
  readonly #budget = createComparingBudget();
  /** What lost against another version and has no place on a full board. */
  readonly homeless: NuvrelNote[] = [];
  readonly lostIds = new Set<string>();

  constructor(
    readonly start: StartedSubmission,
    /** Who has written what is new. */
    readonly author: string,
    readonly place?: WritingPlace,
  ) {
    this.savedId = start.savedId;
  }

  readonly savedId: string | undefined;
  readonly joinDrawings = joinDrawings;
  get deletedPinIds(): ReadonlySet<string> {
    return this.start.deletedPinIds;
  }
  readonly keepElsewhere = (note: NuvrelNote): void => void this.homeless.push(note);
  /** The same for a note that the room goes on without, or as it was. */
  readonly leaveOut = (note: NuvrelNote): void => {
    this.#known.delete(note.id);
    this.keepElsewhere(note);
  };

  readonly joinTexts: NoteJoins["joinTexts"] = (notes) => {
    const { base, current, incoming } = notes;
    const present = findPresentLetters(this.start.textHistory, current);
    const letters = this.#findBase(base, current, present);
    if (!letters) {
      // What the relay has forgotten, the client may send again.
      this.#known.set(base.id, { ofClient: null });
      if (base.id === this.savedId) return null;
      return joinNoteTexts(notes, { mayRepeat: true, budget: this.#budget })?.bundle ?? null;
    }
    const writers = this.#findWriters(letters, base, incoming);
    const changes = findTypedWords(base, incoming, writers, this.#budget);
    const repeated = this.#findRepeated(notes, changes, letters, present);
    const written = repeated ?? this.#write(base.id, letters, changes, present);
    const ofClient = { ...written, ground: present.ground };
    const sides = repeated ? { ...notes, base: incoming } : notes;
    // Another text may have taken the place of the one that the client had: the timer has cleared that, or its group shows another.
    const isReplaced = letters.ground !== present.ground;
    const isOther = isReplaced && (mayRepeat(letters, present) || mayRepeat(present, letters));
    if (isOther && hasLost(this.start.current, base)) this.lostIds.add(base.id);
    const joined = isOther
      ? null
      : joinPieces(sides, joinLetters(readTexts(sides), present, written, repeated ?? letters));
    this.#known.set(
      base.id,
      joined
        ? { ofRoom: joinLetterRuns(joined.kept, present, ofClient), ofClient }
        : // Whichever of the two texts the room goes on with, nobody has deleted the other one.
          { ofClient: { ...ofClient, ground: this.#nameUnknown(base.id) } },
    );
    return joined?.bundle ?? null;
  };

  /** The letters that the client began with. Undefined where nobody knows them. */
  #findBase(base: NuvrelNote, current: NuvrelNote, present: Letters): Letters | undefined {
    const { baseLetters, textHistory, clientRenames } = this.start;
    const letters =
      base.text === ""
        ? beginLetters(present.ground, base)
        : findBaseLetters(baseLetters, textHistory, base, present);
    if (!letters) return undefined;
    const isSound = () => holdsRuns(findCommonLetters(letters, present), base.text, current.text);
    if (hasLength(letters, base.text) && isSound()) return letters;
    // A note with another id is another one, as after the timer: whoever writes on in it has all of it back.
    if (letters.ground !== present.ground || [...clientRenames.values()].includes(base.id)) return undefined;
    // A power cut took that version, and what the room lacks of it is gone.
    const changes = findTextChanges(current, base, undefined, this.#budget);
    return writeLetters(present, changes, this.#nameUnknown(base.id));
  }

  /**
   * The letters of the client's text, where all that is new in it are those that it typed next the last time, and the room still has
   * them: a window whose disk was behind the relay's when both were killed sends them again.
   */
  #findRepeated(
    { current, incoming }: Parameters<NoteJoins["joinTexts"]>[0],
    changes: readonly TextChange[],
    letters: Letters,
    present: Letters,
  ): Letters | undefined {
    const name = findLastName(present, this.author);
    if (name === undefined) return undefined;
    const typed = changes.filter(({ nextStart, nextEnd }) => nextStart < nextEnd);
    const hasTypedMore = (present.seen.get(name) ?? -1) > (letters.seen.get(name) ?? -1);
    if (this.start.isContinued || typed.length === 0 || !hasTypedMore) return undefined;
    const repeated = writeLetters(letters, changes, name);
    const common = findCommonLetters(repeated, present);
    const others = findChangesBetween(common, incoming.text.length, current.text.length);
    const isKnown = typed.every(({ nextStart, nextEnd }) =>
      others.every(({ start, end }) => start === end || end <= nextStart || nextEnd <= start),
    );
    return isKnown && holdsRuns(common, incoming.text, current.text) ? repeated : undefined;
  }

  get #version(): number {
    return this.start.current.version + 1;
  }

  /** Where the client has written before, and where its caret was for what it has written now. */
  #findWriters(letters: Letters, before: NuvrelNote, after: NuvrelNote): Writers {
    const { selection, selected } = this.place?.activeNoteId === after.id ? this.place : {};
    const length = after.text.length - before.text.length;
    const carets = selection && length > 0 ? [caretAt(selection.end - length)] : [];
    return {
      findWritten: (start, end) => [
        ...findWritten(letters, (name) => isNameOf(this.author, name), start, end),
        ...carets,
      ],
      isOfOne: (start, end) => countAuthors(letters.runs.cut(start, end)) === 1,
      selected,
    };
  }

  /** A text after the client's changes. Its new letters have numbers that neither it nor the room's text has had. */
  #write(noteId: string, letters: Letters, changes: readonly TextChange[], present: Letters): Letters {
    const name = findName(this.start.textHistory, present, this.author, noteId, this.#version);
    const last = Math.max(letters.seen.get(name) ?? -1, present.seen.get(name) ?? -1);
    return writeLetters(letters, changes, name, last + 1);
  }

  /** The name of letters whose author nobody knows. */
  #nameUnknown(noteId: string): string {
    return nameAuthor(this.#version, this.author.slice(this.author.indexOf(" ")), noteId);
  }

  /** `next` is what the room gets. */
  settle(next: LiveDocument): SettledSubmission {
    const { current, incoming, base, baseLetters, renames, clientRenames } = this.start;
    const [findInBase, findBefore, findAfter] = [base, current, next].map(createNoteFinder);
    const roomLetters = new Map<string, Letters>();
    const letters = new Map<string, Letters | null>();
    for (const [place, note] of [incoming.live, ...incoming.pins].entries()) {
      const { id } = note;
      const known = findInBase!(id, place);
      if (note === known && !baseLetters.letters.has(id)) continue;
      const after = findAfter!(id, place);
      const { ofRoom, ofClient } = this.#settleNote(note, known, findBefore!(id, place), after);
      if (ofRoom) roomLetters.set(id, ofRoom);
      if (ofClient !== undefined) letters.set(id, ofClient);
    }
    const texts = { letters: roomLetters, renames };
    const { originVersion } = baseLetters;
    return { texts, submission: { document: incoming, letters, originVersion, renames: clientRenames } };
  }

  #settleNote(
    submitted: NuvrelNote,
    base: NuvrelNote | undefined,
    before: NuvrelNote | undefined,
    after: NuvrelNote | undefined,
  ): SettledLetters {
    const joined = this.#known.get(submitted.id);
    if (joined?.ofRoom) return joined;
    const known = this.start.baseLetters.letters.get(submitted.id);
    const isBack = !before && after;
    const isUntouched = base && hasSameText(base, submitted) && !isBack;
    if (isUntouched && known !== null) return { ofClient: known };
    if (!after) return { ofClient: null };
    const own = joined?.ofClient;
    if (hasSameText(submitted, after)) {
      const taken = own ?? this.#nameLetters(base, before, after, own === null);
      return { ofRoom: taken, ofClient: taken };
    }
    if (isUntouched) return { ofClient: null };
    // The room has another text, and what the client goes on to write belongs to its own.
    const ofClient = own === undefined ? beginLetters(this.#nameUnknown(submitted.id), submitted) : own;
    return { ofRoom: this.#nameLetters(base, before, after), ofClient };
  }

  /** Those of a note that the room hasn't any more, and that the client goes on with. Undefined where nobody knows them. */
  #bringBack(base: NuvrelNote, after: NuvrelNote): Letters | undefined {
    const { baseLetters, textHistory } = this.start;
    const letters = findBaseLetters(baseLetters, textHistory, base, undefined);
    if (!letters || !hasLength(letters, base.text)) return undefined;
    const writers = this.#findWriters(letters, base, after);
    const changes = findTypedWords(base, after, writers, this.#budget);
    // Others may have letters that were written there since, by the names that are in use.
    return writeLetters(letters, changes, nameAuthor(this.#version, this.author, after.id));
  }

  /**
   * Those of the room's next text, where nothing is known but that the client has made it; `isOfNobody` where what it made that from
   * isn't known either, so that others may have the same letters by other names.
   */
  #nameLetters(
    base: NuvrelNote | undefined,
    before: NuvrelNote | undefined,
    after: NuvrelNote,
    isOfNobody = false,
  ): Letters {
    if (!before) return (base && this.#bringBack(base, after)) ?? beginLetters(nameWhole(after), after);
    const present = findPresentLetters(this.start.textHistory, before);
    const writers = this.#findWriters(present, before, after);
    const changes = findTypedWords(before, after, writers, this.#budget);
    return isOfNobody
      ? writeLetters(present, changes, this.#nameUnknown(after.id))
      : this.#write(after.id, present, changes, present);
  }
}
