import { splitsCharacter } from "../../values/characters.js";
import { type TextEditSpan, textEditSpan } from "../richText/textEditSpan.js";

/**
 * Repeats the change from base to target on the current text. Where the current text changed the same stretch
 * since the base, it stays as it is; what it only inserted there is kept within the repeated change.
 */
export function mergeTextThreeWay(target: string, base: string, current: string): string {
  if (target === base) return current;
  if (current === base) return target;
  const wanted = wholeCharacterSpan(base, target);
  const made = moveInsertionBefore(wanted, current, wholeCharacterSpan(base, current));
  const inserted = target.slice(wanted.prefix, wanted.nextEnd);

  if (made.previousEnd <= wanted.prefix) {
    const shift = made.nextEnd - made.previousEnd;
    return current.slice(0, wanted.prefix + shift) + inserted + current.slice(wanted.previousEnd + shift);
  }
  if (made.prefix >= wanted.previousEnd)
    return current.slice(0, wanted.prefix) + inserted + current.slice(wanted.previousEnd);
  if (made.prefix === made.previousEnd) {
    const added = current.slice(made.prefix, made.nextEnd);
    const offset = Math.min(inserted.length, made.prefix - wanted.prefix);
    const place = splitsCharacter(inserted, offset) ? offset - 1 : offset;
    return (
      current.slice(0, wanted.prefix) +
      inserted.slice(0, place) +
      added +
      inserted.slice(place) +
      current.slice(wanted.previousEnd + added.length)
    );
  }
  return current;
}

/**
 * "on" before "one" may also be "no" after its first letter. An insertion inside the changed stretch that can be
 * read as made before it is, or taking back "one" would leave "no" of it.
 */
function moveInsertionBefore(changed: TextEditSpan, next: string, span: TextEditSpan): TextEditSpan {
  const offset = changed.prefix;
  const steps = span.prefix - offset;
  if (steps <= 0 || span.previousEnd !== span.prefix || span.prefix >= changed.previousEnd) return span;
  if (next.slice(offset, span.prefix) !== next.slice(span.nextEnd - steps, span.nextEnd)) return span;
  return { prefix: offset, previousEnd: offset, nextEnd: span.nextEnd - steps };
}

/** The edit between two texts with its ends moved outward where they would tear a surrogate pair apart. */
function wholeCharacterSpan(previous: string, next: string): TextEditSpan {
  let { prefix, previousEnd, nextEnd } = textEditSpan(previous, next);
  if (splitsCharacter(previous, prefix) || splitsCharacter(next, prefix)) {
    prefix--;
    // The half that the start gave up may belong to the common end.
    if (
      previousEnd > prefix &&
      nextEnd > prefix &&
      previous.charCodeAt(previousEnd - 1) === next.charCodeAt(nextEnd - 1)
    ) {
      previousEnd--;
      nextEnd--;
    }
  }
  if (splitsCharacter(previous, previousEnd) || splitsCharacter(next, nextEnd)) {
    previousEnd++;
    nextEnd++;
  }
  return { prefix, previousEnd, nextEnd };
}
