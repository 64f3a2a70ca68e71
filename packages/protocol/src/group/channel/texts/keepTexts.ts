import type { LiveDocument } from "../../../document/types.js";
import { findTextChanges } from "../../../editing/threeWayNote/findTextChanges.js";
import { addsContent } from "../../../merge/droppedContent.js";
import type { NuvrelNote } from "../../../note/types.js";
import { deepEqualSameKeys } from "../../../values/equality.js";
import { noteVariants } from "../../document/materialize.js";
import { noteContent } from "../../document/notes.js";
import { type CausalClock, entryOf, hasSeen } from "../../document/registers.js";
import type { GroupDocumentReplicaState, ReplicatedNote } from "../../records.js";
import { DocumentWriter } from "./documentWriter.js";
import { isEmptyText, joinVersions, type LetteredText } from "./joinVersions.js";
import { type Letters, readLetters, type TextVersion, writeLetters } from "./letters.js";

type State = GroupDocumentReplicaState;

const readVersion = (version: TextVersion): LetteredText => ({
  value: version.value,
  letters: readLetters(version),
});

/** The version that everybody sees. */
function findShown(content: readonly TextVersion[]): TextVersion {
  const distinct = content.filter(
    ({ value }, index) => content.findIndex((other) => deepEqualSameKeys(other.value, value)) === index,
  );
  return distinct.findLast(({ value }) => !isEmptyText(value)) ?? distinct.at(-1)!;
}

/** A text with those of the others in it, and the versions that can't be joined. */
function joinAll(
  first: LetteredText,
  others: readonly TextVersion[],
): { joined: LetteredText; apart: TextVersion[] } {
  let joined = first;
  const apart: TextVersion[] = [];
  for (const version of others) {
    const next = joinVersions(joined, readVersion(version));
    if (next) joined = next;
    else apart.push(version);
  }
  return { joined, apart };
}

export interface LocalEdit {
  readonly actor: string;
  /** The document that the author saw, and what he made of it. */
  readonly before?: LiveDocument;
  readonly after?: LiveDocument;
  /** The shared document at that time. */
  readonly observed: State;
}

/**
 * The document after an edit of this computer, with each text that the edit would replace unread. `known` is the
 * document before it was written, `written` the one after.
 */
export function keepUnreadTexts(known: State, written: State, edit: LocalEdit): State {
  const { actor } = edit;
  const writer = new DocumentWriter(written, actor, known);
  const counter = entryOf(written.clock, actor);
  for (const [id, note] of Object.entries(written.notes)) {
    const earlier = entryOf(known.notes, id)?.content ?? [];
    if (note.content === earlier) continue;
    const own = note.content.find((version) => version.actor === actor && version.counter === counter);
    if (!own || own.letters) continue;
    const observed = entryOf(edit.observed.notes, id)?.content ?? [];
    const parent = findParent([...earlier, ...observed], findNote(edit.before, id));
    const letters = parent ? continueLetters(parent, own, [...earlier, ...observed]) : beginLetters(own);
    const others = [...earlier, ...note.content.filter((version) => !earlier.includes(version))].filter(
      (version) => version !== own && version !== parent,
    );
    const { joined, apart } = joinAll({ value: own.value, letters }, others);
    writer.writeText(
      id,
      joined,
      apart.filter((version) => !writer.addConflictPin(id, version)),
    );
  }
  // What somebody wrote in a note that another has deleted meanwhile.
  for (const note of edit.after ? [edit.after.live, ...edit.after.pins] : []) {
    if (Object.hasOwn(written.notes, note.id) || Object.hasOwn(known.notes, note.id)) continue;
    const before = findNote(edit.before, note.id);
    if (before && addsContent(note, [before])) writer.addHistory(note);
  }
  return writer.finish();
}

const findNote = (document: LiveDocument | undefined, id: string): NuvrelNote | undefined =>
  document && [document.live, ...document.pins].find((note) => note.id === id);

/** The version that an edit began with. */
function findParent(
  versions: readonly TextVersion[],
  before: NuvrelNote | undefined,
): TextVersion | undefined {
  const same = before && versions.find(({ value }) => deepEqualSameKeys(value, noteContent(before)));
  return (
    same ??
    (before && versions.find(({ value }) => value.text === before.text)) ??
    (versions.length > 0 ? findShown(versions) : undefined)
  );
}

function continueLetters(
  parent: TextVersion,
  { actor, value }: TextVersion,
  all: readonly TextVersion[],
): Letters {
  const letters = readLetters(parent);
  const last = all
    .map(readLetters)
    .filter(({ ground }) => ground === letters.ground)
    .reduce((highest, { seen }) => Math.max(highest, seen.get(actor) ?? -1), -1);
  const place = ({ text, attachments }: TextVersion["value"]) => ({ text, attachments: [...attachments] });
  return writeLetters(letters, findTextChanges(place(parent.value), place(value)), actor, last);
}

/** A note that wasn't there before began empty. So whoever else begins it at the same time has the same ground. */
const beginLetters = ({ actor, value }: TextVersion): Letters =>
  writeLetters(
    { ground: "", runs: [], seen: new Map([["", -1]]) },
    [{ start: 0, end: 0, nextStart: 0, nextEnd: value.text.length }],
    actor,
    -1,
  );

/**
 * The document with each text that is hidden behind another one joined into that. While its author is there, that is up
 * to him: else all computers would write the same.
 */
export function joinHiddenTexts(writer: DocumentWriter, isUpToUs: (actor: string) => boolean): void {
  for (const [id, { content }] of Object.entries(writer.document.notes)) {
    if (content.length === 1) continue;
    const shown = findShown(content);
    const hidden = content.filter((version) => version !== shown);
    if (!hidden.some(({ actor, value }) => isUpToUs(actor) && !isEmptyText(value))) continue;
    const { joined, apart } = joinAll(readVersion(shown), hidden);
    const placed = apart.filter((version) => writer.addConflictPin(id, version));
    if (!deepEqualSameKeys(joined.value, shown.value))
      writer.writeText(
        id,
        joined,
        apart.filter((version) => !placed.includes(version)),
      );
    else if (placed.length > 0) writer.dropVersions(id, placed);
  }
}

/** Keeps what was written in notes that one side has deleted without having seen it. */
export function keepUnseenNotes(writer: DocumentWriter, sides: readonly [State, State]): void {
  const { notes } = writer.document;
  const lost = sides.flatMap((side, index) =>
    Object.entries(side.notes)
      .filter(([id, note]) => !Object.hasOwn(notes, id) && hasUnseen(note, sides[1 - index]!.clock))
      .map(([id, note]) => ({ id, note })),
  );
  if (lost.length === 0) return;
  const origins = new Set(Object.values(notes).map(({ origin }) => origin));
  for (const { id, note } of lost) {
    // It has another id in this group.
    if (origins.has(note.origin)) continue;
    const shown = findShown(note.content);
    const { joined, apart } = joinAll(
      readVersion(shown),
      note.content.filter((version) => version !== shown),
    );
    for (const { value } of [joined, ...apart]) {
      const { text, attachments, richText } = value;
      const { richText: _, ...rest } = noteVariants(id, note).at(-1)!;
      writer.addHistory({ ...rest, text, attachments: [...attachments], ...(richText && { richText }) });
    }
  }
}

const hasUnseen = ({ content, drawings }: ReplicatedNote, clock: CausalClock): boolean =>
  content.some((version) => !isEmptyText(version.value) && !hasSeen(clock, version)) ||
  Object.values(drawings).some((register) =>
    register.some((version) => version.value !== null && !hasSeen(clock, version)),
  );
