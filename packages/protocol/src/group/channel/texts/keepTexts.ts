import { findNote } from "../../../document/findNote.js";
import type { LiveDocument } from "../../../document/types.js";
import { findTypedWords } from "../../../editing/threeWayNote/findTextChanges.js";
import { addsContent } from "../../../merge/droppedContent.js";
import {
  actorOf,
  hasSeenLetters,
  isOfSameNote,
  type Letters,
  MAX_LETTERS,
  writeLetters,
} from "../../../texts/letters.js";
import { deepEqualSameKeys } from "../../../values/equality.js";
import { noteOrigin } from "../../document/identities.js";
import { findShownText } from "../../document/materialize.js";
import { noteContent } from "../../document/notes.js";
import { entryOf } from "../../document/registers.js";
import type { GroupDocumentReplicaState, ReplicatedNote, TextVersion } from "../../records.js";
import type { DocumentWriter, JoinedContent } from "./documentWriter.js";
import { followFormatted } from "./formatting.js";
import { joinAll, joinContent } from "./joinVersions.js";
import { findOthers, keepPin, keepUnseenNotes } from "./keepNotes.js";
import { EMPTY_TEXT, type LetteredText, readVersion } from "./letteredText.js";

type State = GroupDocumentReplicaState;

export interface LocalEdit {
  readonly actor: string;
  /** The document that the author saw, and what he made of it. */
  readonly before: LiveDocument;
  readonly after: LiveDocument;
  /** The shared document at that time. */
  readonly observed: State;
  /** The letters of what he made of it, by note id, where they are known. */
  readonly letters?: ReadonlyMap<string, Letters> | undefined;
}

/** Keeps each text that an edit of this computer would replace or delete unread. `known` is the document before it was written. */
export function keepUnreadTexts(writer: DocumentWriter, known: State, edit: LocalEdit): void {
  const { actor, after, before, observed } = edit;
  const written = writer.document;
  const counter = entryOf(written.clock, actor);
  for (const { id, note } of findOthers(written.notes, known.notes)) {
    const own = note.content.find((version) => version.actor === actor && version.counter === counter);
    if (!own || own.letters) continue;
    const { joined, apart } = joinOwnText(edit, known, id, note, own);
    writer.writeText(id, joined, apart);
  }
  // What somebody wrote in a note that another has deleted meanwhile. He may have begun it himself: the next live note has the same id
  // on every computer.
  for (const note of [after.live, ...after.pins]) {
    if (findSameNote(written, note.id)) continue;
    const former = findNote(before, note.id);
    if (!addsContent(note, former ? [former] : [])) continue;
    const origin = findSameNote(observed, note.id)?.origin ?? noteOrigin(observed.groupId, note.id);
    const own = { actor, counter: 0, value: noteContent(note) };
    const { joined } = joinOwnText(edit, written, note.id, { origin, content: [own] }, own);
    keepPin(writer, note, joined);
  }
  // And the other way round: what others wrote in a note that he deletes without having seen it.
  keepUnseenNotes(writer, [known, observed]);
}

type WrittenText = Pick<ReplicatedNote, "origin" | "content">;

/** The author's own version of a note, with what others have written there meanwhile. */
function joinOwnText(edit: LocalEdit, known: State, id: string, note: WrittenText, own: TextVersion) {
  const { origin } = note;
  const read = (version: TextVersion) => readVersion(version, origin);
  const earlier = entryOf(known.notes, id)?.content ?? [];
  // Nothing of a note that others began meanwhile, though he has begun it too.
  const observed = findSameNote(edit.observed, id, origin)?.content;
  const shared = [...(observed ?? []), ...earlier].map(read);
  const ownId = findOwnId(edit, known.groupId, id, note);
  const shown = findNote(edit.before, ownId);
  const before =
    shared.find(({ value }) => shown && deepEqualSameKeys(value, noteContent(shown))) ??
    (observed ? read(findShownText(observed)) : EMPTY_TEXT);
  const told = edit.letters?.get(ownId);
  const letters = (told && goOn(before, told, own)) ?? writeOwnLetters(before, read(own), own.actor, shared);
  const typed = { value: own.value, letters };
  // Several computers may have written what he began with: it is nothing that others have done since.
  const isKnown = (text: LetteredText) =>
    deepEqualSameKeys(text.value, before.value) && hasSeenLetters(letters, text.letters);
  const versions = new Set([...earlier, ...note.content]);
  versions.delete(own);
  return joinAll(
    { ...typed, formatted: followFormatted(before, typed, own) },
    Array.from(versions, read).filter((text) => !isKnown(text)),
  );
}

/** The author's own id of a note: where groups have become one, he may still have it under another one. */
function findOwnId({ after }: LocalEdit, groupId: string, id: string, { origin }: WrittenText): string {
  if (findNote(after, id)) return id;
  return [after.live, ...after.pins].find((own) => noteOrigin(groupId, own.id) === origin)?.id ?? id;
}

/** The note in another state. The group may have been merged in between, and its notes have other ids. */
const findSameNote = (
  { groupId, notes }: State,
  id: string,
  origin = noteOrigin(groupId, id),
): ReplicatedNote | undefined =>
  entryOf(notes, id) ?? Object.values(notes).find((note) => note.origin === origin);

/** The letters that are told of an edit, as those of the text that it began with. Nothing when they don't know that one. */
function goOn({ letters }: LetteredText, told: Letters, own: TextVersion): Letters | undefined {
  const isKnown = hasSeenLetters(told, letters) && told.runs.length === own.value.text.length;
  return isKnown ? { ...told, ground: letters.ground } : undefined;
}

/**
 * The letters of an edit. A note that wasn't there before began empty, so whoever else begins it at the same time has
 * the same ground.
 */
function writeOwnLetters(
  { value, letters }: LetteredText,
  own: LetteredText,
  actor: string,
  known: readonly LetteredText[],
): Letters {
  const changes = findTypedWords(value, own.value);
  const { seen, ground } = letters;
  // Whoever has seen the last one of a name has seen them all: so where this text lacks some that he typed in another version
  // of it, or in the note from which it has come, he goes on under a new name.
  const canGoOn = ([name, last]: [string, number]) =>
    name !== ground &&
    actorOf(name) === actor &&
    isOfSameNote(name, own.letters.ground) &&
    last < MAX_LETTERS &&
    known.every((other) => (other.letters.seen.get(name) ?? -1) <= last);
  const [name] = [...seen].find(canGoOn) ?? [own.letters.ground];
  return writeLetters(letters, changes, name);
}

/**
 * Makes one text of what several have written in a note at once, so that none waits unseen behind the one that is shown.
 * Every computer comes to the same, and writes it. Returns those texts by note id.
 */
export function joinWrittenTexts(writer: DocumentWriter): ReadonlyMap<string, JoinedContent> {
  const { notes } = writer.document;
  const texts = new Map<string, JoinedContent>();
  for (const id of Object.keys(notes)) {
    const { content } = notes[id]!;
    // Of thousands of notes, hardly any was written by several at once.
    if (content.length === 1) continue;
    const text = joinContent(notes[id]!);
    // Others may have written that already.
    if (content.some(({ value }) => !deepEqualSameKeys(value, text.joined.value))) texts.set(id, text);
  }
  writer.writeTexts(texts);
  return texts;
}
