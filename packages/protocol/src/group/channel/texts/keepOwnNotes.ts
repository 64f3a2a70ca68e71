import type { AutoDeletedNote } from "../../../document/types.js";
import { addsContent } from "../../../merge/droppedContent.js";
import { hasNuvrelNoteContent } from "../../../note/note.js";
import type { NuvrelNote } from "../../../note/types.js";
import { findNewNoteId } from "../../../room/newNoteIds.js";
import { findAllCommonLetters } from "../../../texts/letters.js";
import { alignReplicaAliases } from "../../document/aliases.js";
import { noteVariants, readView } from "../../document/materialize.js";
import { isEmptyText } from "../../document/notes.js";
import { entryOf } from "../../document/registers.js";
import { idSet } from "../../document/tombstones.js";
import type { GroupDocumentReplicaState, ReplicatedNote } from "../../records.js";
import type { ContinuedNote, DocumentWriter } from "./documentWriter.js";
import { joinContent } from "./joinVersions.js";
import { goOnWith, haveSameLetters, takeLetters } from "./keepNotes.js";
import { type LetteredText, readVersion } from "./letteredText.js";

/**
 * Somebody comes back who was removed from the group. He brings what he has written; but what he has deleted meanwhile was his own copy,
 * so the others keep all that they have: `former` is their document. Where he has taken something out of a note, his text is a pin
 * beside it.
 */
export function keepOwnNotes(writer: DocumentWriter, former: GroupDocumentReplicaState): void {
  // He may have brought other ids along for the same notes.
  const own = alignReplicaAliases([former, writer.document])[0]!;
  const { document, history } = readView(own);
  const { live, pins } = document;
  const gone: ContinuedNote[] = [];
  for (const note of [live, ...pins]) {
    const known = entryOf(own.notes, note.id);
    const present = entryOf(writer.document.notes, note.id);
    if (!known || known === present || !hasNuvrelNoteContent(note)) continue;
    if (present && holdsAll(present, known, note)) continue;
    const { joined } = joinContent(known);
    if (!present && note !== live) {
      gone.push({ former: note, id: findNextId(writer, note.id), text: takeLetters(joined) });
      continue;
    }
    const { live: current } = readView(writer.document).document;
    const staysLive = note === live && (current.id === live.id || !hasNuvrelNoteContent(current));
    if (present && (!staysLive || haveSameLetters(joined, present))) {
      writer.putBack(note, findAdded(present, known));
      continue;
    }
    // Both may be writing in the live note at this moment: either text is found by its letters then.
    const written = present && noteVariants(note.id, present).at(-1)!;
    if (written && hasNuvrelNoteContent(written))
      goOnWith(writer, written, joinContent(present).joined, findNextId(writer, note.id));
    else writer.dropNote(note.id);
    const id = staysLive ? readView(writer.document).document.live.id : findNextId(writer, note.id);
    if (!goOnWith(writer, note, joined, id)) goOnWith(writer, note, joined, findNextId(writer, note.id));
  }
  writer.continueNotes(gone);
  keepOwnHistory(writer, history);
}

/** His own deletions may have pushed out all that was in there. What he has restored is on the board. */
function keepOwnHistory(writer: DocumentWriter, history: readonly AutoDeletedNote[]): void {
  const { live, pins } = readView(writer.document).document;
  const isLost = ({ id, note }: AutoDeletedNote) =>
    !Object.hasOwn(writer.document.history, id) &&
    addsContent(
      note,
      [live, ...pins].filter(({ createdAt }) => createdAt === note.createdAt),
    );
  const lost = history.filter(isLost).map(({ note }) => note);
  writer.addHistory(...lost.reverse());
}

/** Whether a note still has all that was in it. Blanks are nothing to keep a copy for. */
function holdsAll(present: ReplicatedNote, known: ReplicatedNote, note: NuvrelNote): boolean {
  if (addsContent({ ...note, text: "" }, noteVariants(note.id, present))) return false;
  const [{ joined: before }, { joined: after }] = [joinContent(known), joinContent(present)];
  let [rest, at] = ["", 0];
  for (const { from, length } of findAllCommonLetters(before.letters, after.letters)) {
    rest += before.value.text.slice(at, from);
    at = from + length;
  }
  return (rest + before.value.text.slice(at)).trim() === "";
}

/** The texts that he has written in a note. */
const findAdded = ({ content, origin }: ReplicatedNote, known: ReplicatedNote): LetteredText[] =>
  content
    .filter(
      ({ actor, counter, value }) =>
        !isEmptyText(value) &&
        !known.content.some((version) => version.actor === actor && version.counter === counter),
    )
    .map((version) => readVersion(version, origin));

function findNextId({ document: { deletedPinIds, notes } }: DocumentWriter, id: string): string {
  const deleted = idSet(deletedPinIds);
  return findNewNoteId(id, (other) => !deleted.has(other) && !Object.hasOwn(notes, other));
}
