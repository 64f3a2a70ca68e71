import type { TextSelection } from "@vantorel/protocol";
import { MARKER_ATTRIBUTE } from "./listMarker.js";
import {
  type ReadLine,
  readLine,
  readViewTextWithAttachments,
  type ViewText,
  viewPointToOffset,
  viewTextLength,
} from "./readView.js";
import type { DescribedLine, DescribedNote } from "./textLines.js";

/** All lines as they read, and where each begins in the text. */
interface ReadNote {
  lines: readonly ReadLine[];
  starts: readonly number[];
  length: number;
  /** The browser may copy an attachment when it moves content: then no line can be read without the others. */
  hasCopies: boolean;
}

/**
 * What the lines of a region show and how they read. The browser tells which of them it touched, so that a letter costs
 * its own line and not the whole note. `readView.ts` gives the same answers without a memory.
 */
export class ViewLines {
  /** The region's children, one for each line. */
  #blocks: readonly ChildNode[];
  /** What each was made to show; null where it was touched since. */
  #shown: (DescribedLine | null)[];
  #read: (ReadLine | null)[];
  #note: ReadNote | null = null;
  readonly #observer: MutationObserver;
  /** The note that was shown last. */
  describedNote: DescribedNote | null = null;

  constructor(readonly region: Node) {
    this.#blocks = Array.from(region.childNodes);
    this.#shown = this.#blocks.map(() => null);
    this.#read = this.#blocks.map(() => null);
    this.#observer = new MutationObserver((records) => this.#follow(records));
    const attributeFilter = [MARKER_ATTRIBUTE];
    this.#observer.observe(region, { childList: true, characterData: true, subtree: true, attributeFilter });
  }

  get blocks(): readonly ChildNode[] {
    this.#follow(this.#observer.takeRecords());
    return this.#blocks;
  }

  /** Whether the block at the index surely shows the line, attachments aside: they may have changed by themselves. */
  isShown(index: number, line: DescribedLine): boolean {
    return this.#shown[index] === line && !line.hasMedia;
  }

  /** The region was just made to show the note. */
  setShown(note: DescribedNote): void {
    this.#follow(this.#observer.takeRecords());
    this.#shown = [...note.lines];
    this.describedNote = note;
  }

  /** The region's text, and where its attachments stand in it. */
  readText(): ViewText {
    const { lines, starts, hasCopies } = this.#readNote();
    if (hasCopies) return readViewTextWithAttachments(this.region);
    const attachmentOffsets = new Map<string, number>();
    lines.forEach(({ attachmentOffsets: offsets }, index) => {
      for (const [id, offset] of offsets) attachmentOffsets.set(id, starts[index]! + offset);
    });
    return { text: lines.map(({ text }) => text).join("\n"), attachmentOffsets };
  }

  /** Of the region's text. */
  get length(): number {
    const { length, hasCopies } = this.#readNote();
    return hasCopies ? viewTextLength(this.region) : length;
  }

  /** The offset in the text of a place in the region. */
  offsetOf(node: Node, offset: number): number {
    const { starts, length, hasCopies } = this.#readNote();
    if (hasCopies) return viewPointToOffset(this.region, node, offset);
    if (node === this.region) return starts[offset] ?? length;
    const block = this.#blockAround(node);
    const index = block ? this.#blocks.indexOf(block) : -1;
    return index === -1 ? 0 : starts[index]! + readLine(block!, { node, offset }).text.length;
  }

  /** The line that holds an offset of the text: its index, and where it begins. */
  findLine(offset: number): { index: number; start: number } {
    const { starts, hasCopies } = this.#readNote();
    const index = hasCopies ? -1 : starts.findLastIndex((start) => start <= offset);
    return index === -1 ? { index: 0, start: 0 } : { index, start: starts[index]! };
  }

  #readNote(): ReadNote {
    const { blocks } = this;
    if (this.#note) return this.#note;
    const ids = new Set<string>();
    let attachments = 0;
    let start = 0;
    const starts: number[] = [];
    const lines = blocks.map((block, index) => {
      const known = this.#read[index];
      const line = known ?? readLine(block);
      // Anything but a line was put there by the browser, and may read otherwise beside others.
      if (!known && block.nodeName === "DIV") this.#read[index] = line;
      starts.push(start);
      start += line.text.length + 1;
      if (line.attachmentOffsets.size > 0) {
        attachments += line.attachmentOffsets.size;
        for (const id of line.attachmentOffsets.keys()) ids.add(id);
      }
      return line;
    });
    this.#note = { lines, starts, length: Math.max(0, start - 1), hasCopies: ids.size < attachments };
    return this.#note;
  }

  #follow(records: readonly MutationRecord[]): void {
    if (records.length === 0) return;
    this.#note = null;
    if (records.some(({ target }) => target === this.region)) this.#takeBlocks();
    let last: Node | null = null;
    for (const { target } of records) {
      if (target === last || target === this.region) continue;
      last = target;
      const block = this.#blockAround(target);
      const index = block ? this.#blocks.indexOf(block) : -1;
      if (index === -1) continue;
      this.#shown[index] = null;
      this.#read[index] = null;
    }
  }

  /** Takes over the region's children as they are now, with what is known of those that stayed. */
  #takeBlocks(): void {
    const [before, shown, read] = [this.#blocks, this.#shown, this.#read];
    const blocks = Array.from(this.region.childNodes);
    const { start, end } = findReplaced(before, blocks);
    const shift = before.length - blocks.length;
    const former = new Map(before.slice(start, end + shift).map((block, index) => [block, start + index]));
    const follow = <Item>(items: (Item | null)[]): (Item | null)[] => [
      ...items.slice(0, start),
      ...blocks.slice(start, end).map((block) => items[former.get(block) ?? -1] ?? null),
      ...items.slice(end + shift),
    ];
    this.#blocks = blocks;
    this.#shown = follow(shown);
    this.#read = follow(read);
  }

  #blockAround(node: Node): ChildNode | null {
    let block: Node | null = node;
    while (block && block.parentNode !== this.region) block = block.parentNode;
    return block as ChildNode | null;
  }
}

/** The stretch of the items that stands between those that both lists begin and end with. */
function findReplaced(before: readonly unknown[], items: readonly unknown[]): TextSelection {
  const shift = before.length - items.length;
  let start = 0;
  while (start < items.length && start < before.length && items[start] === before[start]) start++;
  let end = items.length;
  while (end > start && end + shift > start && items[end - 1] === before[end + shift - 1]) end--;
  return { start, end };
}

const known = new WeakMap<Node, ViewLines>();

/** The lines of a region, which are known as long as the region is there. */
export function viewLinesOf(region: Node): ViewLines {
  let lines = known.get(region);
  if (!lines) {
    lines = new ViewLines(region);
    known.set(region, lines);
  }
  return lines;
}
