import { sha256HexOfText } from "../values/incrementalSha256.js";

/**
 * The ids under which a note lives on when its own counts as deleted. They follow from that one, so that whoever
 * gives the note a new id, window or relay, here or on another desktop, chooses the same.
 */
export function* newNoteIds(id: string): Generator<string, never> {
  for (let attempt = 0; ; attempt++) yield `note-${sha256HexOfText(`${id}:${attempt}`).slice(0, 32)}`;
}

/** The first of those ids that is free. */
export function findNewNoteId(id: string, isFree: (id: string) => boolean): string {
  const ids = newNoteIds(id);
  let candidate = ids.next().value;
  while (!isFree(candidate)) candidate = ids.next().value;
  return candidate;
}
