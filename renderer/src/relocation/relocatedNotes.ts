import {
  hasNuvrelNoteContent,
  isSafeNoteExtension,
  type NoteColor,
  type NuvrelNote,
  sameNoteContent,
  sameNoteVisuals,
} from "@vantorel/protocol";

// Where data comes into a room that has some already, the room's side is called canonical and the incoming one shadow.

export interface RelocatedLiveChoice {
  note: NuvrelNote;
  winner: "canonical" | "shadow";
  /** The shadow holds something that the chosen note lacks, and is to survive as a pin of its own. */
  preserveShadowConflict: boolean;
}

/** Which of two versions of a note stays. */
export function chooseRelocatedLiveNote(canonical: NuvrelNote, shadow: NuvrelNote): RelocatedLiveChoice {
  const keep = (preserveShadowConflict: boolean) =>
    ({ note: canonical, winner: "canonical", preserveShadowConflict }) as const;
  const take = { note: shadow, winner: "shadow", preserveShadowConflict: false } as const;

  if (!hasNuvrelNoteContent(shadow)) return keep(false);
  if (!hasNuvrelNoteContent(canonical)) return take;
  if (sameNoteContent(canonical, shadow)) return keep(!sameNoteVisuals(canonical, shadow));
  if (isSafeNoteExtension(canonical, shadow)) return take;
  return keep(!isSafeNoteExtension(shadow, canonical));
}

const FNV_OFFSET_BASIS = 2_166_136_261;
const FNV_PRIME = 16_777_619;

/** 32-bit FNV-1a over the text's UTF-16 units, as 8 hexadecimal digits. */
export function relocationConflictHash(text: string): string {
  let hash = FNV_OFFSET_BASIS;
  for (let index = 0; index < text.length; index++)
    hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME);
  return (hash >>> 0).toString(16).padStart(8, "0");
}

/** With the prefix and the hash, the id stays within what a note's id may have. */
const KEPT_ID_UNITS = 80;

/** The pin in which the losing version survives. Its id follows from the note, so that a second try finds it again. */
export function relocatedConflictCopy(note: NuvrelNote, defaultColor: NoteColor): NuvrelNote {
  const { id, text, richText, attachments, drawings, color, layout } = note;
  const content = { text, richText, attachments, drawings };
  const hash = relocationConflictHash(JSON.stringify({ id, content, color, layout }));
  return {
    ...note,
    id: `relocated-conflict:${id.slice(0, KEPT_ID_UNITS)}:${hash}`,
    color: color ?? defaultColor,
  };
}

/** Adds the note's conflict copy, unless the pins hold it already, whether or not someone has written on in it. */
export function addConflictCopy(pins: NuvrelNote[], note: NuvrelNote, defaultColor: NoteColor): void {
  let copy = relocatedConflictCopy(note, defaultColor);
  for (;;) {
    const { id } = copy;
    const held = pins.find((pin) => pin.id === id);
    if (!held) {
      pins.push(copy);
      return;
    }
    if (isSafeNoteExtension(copy, held)) return;
    // The earlier copy has become something else: this one needs an id of its own.
    copy = { ...copy, id: relocatedConflictCopy(copy, defaultColor).id };
  }
}

/** Brings one pin of the shadow into the canonical pins. */
export function mergeRelocatedPin(pins: NuvrelNote[], shadow: NuvrelNote, defaultColor: NoteColor): void {
  const place = pins.findIndex(({ id }) => id === shadow.id);
  if (place < 0) {
    pins.push(shadow);
    return;
  }
  const { note, preserveShadowConflict } = chooseRelocatedLiveNote(pins[place]!, shadow);
  pins[place] = note;
  if (preserveShadowConflict) addConflictCopy(pins, shadow, defaultColor);
}
