import type { AutoDeletedNote } from "../../../document/types.js";
import { addsContent } from "../../../merge/droppedContent.js";
import { hasNuvrelNoteContent } from "../../../note/note.js";
import type { NuvrelNote } from "../../../note/types.js";
import { findNewNoteId } from "../../../room/newNoteIds.js";
import { findAllCommonLetters } from "../../../texts/letters.js";
import { alignReplicaAliases } from "../../document/aliases.js";
import { noteVariants, readView } from "../../document/materialize.js";
import { isEmptyText } from "../../document/notes.js";
import { entryOf, isSameDot } from "../../document/registers.js";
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
  const isLost = (note: NuvrelNote) => {
    const [known, present] = [own, writer.document].map(({ notes }) => entryOf(notes, note.id));
    return (
      known !== undefined &&
      known !== present &&
      hasNuvrelNoteContent(note) &&
      !(present && holdsAll(present, known, note))
    );
  };
  if (isLost(live)) keepOwnLiveNote(writer, live, own.notes[live.id]!);
  // He may have deleted thousands.
  const gone: ContinuedNote[] = [];
  const changed = new Map<NuvrelNote, readonly LetteredText[]>();
  for (const pin of pins.filter(isLost)) {
    const known = own.notes[pin.id]!;
    const present = entryOf(writer.document.notes, pin.id);
    if (present) changed.set(pin, findAdded(present, known));
    else
      gone.push({
        former: pin,
        id: findNextId(writer, pin.id, own.notes),
        text: takeLetters(joinContent(known).joined),
      });
  }
  writer.putBack(changed);
  writer.continueNotes(gone);
  keepOwnHistory(writer, history);
}

function keepOwnLiveNote(writer: DocumentWriter, live: NuvrelNote, known: ReplicatedNote): void {
  const { id } = live;
  const { joined } = joinContent(known);
  const present = entryOf(writer.document.notes, id);
  const { live: current } = readView(writer.document).document;
  const staysLive = current.id === id || !hasNuvrelNoteContent(current);
  if (present && (!staysLive || haveSameLetters(joined, present))) {
    writer.putBack(new Map([[live, findAdded(present, known)]]));
    return;
  }
  // Both may be writing in it at this moment: either text is found by its letters then.
  const written = present && noteVariants(id, present).at(-1)!;
  if (written && hasNuvrelNoteContent(written))
    goOnWith(writer, written, joinContent(present).joined, findNextId(writer, id));
  else writer.dropNote(id);
  const nextId = staysLive ? readView(writer.document).document.live.id : findNextId(writer, id);
  if (!goOnWith(writer, live, joined, nextId)) goOnWith(writer, live, joined, findNextId(writer, id));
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
      (version) => !isEmptyText(version.value) && !known.content.some((other) => isSameDot(other, version)),
    )
    .map((version) => readVersion(version, origin));

/** `known` are notes that may come back, too: a full list of deletions has given up their ids. */
function findNextId(
  { document: { deletedPinIds, notes } }: DocumentWriter,
  id: string,
  known: GroupDocumentReplicaState["notes"] = notes,
): string {
  const deleted = idSet(deletedPinIds);
  const isTaken = (other: string) =>
    deleted.has(other) || Object.hasOwn(notes, other) || Object.hasOwn(known, other);
  return findNewNoteId(id, (other) => !isTaken(other));
}
