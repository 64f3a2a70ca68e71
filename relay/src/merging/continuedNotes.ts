import {
  addsContent,
  createNoteFinder,
  joinDrawings,
  type LiveDocument,
  type NuvrelNote,
  type WrittenText,
} from "@vantorel/protocol";
import { joinEarlierText, joinSameTexts } from "./joinRepeatedTexts.js";

/** What of a note the client must have known; "all" where its document is one that this room once had. */
type FindKnownWords = "all" | ((note: NuvrelNote) => WrittenText);

/**
 * Both documents, with one version of each note in which the client has gone on. Where nobody knows what it began with,
 * its own would count as a second one: who is removed from a group in the middle of a sentence, and goes on writing it,
 * would find it whole in a pin besides. So would who writes on when a power cut has taken the last words from the room.
 * With `base` that is about the notes which it lacks.
 */
export function joinContinuedNotes(
  current: LiveDocument,
  incoming: LiveDocument,
  findKnownWords: FindKnownWords,
  base?: LiveDocument,
): [current: LiveDocument, incoming: LiveDocument] {
  const findInBase = createNoteFinder(base);
  // While somebody types, the base has the same list of pins.
  const pins = incoming.pins === base?.pins ? [] : incoming.pins;
  const begun = [incoming.live, ...pins].filter((note, place) => !findInBase(note.id, place));
  if (begun.length === 0) return [current, incoming];
  const written = new Map(begun.map((note) => [note.id, note]));
  const joined = new Map<string, NuvrelNote>();
  for (const note of [current.live, ...current.pins]) {
    const theirs = written.get(note.id);
    // With a base, the letters are followed: only what the relay has lost may come again.
    const goesOn =
      theirs && ((!base && takeContinued(note, theirs)) || joinContinued(note, theirs, findKnownWords));
    if (goesOn) joined.set(note.id, goesOn);
  }
  const follow = (note: NuvrelNote) => joined.get(note.id) ?? note;
  const take = ({ active, live, pins, ...rest }: LiveDocument): LiveDocument => ({
    ...rest,
    active: follow(active),
    live: follow(live),
    pins: pins.map(follow),
  });
  return joined.size === 0 ? [current, incoming] : [take(current), take(incoming)];
}

/** A window that has just started shows its live note in another colour, and no later. */
const takeContinued = (current: NuvrelNote, incoming: NuvrelNote): NuvrelNote | undefined =>
  incoming.updatedAt >= current.updatedAt && !addsContent(current, [incoming]) ? incoming : undefined;

function joinContinued(
  current: NuvrelNote,
  incoming: NuvrelNote,
  findKnownWords: FindKnownWords,
): NuvrelNote | undefined {
  if (incoming.text === current.text) return undefined;
  const { richText: _, ...rest } = incoming.updatedAt < current.updatedAt ? current : incoming;
  const base = { ...rest, text: "", attachments: [], drawings: [] };
  const notes = { base, current, incoming };
  const joined =
    findKnownWords === "all" ? joinEarlierText(notes) : joinSameTexts(notes, findKnownWords(current), true);
  const texts = joined?.bundle;
  const drawings = texts && joinDrawings(notes);
  return drawings ? { ...rest, ...texts, drawings } : undefined;
}
