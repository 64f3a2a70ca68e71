import { type NuvrelNote, type TextEditSpan, type TextSelection, textEditSpan } from "@vantorel/protocol";
import { useEffect, useRef, useState } from "react";
import type { ConnectedDevice } from "../../sync/session/desktopSyncSession.js";

/** Letters that a fast typist may be ahead of those that have arrived. */
const MAX_LETTERS_ON_THEIR_WAY = 3;
/** After that nothing was written: he only went there. */
const LETTERS_ARRIVE_WITHIN_MS = 1000;

/**
 * Where someone on another device writes in the note. The place goes along with what is written meanwhile, until the
 * other device tells it anew.
 */
export function useRemoteCaret(
  devices: readonly ConnectedDevice[],
  { id, text }: Pick<NuvrelNote, "id" | "text">,
) {
  const told = devices.find(
    (device) => device.isLive && device.isEditing && device.activeNoteId === id,
  )?.selection;
  const ownText = useRef(text);
  const [known, setKnown] = useState({ told, text, place: told, shown: told });
  let { place, shown } = known;
  if (known.told !== told) {
    place = told;
    // It would jump ahead at each letter, at the end of a line to the next one.
    if (!told || !shown || known.text !== text || !isJustBehind(told, shown)) shown = told;
  } else if (place && shown && known.text !== text) {
    const span = textEditSpan(known.text, text);
    const isOwn = text === ownText.current;
    place = followEdit(place, span, isOwn);
    shown = isOwn ? followEdit(shown, span, isOwn) : place;
  }
  if (known.told !== told || (told && known.text !== text)) setKnown({ told, text, place, shown });
  const isWaiting = shown?.end !== place?.end;
  useEffect(() => {
    if (!isWaiting) return;
    const goThere = () => setKnown((latest) => ({ ...latest, shown: place }));
    const timer = setTimeout(goThere, LETTERS_ARRIVE_WITHIN_MS);
    return () => clearTimeout(timer);
  }, [isWaiting, place]);
  return {
    selection: shown,
    /** To be called before the note gets a text that was written here. */
    noteOwnText(next: string) {
      ownText.current = next;
    },
  };
}

const isJustBehind = ({ end }: TextSelection, shown: TextSelection): boolean =>
  end > shown.end && end <= shown.end + MAX_LETTERS_ON_THEIR_WAY;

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
