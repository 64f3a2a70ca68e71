import { isRecord, type NuvrelNote } from "@vantorel/protocol";

/** A stretch of the text with its marks or settings. */
interface Stretch {
  start: number;
  end: number;
}

/**
 * A note as journals told of it before notes differed in them as on the wire: its fields, but of the text and the lists only
 * what stands in place of an earlier stretch. Windows that were closed with words unsent may still have one.
 */
export function applyFormerChange(before: NuvrelNote, changed: unknown): unknown {
  if (!isRecord(changed) || !isRecord(changed.text)) return undefined;
  const { start, end, text: inserted } = changed.text;
  const text = `${before.text.slice(0, Number(start))}${inserted}${before.text.slice(Number(end))}`;
  const shift = text.length - before.text.length;
  const move = (item: Stretch): Stretch => ({ ...item, start: item.start + shift, end: item.end + shift });
  const { richText } = changed;
  return {
    ...changed,
    text,
    drawings: replaceItems(before.drawings, changed.drawings),
    ...(isRecord(richText) && {
      richText: {
        ...richText,
        ranges: replaceItems(before.richText?.ranges, richText.ranges, move),
        paragraphs: replaceItems(before.richText?.paragraphs, richText.paragraphs, move),
      },
    }),
  };
}

/** `move`: what becomes of the items behind the change. */
function replaceItems<Item>(
  before: readonly Item[] = [],
  change: unknown,
  move: (item: Item) => unknown = (item) => item,
): unknown[] | undefined {
  if (!isRecord(change) || !Array.isArray(change.items)) return undefined;
  return [
    ...before.slice(0, Number(change.start)),
    ...change.items,
    ...before.slice(Number(change.end)).map(move),
  ];
}
