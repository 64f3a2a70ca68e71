import { mediaAtomAround } from "../../../editors/index.js";
import { findMatches } from "./findMatches.js";

/** Marks what is searched for within an element's text; returns what takes the marks away again. */
export function markMatches(element: HTMLElement, query: string): () => void {
  if (query.trim() === "") return () => {};
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const found: { node: Text; matches: ReturnType<typeof findMatches> }[] = [];
  while (texts.nextNode()) {
    const node = texts.currentNode as Text;
    const matches = findMatches(node.data, query);
    if (matches.length > 0 && !mediaAtomAround(node)) found.push({ node, matches });
  }
  const marks = found.flatMap(({ node, matches }) =>
    // From the last to the first, so that the places before them stay.
    matches.toReversed().map(([start, end]) => {
      const mark = document.createElement("mark");
      const match = node.splitText(start);
      match.splitText(end - start);
      match.replaceWith(mark);
      mark.append(match);
      return mark;
    }),
  );
  return () => {
    for (const mark of marks) {
      const { parentNode } = mark;
      mark.replaceWith(...mark.childNodes);
      parentNode?.normalize();
    }
  };
}
