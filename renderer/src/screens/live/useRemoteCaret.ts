import {
  caretAt,
  deepEqual,
  type NuvrelNote,
  type TextEditSpan,
  type TextSelection,
  textEditSpan,
} from "@vantorel/protocol";
import { useEffect, useRef, useState } from "react";
import type { ConnectedDevice } from "../../sync/session/desktopSyncSession.js";

/** Letters that a fast typist adds or deletes between two reports. */
const MAX_LETTERS_AT_ONCE = 3;
/** After that nothing was written: he only went there. On a busy machine letters take a second. */
const LETTERS_ARRIVE_WITHIN_MS = 2000;

/** Where somebody writes: his place in his own text, as he told it, and the same place in the text that is here. */
interface Caret {
  readonly place: TextSelection;
  readonly shown: TextSelection;
}

/**
 * Where someone on another device writes in the note. He tells it before his letters come: until then his caret stays behind
 * those that are here, or it would stand in the next word. It goes along with what is written meanwhile.
 */
export function useRemoteCaret(
  devices: readonly ConnectedDevice[],
  { id, text }: Pick<NuvrelNote, "id" | "text">,
) {
  const told = devices.find(
    (device) => device.isLive && device.isEditing && device.activeNoteId === id,
  )?.selection;
  const ownText = useRef(text);
  const [known, setKnown] = useState({ id, text, told, caret: told && { place: told, shown: told } });
  // Who pauses is no longer shown, but goes on from there.
  let caret = known.id === id ? known.caret : undefined;
  if (caret && known.text !== text)
    caret = followText(caret, textEditSpan(known.text, text), text === ownText.current);
  if (told && known.told !== told)
    caret = { place: told, shown: caret && isNextTo(told, caret.place) ? caret.shown : told };
  else if (!told && caret) caret = settle(caret);
  // Only while somebody else writes: the window is rendered anew for it.
  if (known.told !== told || (told && known.text !== text)) setKnown({ id, text, told, caret });

  // Another one with each text that comes.
  const waiting = told && caret && isAhead(caret) ? caret.shown : undefined;
  useEffect(() => {
    if (!waiting) return;
    const goThere = () => setKnown((latest) => ({ ...latest, caret: latest.caret && settle(latest.caret) }));
    const timer = setTimeout(goThere, LETTERS_ARRIVE_WITHIN_MS);
    return () => clearTimeout(timer);
  }, [waiting]);
  return {
    selection: told && caret?.shown,
    /** To be called before the note gets a text that was written here. */
    noteOwnText(next: string) {
      ownText.current = next;
    },
  };
}

/** He is where he told, and writes nothing on the way there. */
const settle = ({ place }: Caret): Caret => ({ place, shown: place });

const isAhead = ({ place, shown }: Caret): boolean => !deepEqual(place, shown);

/** Whether a letter brings him there. One that is typed over a selection stands at its start. */
const isNextTo = ({ start, end }: TextSelection, before: TextSelection): boolean =>
  start === end && Math.abs(start - before.start) <= MAX_LETTERS_AT_ONCE;

function followText(caret: Caret, span: TextEditSpan, isOwn: boolean): Caret {
  const { place, shown } = caret;
  const { prefix, previousEnd, nextEnd } = span;
  const isThere = ({ end }: TextSelection) => end >= prefix && end <= Math.max(previousEnd, nextEnd);
  // Some of the letters that he has told of.
  if (!isOwn && isAhead(caret) && (isThere(place) || isThere(shown)))
    return { place, shown: place.end <= nextEnd ? place : caretAt(nextEnd) };
  return { place: followEdit(place, span, isOwn), shown: followEdit(shown, span, isOwn) };
}

function followEdit({ start, end }: TextSelection, span: TextEditSpan, isOwn: boolean): TextSelection {
  const { prefix, previousEnd, nextEnd } = span;
  const follow = (offset: number): number => {
    // What others write there is mostly his own, and he may have told where that ends before it came.
    if (!isOwn && offset >= prefix && offset <= nextEnd) return offset === prefix ? nextEnd : offset;
    if (offset <= prefix) return offset;
    return offset >= previousEnd ? offset + nextEnd - previousEnd : nextEnd;
  };
  return { start: follow(start), end: follow(end) };
}
