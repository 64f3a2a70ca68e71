import { MARKER_ATTRIBUTE } from "./listMarker.js";
import { readViewTextWithAttachments, type ViewText, viewPointToOffset } from "./readView.js";

interface Memory {
  observer: MutationObserver;
  offsets: { node: Node; offset: number; result: number }[];
}

/** A selection has two ends, and an input announces two more. */
const MAX_REMEMBERED = 4;

const memories = new WeakMap<Node, Memory>();

/**
 * Remembers the last offsets until the region changes. One key press asks for the same place five times, and each
 * answer would mean reading the text up to it. Gives the function that ends it.
 */
export function rememberOffsets(region: Node): () => void {
  const memory: Memory = {
    offsets: [],
    observer: new MutationObserver(() => {
      memory.offsets = [];
    }),
  };
  const attributeFilter = [MARKER_ATTRIBUTE];
  memory.observer.observe(region, { childList: true, characterData: true, subtree: true, attributeFilter });
  memories.set(region, memory);
  return () => {
    memory.observer.disconnect();
    memories.delete(region);
  };
}

/** The offset in the text of a place in the region. */
export function offsetOfViewPoint(region: Node, node: Node, offset: number): number {
  const memory = memories.get(region);
  if (!memory) return viewPointToOffset(region, node, offset);
  if (memory.observer.takeRecords().length > 0) memory.offsets = [];
  const known = memory.offsets.find((entry) => entry.node === node && entry.offset === offset);
  if (known) return known.result;
  const result = viewPointToOffset(region, node, offset);
  memory.offsets = [{ node, offset, result }, ...memory.offsets].slice(0, MAX_REMEMBERED);
  return result;
}

/** The text of a region that the browser has just changed. The caret, which is asked for next, is found on the way. */
export function readChangedRegion(region: Element): ViewText {
  const { focusNode: node, focusOffset: offset = 0 } = region.ownerDocument.getSelection() ?? {};
  const caret = node ? { node, offset } : undefined;
  const view = readViewTextWithAttachments(region, caret);
  const memory = memories.get(region);
  const { notedOffset: result } = view;
  if (memory && caret && result !== undefined) {
    memory.observer.takeRecords(); // of the change that was just read
    memory.offsets = [{ ...caret, result }];
  }
  return view;
}
