import { markerOfBlock } from "./listMarker.js";
import { findMediaAtoms } from "./mediaAtom.js";

/** How far below the region's top the element ends, in pixels of the layout. */
export function bottomOffsetWithin(region: HTMLElement, element: HTMLElement): number {
  let bottom = element.offsetHeight;
  let current: Element | null = element;
  while (current && current !== region) {
    if (!(current instanceof HTMLElement)) current = current.parentElement;
    else {
      bottom += current.offsetTop;
      current = current.offsetParent;
    }
  }
  return bottom;
}

/** The height that the note's content needs, at least the given one. An empty note needs none. */
export function measureContentHeight(region: HTMLElement, minimum: number): number {
  const atoms = findMediaAtoms(region);
  // Lines follow each other, so the last one ends lowest; an image may reach further down.
  const lastLine = region.lastElementChild as HTMLElement | null;
  const isEmpty = region.childElementCount <= 1 && atoms.length === 0 && !region.textContent;
  if (!lastLine || (isEmpty && markerOfBlock(lastLine) === "")) return Math.max(0, minimum);
  const bottoms = [lastLine, ...atoms].map((element) => bottomOffsetWithin(region, element));
  const padding = Number.parseFloat(getComputedStyle(region).paddingBottom) || 0;
  return Math.max(0, minimum, Math.max(...bottoms) + padding);
}

/** How far the region can scroll. */
export const scrollMaximumFor = (region: HTMLElement, content: number): number =>
  Math.min(
    Math.max(0, region.scrollHeight - region.clientHeight),
    Math.max(0, content - region.clientHeight),
  );
