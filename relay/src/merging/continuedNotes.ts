import {
  addsContent,
  createNoteFinder,
  joinDrawings,
  type LiveDocument,
  type NoteTextBundle,
  type NuvrelNote,
} from "@vantorel/protocol";

type NoteVersions = Record<"base" | "current" | "incoming", NuvrelNote>;

/** Null when the texts are too much for one note, undefined when nobody knows what they have in common. */
export type JoinTexts = (notes: NoteVersions) => NoteTextBundle | null | undefined;

/**
 * Both documents, with one version of each note in which the client has gone on. Nobody knows what it began with, and its
 * own would count as a second one: who is removed from a group in the middle of a sentence, and goes on writing it, would
 * find it whole in a pin besides.
 */
export function joinContinuedNotes(
  current: LiveDocument,
  incoming: LiveDocument,
  joinTexts: JoinTexts = () => undefined,
): [current: LiveDocument, incoming: LiveDocument] {
  const find = createNoteFinder(incoming);
  const joined = new Map<string, NuvrelNote>();
  for (const [place, note] of [current.live, ...current.pins].entries()) {
    const theirs = find(note.id, place);
    const goesOn = theirs && (takeContinued(note, theirs) ?? joinContinued(note, theirs, joinTexts));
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
  joinTexts: JoinTexts,
): NuvrelNote | undefined {
  if (incoming.text === current.text) return undefined;
  const { richText: _, ...rest } = incoming.updatedAt < current.updatedAt ? current : incoming;
  const notes = { base: { ...rest, text: "", attachments: [], drawings: [] }, current, incoming };
  const texts = joinTexts(notes);
  const drawings = texts && joinDrawings(notes);
  return drawings ? { ...rest, ...texts, drawings } : undefined;
}
