interface Span {
  start: number;
  end: number;
}

/** Of spans that are in order and apart, the index of the first that ends behind the offset. */
export function firstEndingAfter(spans: readonly { end: number }[], offset: number): number {
  let low = 0;
  let high = spans.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (spans[middle]!.end > offset) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Those of them that share a character with a stretch of the text. */
export function spansWithin<Item extends Span>(spans: readonly Item[], { start, end }: Span): Item[] {
  const within: Item[] = [];
  for (let index = firstEndingAfter(spans, start); index < spans.length; index++) {
    const span = spans[index]!;
    if (span.start >= end) break;
    within.push(span);
  }
  return within;
}
