import {
  isRecord,
  isValidNuvrelNoteForSync,
  type LiveDocument,
  type NuvrelNote,
  textEditSpan,
  type Waypoints,
} from "@vantorel/protocol";

/** In a journal, of each text there is only what the one before it lacks: the journal is written with every letter. */
interface StoredWaypoint extends Pick<NuvrelNote, "id" | "updatedAt" | "attachments" | "richText"> {
  start: number;
  end: number;
  /** Stands in place of the earlier text from `start` to `end`. */
  text: string;
}

/** Without them the relay joins the document all the same, if less well. */
const MAX_STORED_LENGTH = 32_768;

/** Each with the text that it was told by, and how long it is as JSON. */
const packed = new WeakMap<NuvrelNote, { before: string; stored: StoredWaypoint; length: number }>();

/** The waypoints as a journal holds them beside what they begin with; none where that would take too much. */
export function packWaypoints(waypoints: Waypoints, base: LiveDocument): StoredWaypoint[] {
  if (waypoints.length === 0) return [];
  const texts = new Map([base.live, ...base.pins].map(({ id, text }) => [id, text]));
  let length = 0;
  const list = waypoints.map((note) => {
    const entry = pack(note, texts.get(note.id) ?? "");
    texts.set(note.id, note.text);
    length += entry.length;
    return entry.stored;
  });
  return length > MAX_STORED_LENGTH ? [] : list;
}

function pack(note: NuvrelNote, before: string) {
  const known = packed.get(note);
  if (known?.before === before) return known;
  const { id, text, updatedAt, attachments, richText } = note;
  const { prefix: start, previousEnd: end, nextEnd } = textEditSpan(before, text);
  const changed = { id, updatedAt, start, end, text: text.slice(start, nextEnd), attachments };
  const stored = richText ? { ...changed, richText } : changed;
  const entry = { before, stored, length: JSON.stringify(stored).length };
  packed.set(note, entry);
  return entry;
}

/** The stored waypoints; none where any of them makes no sense. */
export function unpackWaypoints(value: unknown, base: LiveDocument): Waypoints {
  if (!Array.isArray(value)) return [];
  const notes = new Map<unknown, NuvrelNote>([base.live, ...base.pins].map((note) => [note.id, note]));
  const waypoints: NuvrelNote[] = [];
  for (const stored of value) {
    const before = isRecord(stored) ? notes.get(stored.id) : undefined;
    if (!before) return [];
    const { start, end, text, updatedAt, attachments, richText } = stored as StoredWaypoint;
    const { richText: _, ...rest } = before;
    const note = {
      ...rest,
      text: `${before.text.slice(0, start)}${text}${before.text.slice(end)}`,
      updatedAt,
      attachments,
      drawings: [],
      ...(richText && { richText }),
    };
    if (!isValidNuvrelNoteForSync(note)) return [];
    notes.set(note.id, note);
    waypoints.push(note);
  }
  return waypoints;
}
